/*
 * Settles questions about a page's inks before plates are made or shown: which paper profile
 * applies, which dotgain curve goes with each colour, and whether the page is a single plate. The
 * functions share no state. A failure halfway through the curves leaves those already added in the
 * request.
 */
#include "shared/render/colour/page_colours.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "shared/render/hosts/printer_driver.h"

std::optional<PAPERPROFILE> paperProfileOf(const RENDEROBJECT& page, PAGESETUP& pagesetup)
{
    if (page.paper_profile) return page.paper_profile;
    const auto driver = CreatePrinterDriverObject(pagesetup);
    return driver ? GetPaperProfileFromOutputDriver(*driver, pagesetup, page.output.bits) : std::nullopt;
}

bool loadDotgainCurves(PLATESREQUEST& request)
{
    for (const CMYKCOLOUR& colour : request.colours) {
        // Added before the key is looked at, so that curves and colours stay in step: a colour
        // without a key keeps a default curve in its place.
        KXDOTGAINCURVE& curve = request.dotgain.emplace_back();
        if (!colour.dotgain_key.isSet()) continue;
        auto stored = KXGetDBFileUsingKey(colour.dotgain_key);
        if (!stored || (stored->table.empty() && stored->table16.empty())) {
            KXLOG(LOG_LEVEL_ERROR, stored ? "dotgain curve is empty" : "Cannot load requested dotgain curve");
            return false;
        }
        curve = std::move(*stored);
    }
    return true;
}

bool isSingleSeparation(const RENDEROBJECT& page)
{
    // the black plate alone is a colour space of its own
    if (page.colourspace != CS_SEPARATIONS && page.colourspace != CS_BLACK) {
        KXLOG(LOG_LEVEL_ERROR, "Expected separated colourspace but got %s instead",
              colourspaceHumanReadableName(page.colourspace));
        return false;
    }
    if (page.colour_channels != 1) {
        KXLOG(LOG_LEVEL_ERROR, "Expected one separation but got %u instead", page.colour_channels);
        return false;
    }
    return true;
}
