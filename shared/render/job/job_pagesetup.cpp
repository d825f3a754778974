/*
 * Works out which page set-up a job is to use, and reads or sets single properties of one. A job
 * may carry a kept copy of its set-up: keepPagesetup and keepForOnePrint write it, and
 * storedPagesetupOf weighs it against the stored one, so both of them go through that function
 * first. The rest are small helpers for scale, look, rotation, profiles and colour keys. Scaling
 * and rotation share the bits of options1, which is why they are read and written through
 * functions that mask and shift.
 */
#include "shared/render/job/job_pagesetup.h"

#include "kxlib/draw/logo.h"
#include "kxlib/log/filter.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

std::optional<PAGESETUP> storedPagesetupOf(const KXJOB& job)
{
    std::optional<PAGESETUP> pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key);
    if (!pagesetup) return std::nullopt;
    const PAGESETUP* const kept = job.kept_pagesetup ? &job.kept_pagesetup->pagesetup : nullptr;
    // A kept copy counts only for the page set-up that it was made from. While the printer is
    // unchanged it replaces the stored one, except for the media set-up, which is still taken from
    // the store.
    if (kept && kept->key == job.pagesetup_key && kept->printer_key == pagesetup->printer_key) {
        const auto media_key = pagesetup->media_key;
        pagesetup = *kept;
        pagesetup->media_key = media_key;
    } else if (kept && kept->key == job.pagesetup_key && kept->edited) {
        pagesetup = forOnePrint(*pagesetup, *kept);
    }
    pagesetup->key = job.pagesetup_key;
    // The copy may carry these marks from an earlier merge. Left set, they would make later steps
    // skip merging the job ticket and media set-up.
    pagesetup->options3 &= ~(OPTION3_JOBTICKET_MERGED | OPTION3_MEDIA_MERGED);
    return pagesetup;
}

void keepPagesetup(KXJOB& job)
{
    KEPTPAGESETUP kept = job.kept_pagesetup ? *job.kept_pagesetup : KEPTPAGESETUP();
    // A copy already kept for this page set-up stays, so calling this again doesn't pick up later
    // changes of the stored one.
    if (!imagingSettings().fixed_jobtickets || kept.pagesetup.key == job.pagesetup_key) return;
    std::optional<PAGESETUP> pagesetup = storedPagesetupOf(job);
    if (!pagesetup) return;  // it is for a pool, which hasn't chosen yet
    // Taken before the job ticket is loaded: the kept copy stays unmerged, and the merged one
    // below serves only to find the logo.
    kept.pagesetup = *pagesetup;
    const KXLOGFILTER quiet([](const LOGMESSAGE&) { return false; });  // the page says what it lacks when it is drawn
    loadJobticketIntoPagesetupUsingKXJOB(*pagesetup, job);
    const bool has_logo = pagesetup->options2 & OPTION2_LOGO && pagesetup->logo;
    // The picture is read again only when its path differs from the kept one.
    if (has_logo && kept.logo_path != pagesetup->logo->path) {
        kept.logo_path = pagesetup->logo->path;
        kept.logo_picture = readLogo(kept.logo_path);
    }
    job.kept_pagesetup = std::move(kept);
}

void keepForOnePrint(KXJOB& job, const PAGESETUP& wanted)
{
    const std::optional<PAGESETUP> pagesetup = storedPagesetupOf(job);
    if (!pagesetup) return;
    KEPTPAGESETUP kept = job.kept_pagesetup ? *job.kept_pagesetup : KEPTPAGESETUP();
    // Earlier edits are in already, since storedPagesetupOf has applied the copy kept before. The
    // new wishes go on top.
    kept.pagesetup = forOnePrint(*pagesetup, wanted);
    // Without this mark, storedPagesetupOf would drop the copy once the stored set-up names
    // another printer.
    kept.pagesetup.edited = true;  // also if its client hasn't said so
    job.kept_pagesetup = std::move(kept);
}

// Zero, negative and not-a-number all count as an unset scale, so a product can't shrink the page
// to nothing.
static double orOne(double scale) { return scale > 0 ? scale : 1; }

PAGESCALE scaleOf(const PAGESETUP& pagesetup)
{
    const PAGESCALING scaling = scalingOf(pagesetup);
    PAGESCALE scale{orOne(pagesetup.x_scale), orOne(pagesetup.y_scale)};
    // With an x_scale of 2, an x_factor of 1.5 and SCALING_X, x becomes 3 and y stays at its plain
    // scale.
    if (scaling == SCALING_X || scaling == SCALING_XY) scale.x *= orOne(pagesetup.x_factor);
    if (scaling == SCALING_Y || scaling == SCALING_XY) scale.y *= orOne(pagesetup.y_factor);
    return scale;
}

unsigned lookOf(const PAGESETUP& pagesetup)
{
    // Set even when neither option is, so a plain look differs from one that was never noted.
    unsigned look = PAGEFLAG_LOOK_NOTED;
    if (pagesetup.options1 & OPTION1_MIRROR) look |= PAGEFLAG_MIRRORED;
    if (pagesetup.options1 & OPTION1_NEGATIVE) look |= PAGEFLAG_NEGATIVE;
    return look;
}

