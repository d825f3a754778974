/*
 * Rewrites single settings in a copy of a page set-up. turnLikeFrame works out the rotation of a
 * frame and hands it to setRotation; the others set or clear fields directly.
 */
#include "shared/render/job_pagesetup.h"

// The rotation begins at bit 6 of options1, the scaling at bit 2. The mask empties the field
// first, since or-ing alone would mix the old value with the new.
void setRotation(PAGESETUP& pagesetup, PAGEROTATION rotation) { pagesetup.options1 = (pagesetup.options1 & ~OPTION1_ROTATION) | rotation << 6; }
void setScaling(PAGESETUP& pagesetup, PAGESCALING scaling) { pagesetup.options1 = (pagesetup.options1 & ~OPTION1_SCALING) | scaling << 2; }
void clearScales(PAGESETUP& pagesetup) { pagesetup.x_factor = pagesetup.y_factor = pagesetup.x_scale = pagesetup.y_scale = 1; }

void clearColourAdjustments(PAGESETUP& pagesetup)
{
    pagesetup.first_separation_table_key = pagesetup.second_separation_table_key = {};
    pagesetup.icc_tweak_key = {};
    pagesetup.replace_colours_key = pagesetup.imaging_replace_colours_key = {};
    pagesetup.colour_adjustment_key = {};
    pagesetup.special_colours_key = {};
    pagesetup.dotgain_black_key = pagesetup.dotgain_spot_key = {};
    pagesetup.dotgain_cyan_key = pagesetup.dotgain_magenta_key = pagesetup.dotgain_yellow_key = pagesetup.dotgain_grey_key = {};
}

void turnLikeFrame(PAGESETUP& pagesetup, DRAXELFRAME& frame)
{
    // An exact 90 turns into DRAXEL_90 in the frame itself, so the switch below gives ROTATION_90.
    // 45 stays free and goes into rotation_angle, as do -90 and 360, which aren't reduced.
    if (frame.rotation == DRAXEL_FREE) {
        if (frame.angle == 0) frame.rotation = DRAXEL_0;
        else if (frame.angle == 90) frame.rotation = DRAXEL_90;
        else if (frame.angle == 180) frame.rotation = DRAXEL_180;
        else if (frame.angle == 270) frame.rotation = DRAXEL_270;
        else pagesetup.rotation_angle = frame.angle;
    }
    switch (frame.rotation) {
    case DRAXEL_90: return setRotation(pagesetup, ROTATION_90);
    case DRAXEL_180: return setRotation(pagesetup, ROTATION_180);
    case DRAXEL_270: return setRotation(pagesetup, ROTATION_270);
    case DRAXEL_FIT: return setRotation(pagesetup, ROTATION_FIT);
    case DRAXEL_FREE: return setRotation(pagesetup, ROTATION_FREE);
    default: return setRotation(pagesetup, ROTATION_NONE);
    }
}
