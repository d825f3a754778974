#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <cstring>

namespace {

// Puts the plates of a page into the order of the press inks; further plates follow them, device spots last.
class PressPlates final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        if (only_looks) return 0;
        for (unsigned i = 0; i < colour_channels; ++i) {
            if (plates_[i] >= 0)
                std::memcpy(output.plane(i), input.plane(static_cast<unsigned>(plates_[i])),
                            input.bytes_per_plane_line());
            else std::memset(output.plane(i), 0, output.bytes_per_plane_line());
        }
        return scanlinebufHaveAlpha(input) ? scanlinebufCopyAlpha(output, input) : 0;
    }

    // Pages of light, and those that bring a profile of their own, are not made of press inks.
    bool open(const PAGESETUP& pagesetup)
    {
        only_looks = colourspace == CS_BLACK || isAdditiveColourspace(colourspace) || icc_profile;
        return only_looks || sort(pagesetup);
    }

private:
    bool sort(const PAGESETUP& pagesetup)
    {
        const std::string& profile =
            pagesetup.devicelink_profile.empty() ? pagesetup.press_profile : pagesetup.devicelink_profile;
        const unsigned inks = numChannelsICCProfile(profile);
        if (!inks) return fails("Bad press profile encountered");
        std::vector<KXCOMBOCOLOUR> press;
        if (!pressInks(pagesetup, profile, press)) return false;
        if (press.size() != inks) {
            KXLOG(LOG_LEVEL_ERROR, "Press ICC profile %s has %u plates and press inkset has %zu plates",
                  pagesetup.press_profile.c_str(), inks, press.size());
            return false;
        }
        if (colours.empty()) return fails("Cannot get list of plates");
        if (colours.size() + device_spots.size() != colour_channels) {
            KXLOG(LOG_LEVEL_ERROR, "Number of plates from producer (%u) and displaylist (%zu) differ", colour_channels,
                  colours.size());
            return false;
        }

        std::vector<CMYKCOLOUR> sorted;
        for (const KXCOMBOCOLOUR& ink : press) sorted.push_back(KXCOMBOCOLOURToCMYKCOLOUR(ink));
        plates_.assign(inks, -1);
        for (unsigned plate = 0; plate < colours.size(); ++plate) {
            const auto same = std::ranges::find_if(
                press, [&](const KXCOMBOCOLOUR& ink) { return isSameInkName(ink.name, colours[plate].name); });
            if (same == press.end()) {
                colours[plate].channel = static_cast<unsigned>(SEP_EXTRA + plates_.size() - inks);
                sorted.push_back(colours[plate]);
                plates_.push_back(static_cast<int>(plate));
                continue;
            }
            int& place = plates_[static_cast<std::size_t>(same - press.begin())];
            if (place >= 0) {
                KXLOG(LOG_LEVEL_ERROR, "2 input plates map to the same process channel %s",
                      colours[plate].name.c_str());
                return false;
            }
            place = static_cast<int>(plate);
        }
        for (auto spot = static_cast<unsigned>(colours.size()); spot < colour_channels; ++spot)
            plates_.push_back(static_cast<int>(spot));
        colours = std::move(sorted);
        colourspace = output.colourspace = CS_SEPARATIONS;  // also where the page came as CMYK
        colour_channels = static_cast<unsigned>(plates_.size());
        channels = output.channels = colour_channels + scanlinebufHaveAlpha(input);
        return true;
    }

    static bool fails(const char* message)
    {
        KXLOG(LOG_LEVEL_ERROR, "%s", message);
        return false;
    }
    // Those that the set-up names, else the profile's own.
    static bool pressInks(const PAGESETUP& pagesetup, const std::string& profile, std::vector<KXCOMBOCOLOUR>& inks)
    {
        if (pagesetup.press_inks_key.isSet()) {
            auto stored = KXGetDBFileUsingKey(pagesetup.press_inks_key);
            if (!stored) return fails("Cannot load press ink set from pagesetup");
            inks = std::move(*stored);
        }
        if (inks.empty())
            if (const auto info = GetICCProfileInfoFromFile(profile)) inks = info->colorants;
        if (inks.empty())
            return fails("You have selected a multicolour ICC profile as your input profile "
                         "but have not defined the press inks in the icc profile or using the swatcheditor");
        std::erase_if(inks, [](const KXCOMBOCOLOUR& ink) { return ink.flags & COLOUR_NOT_PRESS; });
        return true;
    }

    std::vector<int> plates_;  // the source of each plate; -1: it stays empty
};

}  // namespace

STAGE_INIT(NColourShufflePlatesInit)
{
    auto stage = std::make_unique<PressPlates>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(pagesetup) ? std::move(stage) : nullptr;
}
