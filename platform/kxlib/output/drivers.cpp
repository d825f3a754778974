/*
 * Finds output drivers and asks them for the margins of their printer. The list is read from a
 * directory, whereas a single driver is looked up in kxdrivers by its file name. For margins the
 * driver is loaded, called once and closed again, and the result is written straight into the
 * media set-up.
 */
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/table.h"

#include <memory>
#include <tuple>

std::vector<OUTPUTDRIVERINFO> KXGetOutputDriverList(const std::string& directory)
{
    return KXGetPluginList<OUTPUTDRIVERINFO>(directory, "OutputDriverGetInfo");
}

const OUTPUTDRIVERINFO* GetOutputDriverInfoByDllname(const std::string& file_name) { return kxdrivers.find(file_name); }

int loadHardwareMarginsIntoMedia(MEDIASETUP& media)
{
    // Reads the set-up afresh at each call, once before the driver is asked and once after.
    const auto margins = [&media] {
        return std::tuple(media.hardware_margin_left, media.hardware_margin_top, media.hardware_margin_right,
                          media.hardware_margin_bottom, media.cut_sheet_width, media.cut_sheet_height);
    };
    // Cleared before the first return, so a flag from an earlier call doesn't outlast this one.
    media.flags &= ~MEDIA_MARGINS_CHANGED;
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByDllname(media.driver_file_name);
    if (!info || !(info->flags & OUTPUTDRIVER_HARDWARE_MARGINS)) return 0;

    // Closes the driver on every return below. get_margins points into it and is valid only until
    // then.
    const std::unique_ptr<void, decltype(&KXDllClose)> driver(KXDllOpen(kxdrivers, info->file_name), &KXDllClose);
    if (!driver) return -1;
    const auto get_margins =
        KXDllSymbol<decltype(OutputDriverGetHardwareMargins)>(driver.get(), "OutputDriverGetHardwareMargins");
    const auto before = margins();
    // Comes after `before` is taken, so a cut sheet size that the driver no longer reports counts
    // as a change.
    media.cut_sheet_width = media.cut_sheet_height = 0;  // most drivers know only rolls
    media.flags &= ~MEDIA_TURNS_BACKS;
    if (!get_margins || get_margins(media) != 0) {
        // A new media set-up is stored before its options, without which some drivers know no margins.
        if (media.driver_options_key.isSet())
            KXLOG(LOG_LEVEL_ERROR, "Cannot get hardware margins from %s", info->file_name.c_str());
        return -1;
    }
    if (margins() != before) media.flags |= MEDIA_MARGINS_CHANGED;
    return 0;
}
