/*
 * Answers questions about page set-ups and jobs by decoding their flags, sizes and keys, and looks
 * in the store where a key or id names another item. Bigger answers build on smaller ones:
 * rotationOf decides in isTurnedToFill and exchangeForTurning, and isDrawnInLight is the first
 * step of imagingColoursOf. forOnePrint changes only its own copy of the stored set-up,
 * exchangeForTurning the two numbers that it is given.
 */
#include "kxlib/output/pagesetup.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <cmath>
#include <utility>

bool pagesetupSimulatesScreening(const PAGESETUP& pagesetup)
{
    return pagesetup.screening_method == 0 && pagesetup.simulated_screening_method != 0;
}

int usualScreening(const OUTPUTDRIVERINFO& driver) { return driver.flags & OUTPUTDRIVER_SCREENED ? 7 : 0; }

bool pagesetupWillScreen(const PAGESETUP& pagesetup)
{
    return pagesetup.screening_method != 0 || pagesetupSimulatesScreening(pagesetup);
}

bool haveDevicecolourCalcheckChart(const PAGESETUP& pagesetup)
{
    // An unset key, or one under which no chart is found, counts as no chart in device colours.
    if (!pagesetup.chart_key.isSet()) return false;
    const auto chart = KXGetDBFileUsingKey<TYPE_CALCHECKCHART>(pagesetup.chart_key);
    return chart && (chart->flags & CALCHECK_DEVICE_COLOURS);
}

bool retainBlackFromPagesetup(const PAGESETUP& pagesetup) { return pagesetup.options1 & OPTION1_RETAIN_BLACK; }

bool hasMulticolourProfile(const PAGESETUP& pagesetup)
{
    return isMulticolourICCProfile(pagesetup.press_profile) || isMulticolourICCProfile(pagesetup.devicelink_profile);
}

PAGEROTATION rotationOf(const PAGESETUP& pagesetup)
{
    // The shift brings the rotation bits down to the values of PAGEROTATION, so mask, shift and
    // enumeration must change together. Rotation value 2 is stored as 128.
    return static_cast<PAGEROTATION>((pagesetup.options1 & OPTION1_ROTATION) >> 6);
}

PAGESETUP forOnePrint(PAGESETUP stored, const PAGESETUP& wanted)
{
    // A number that isn't finite means that the sender chose nothing, and the stored one stays.
    // Zero is finite and replaces it.
    for (const auto field :
         {&PAGESETUP::x_scale, &PAGESETUP::y_scale, &PAGESETUP::image_width, &PAGESETUP::image_height,
          &PAGESETUP::image_x, &PAGESETUP::image_y, &PAGESETUP::crop_left, &PAGESETUP::crop_top, &PAGESETUP::crop_right,
          &PAGESETUP::crop_bottom, &PAGESETUP::rotation_angle})
        if (std::isfinite(wanted.*field)) stored.*field = wanted.*field;
    const auto take = [&](unsigned PAGESETUP::*options, unsigned bits) {
        // The bits are cleared before they are taken over, so the sender can also switch an option
        // off. Stored 1101, bits 0110 and wanted 0010 give 1001, then 1011.
        stored.*options = (stored.*options & ~bits) | (wanted.*options & bits);
    };
    take(&PAGESETUP::options1, OPTION1_ROTATION | OPTION1_MIRROR | OPTION1_NEGATIVE);
    take(&PAGESETUP::options2, OPTION2_TRIM);
    stored.edited = wanted.edited;
    return stored;
}

bool isTurnedToFill(const PAGESETUP& pagesetup, PICTURESIZE page)
{
    const PICTURESIZE area{pagesetup.image_width, pagesetup.image_height};
    // Without an area there is nothing to lie like, so nothing is turned. A page of 200 by 100 is
    // turned for an area of 100 by 300. A square counts as not wider than high, so it is turned
    // for a wide area but not for a high one.
    return rotationOf(pagesetup) == ROTATION_FIT && area.width > 0 && area.height > 0 &&
           (page.width > page.height) != (area.width > area.height);
}

