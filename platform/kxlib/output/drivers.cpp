#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/table.h"

#include <tuple>

namespace {

class DRIVERFILE {           // a loaded plug-in, for the time of a question
public:
    explicit DRIVERFILE(const std::string& path) : handle_(KXDllOpen(path)) {}
    ~DRIVERFILE() { if (handle_) KXDllClose(handle_); }
    DRIVERFILE(const DRIVERFILE&) = delete;
    template <class Function> Function* symbol(const char* name) const
    {
        Function* const function = handle_ ? KXDllSymbol<Function>(handle_, name) : nullptr;
        if (handle_ && !function)
            KXLOG(LOG_LEVEL_ERROR, "Cannot get dll address for %s", name);
        return function;
    }

private:
    void* handle_;
};

} // namespace

std::vector<OUTPUTDRIVERINFO> KXGetOutputDriverList(const std::string& directory)
{
    std::vector<OUTPUTDRIVERINFO> list;
    for (const DIRENTRY& entry : KXGetDirList(directory)) {
        if (!entry.name.ends_with(".so"))
            continue;
        const DRIVERFILE driver(directory + "/" + entry.name);
        const auto get_info = driver.symbol<decltype(OutputDriverGetInfo)>("OutputDriverGetInfo");
        std::optional<OUTPUTDRIVERINFO> info = get_info ? get_info() : std::nullopt;
        if (!info) {
            KXLOG(LOG_LEVEL_ERROR, "%s is no usable printer driver", entry.name.c_str());
            continue;
        }
        info->file_name = entry.name;
        list.push_back(std::move(*info));
    }
    return list;
}

const OUTPUTDRIVERINFO* GetOutputDriverInfoByDllname(const std::string& file_name) { return kxdrivers.find(file_name); }

int loadHardwareMarginsIntoMedia(MEDIASETUP& media)
{
    const auto margins = [&media] {
        return std::tuple(media.hardware_margin_left, media.hardware_margin_top, media.hardware_margin_right, media.hardware_margin_bottom);
    };
    media.flags &= ~MEDIA_MARGINS_CHANGED;
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByDllname(media.driver_file_name);
    if (!info || !(info->flags & OUTPUTDRIVER_HARDWARE_MARGINS))
        return 0;

    const DRIVERFILE driver(kxdrivers.directory + "/" + info->file_name);
    const auto get_margins = driver.symbol<decltype(OutputDriverGetHardwareMargins)>("OutputDriverGetHardwareMargins");
    const auto before = margins();
    if (!get_margins || get_margins(media) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot get hardware margins from %s", info->file_name.c_str());
        return -1;
    }
    if (margins() != before)
        media.flags |= MEDIA_MARGINS_CHANGED;
    return 0;
}