PAGESCALE imagingScaleOf(const PAGESETUP& pagesetup)
{
    const PAGESCALING scaling = scalingOf(pagesetup);
    const PAGESCALE scale = scaleOf(pagesetup);
    // In the three modes left over, scaleOf has used neither factor, so multiplying both in below
    // doesn't count them twice.
    if (scaling != SCALING_FIT_WIDTH && scaling != SCALING_FIT_HEIGHT && scaling != SCALING_DRAXEL) return scale;
    return {scale.x * orOne(pagesetup.x_factor), scale.y * orOne(pagesetup.y_factor)};
}

ICCFILE usualOutputProfile(SERVER_COLOURSPACE colourspace, const SYSTEMSETTINGS& settings)
{
    switch (colourspace) {
    case CS_BLACK:
    case CS_GREY: return "printers/grey.icc";
    case CS_RGB: return "printers/rgb.icc";
    case CS_CMYK:
    case CS_SIX_COLOUR: {
        // The choice in the settings goes before the installation's own. Colour spaces not listed
        // here get an empty name.
        const ICCFILE& chosen = settings.printer_profile;
        return chosen.empty() ? ICCFILE("printers/" + KXGetVariables()->printer_profile) : chosen;
    }
    default: return {};
    }
}

void nameUsualProfiles(ICCFILE& press_profile, ICCFILE& rgb_profile, const SYSTEMSETTINGS& settings)
{
    const SERVERVARIABLES& variables = *KXGetVariables();
    const auto name = [](ICCFILE& profile, const ICCFILE& chosen, const std::string& otherwise) {
        // A profile that is already named stays. Otherwise the settings decide, and the
        // installation's variable when they say nothing.
        if (profile.empty()) profile = chosen.empty() ? ICCFILE(otherwise) : chosen;
    };
    name(press_profile, settings.match_profile, "match/" + variables.match_profile);
    name(rgb_profile, settings.rgb_profile, "monitors/" + variables.monitor_profile);
}

PAGESCALING scalingOf(const PAGESETUP& pagesetup)
{
    // The reverse of setScaling: a mode of 3 is stored as 12, and 12 >> 2 gives 3 again.
    return static_cast<PAGESCALING>((pagesetup.options1 & OPTION1_SCALING) >> 2);
}
bool hasPlatesOfItsOwn(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return job.flags & (JOB_NO_SEPARATIONS | JOB_ICC_TARGET) || hasMulticolourProfile(pagesetup);
}

void setRotation(PAGESETUP& pagesetup, PAGEROTATION rotation)
{
    // The old value is cleared first, since OR alone would mix them: 1 and 2 would give 3. The
    // other bits of options1 are kept.
    pagesetup.options1 = (pagesetup.options1 & ~OPTION1_ROTATION) | rotation << 6;
}
void setScaling(PAGESETUP& pagesetup, PAGESCALING scaling)
{
    pagesetup.options1 = (pagesetup.options1 & ~OPTION1_SCALING) | scaling << 2;
}
void clearScales(PAGESETUP& pagesetup)
{
    // 1 is neutral in the products above and equals what orOne makes of an unset scale.
    pagesetup.x_factor = pagesetup.y_factor = pagesetup.x_scale = pagesetup.y_scale = 1;
}

void clearColourAdjustments(PAGESETUP& pagesetup)
{
    pagesetup.first_separation_table_key = pagesetup.second_separation_table_key = {};
    pagesetup.icc_tweak_key = {};
    // Both go together, because the imaging list steps in wherever the first key isn't set.
    pagesetup.replace_colours_key = pagesetup.imaging_replace_colours_key = {};
    pagesetup.colour_adjustment_key = {};
    pagesetup.special_colours_key = {};
    pagesetup.dotgain_black_key = pagesetup.dotgain_spot_key = {};
    pagesetup.dotgain_cyan_key = pagesetup.dotgain_magenta_key = pagesetup.dotgain_yellow_key =
        pagesetup.dotgain_grey_key = {};
}

void nameRightAngle(DRAXELFRAME& frame)
{
    // A rotation that has a name already wins over the angle. Only exact right angles are named:
    // 90.5 or 360 stays free.
    if (frame.rotation != DRAXEL_FREE) return;
    if (frame.angle == 0) frame.rotation = DRAXEL_0;
    else if (frame.angle == 90) frame.rotation = DRAXEL_90;
    else if (frame.angle == 180) frame.rotation = DRAXEL_180;
    else if (frame.angle == 270) frame.rotation = DRAXEL_270;
}

void turnLikeFrame(PAGESETUP& pagesetup, DRAXELFRAME& frame)
{
    nameRightAngle(frame);
    // The angle is copied only for a rotation that is still free after naming. In other cases the
    // set-up keeps its old angle.
    if (frame.rotation == DRAXEL_FREE) pagesetup.rotation_angle = frame.angle;
    switch (frame.rotation) {
    case DRAXEL_90: return setRotation(pagesetup, ROTATION_90);
    case DRAXEL_180: return setRotation(pagesetup, ROTATION_180);
    case DRAXEL_270: return setRotation(pagesetup, ROTATION_270);
    case DRAXEL_FIT: return setRotation(pagesetup, ROTATION_FIT);
    case DRAXEL_FREE: return setRotation(pagesetup, ROTATION_FREE);
    default: return setRotation(pagesetup, ROTATION_NONE);
    }
}