PICTURESIZE sizeToFill(const PAGESETUP& pagesetup, PICTURESIZE page)
{
    PICTURESIZE area{pagesetup.image_width, pagesetup.image_height};
    // The page is scaled before it is turned, so the area is turned instead: 200 by 100 for an
    // area of 100 by 300 is fitted to 300 by 100.
    if (isTurnedToFill(pagesetup, page)) std::swap(area.width, area.height);
    return resized(page, area);
}

void exchangeForTurning(const PAGESETUP& pagesetup, double& x, double& y)
{
    const PAGEROTATION turned = rotationOf(pagesetup);
    if (pagesetup.options2 & OPTION2_SWAP_RESOLUTION &&
        (turned == ROTATION_AUTO || turned == ROTATION_90 || turned == ROTATION_270))
        std::swap(x, y);
}

bool isDrawnInLight(const PAGESETUP& pagesetup)
{
    return isLightOrBlack(pagesetup.colourspace) && !(pagesetup.options2 & OPTION2_SCREENPRINT);
}

IMAGINGCOLOURS imagingColoursOf(const PAGESETUP& pagesetup)
{
    IMAGINGCOLOURS colours{.in_light = isDrawnInLight(pagesetup)};
    // False only for an RGB set-up that is drawn in light and doesn't retain black.
    colours.black_ink_is_black =
        !colours.in_light || pagesetup.colourspace != CS_RGB || retainBlackFromPagesetup(pagesetup);
    // IMAGINGCOLOURS compares this list entry by entry, so the order of the three sources matters:
    // the same names in another order would count as other colours, and the page would be imaged
    // anew.
    for (const CMYKCOLOUR& spot : pagesetup.device_spots) colours.spot_plates.push_back(spot.name);
    // A colour list can change only what has a plate. Imaging moves the key of the replacing one.
    const auto replacing =
        pagesetup.replace_colours_key.isSet() ? pagesetup.replace_colours_key : pagesetup.imaging_replace_colours_key;
    if (const auto list = KXGetDBFileUsingKey(replacing))
        for (const KXCOMBOCOLOUR& colour : *list) colours.spot_plates.push_back(colour.source_name);
    if (const auto list = KXGetDBFileUsingKey(pagesetup.special_colours_key))
        for (const KXCOMBOCOLOUR& colour : *list) colours.spot_plates.push_back(colour.name);
    return colours;
}

std::string cmykProfileOf(const PAGESETUP& pagesetup)
{
    const auto settings = KXGetSystemSettings();
    // The press profile is asked first, then the one of the system settings. A profile with other
    // inks than CMYK is passed over, not an error.
    for (const std::string& name : {pagesetup.press_profile, settings ? settings->match_profile : ICCFILE()})
        if (const std::string path = iccPath(name); ICCColourspaceFromFile(path) == ICC_CMYK) return path;
    return defaultMatchProfile();
}

SERVER_COLOURSPACE colourspaceOfItem(int id)
{
    // Ids of zero or less aren't looked up. The item is held until the end, since media and
    // pagesetup point into it.
    const std::shared_ptr<const PACKETITEM> item = id > 0 ? KXPeekDBItem(id) : nullptr;
    if (const auto* const media = item ? item->get<TYPE_MEDIASETUP>() : nullptr) return media->colourspace;
    if (const auto* const pagesetup = item ? item->get<TYPE_PAGESETUP>() : nullptr) return pagesetup->colourspace;
    return CS_CMYK;
}

bool isCalcheckChart(const KXJOB& job) { return job.flags2 & JOB2_CALCHECK_CHART; }
bool isDraxelKXJOB(const KXJOB& job) { return job.draxel_frame.has_value(); }
bool isDraxelNestedKXJOB(const KXJOB& job) { return job.flags2 & JOB2_DRAXEL_NEST; }
bool isDraxelScreenprintSJOB(const KXJOB& job) { return job.flags2 & JOB2_DRAXEL_SCREENPRINT; }

bool screenedSourceKXJOB(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    // One plate with fewer than 8 bits is enough. A job without an imaged page isn't screened.
    return page && std::ranges::any_of(page->bits, [](unsigned bits) { return bits < 8; });
}
