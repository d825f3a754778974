#pragma once
// One instance of an HTM2 module, for one thread at a time. An int is 0 or, after logging why, -1.

#include "plugins/drivers/epson_modules/common/bundle.h"
#include "plugins/drivers/epson_modules/common/spooler.h"

#include "kits/epson-htm2/epson_htm2.h"

#include <list>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace htm2 {

// The modules' numbers for the settings of a job and for the properties of a print mode.
enum : EPHR_PARAM_ID {
    PARAM_PRINT_MODE = 102,
    PARAM_X_RESOLUTION = 302,
    PARAM_Y_RESOLUTION = 303,
    PARAM_BIDIRECTIONAL = 306,
    PARAM_PAGE_LINE = 311,
    PARAM_OPTIMISER_RATIO = 339,
    PARAM_AUTO_CUT = 403,
    PARAM_PAPER_SAVE = 411,
    PARAM_CUSTOM_PAPER = 421,
    PARAM_WHITE_PRINT_TYPE = 434,
    PARAM_THUMBNAIL = 443,
    PARAM_THUMBNAIL_END = 447,
    PARAM_JOB_NAME = 500,
    PARAM_USER_NAME = 501,
    PARAM_APPLICATION = 502,
    PARAM_SYSTEM = 503,
    PARAM_MEDIA_NAME = 504,
    PARAM_HOST_NAME = 505,
    PARAM_MEDIA_DATA = 613,
    PARAM_INK_DENSITY = 619,
    PARAM_DRYING_PER_PAGE = 701,
    PARAM_FEED_OFFSET = 708
};

// A print mode as the module declares it. Every parameter has at least one value.
struct HTM2Printmode {
    std::map<EPHR_PARAM_ID, std::vector<int>> parameters;

    // The first value of a parameter; -1 when the mode lacks it.
    int param(EPHR_PARAM_ID id) const;
};
using PRINTMODES = std::map<int, HTM2Printmode>;  // by the module's index

struct MODULEPATHS {
    std::string bundle, settings;  // absolute
    auto operator<=>(const MODULEPATHS&) const = default;
};

// The entry points of a bundle, and the instance that they work on.
class HTM2DLL final : public epson_modules::CPluginIf {
public:
    ~HTM2DLL() override;

    // These two answer with the module's own code, which is 0 for success.
    int CreateInstance(const char* settings_path, epson_modules::CFileSpooler* spooler);
    template <class Function, class... Arguments> int call(Function HTM2FUNCTIONS::*entry, Arguments... arguments) const
    {
        return instance_ ? (functions_.*entry)(instance_, arguments...) : NO_INSTANCE;
    }

private:
    static constexpr int NO_INSTANCE = 0x0A000000;
    int LoadInterface() override;

    HTM2FUNCTIONS functions_{};
    void* instance_ = nullptr;
};

// The calls of a job, in their order. What is still open when the object goes is given up: the page, then the job.
class HTM2Drv {
public:
    // Loads the module and makes an instance. The spooler must outlive the object; it is null when only the print modes
    // are wanted. The answer is null after logging.
    static std::unique_ptr<HTM2Drv> CreateInstance(const MODULEPATHS& paths, epson_modules::CFileSpooler* spooler);
    ~HTM2Drv();

    PRINTMODES readPrintmodes();  // empty after logging

    // The module gets copies, which live as long as the instance. A text is cut to `limit` bytes with its NUL.
    int SetStringParameter(EPHR_PARAM_ID id, std::string_view text, std::size_t limit);
    int SetIntegerParameter(EPHR_PARAM_ID id, int value) { return SetIntegerArrayParameter(id, {&value, 1}); }
    int SetIntegerArrayParameter(EPHR_PARAM_ID id, std::span<const int> values);
    int SetUcharArrayParameter(EPHR_PARAM_ID id, std::span<const std::uint8_t> bytes);
    // The number of values that the module holds for an array of integers, or -1.
    int countOfValues(EPHR_PARAM_ID id);

    int StartJob();
    // The records, and all that they point to, must outlive the object. Each image has one conversion.
    int StartPage(tagEPHR_BASE_INFO& base, std::span<tagEPHR_IMAGE_INFO> images, tagEPHR_CONVERT_INFO* conversions);
    int BandOut(tagEPHR_AREA_INFO area, std::span<tagEPHR_BANDBMP_INFO> bitmaps);
    // Ends the page as complete, and then the job even when that has failed.
    int EndPageAndJob();

private:
    HTM2Drv() = default;
    HTM2Printmode readPrintmode(int index, std::span<const EPHR_PARAM_ID> ids);
    int SetValue(EPHR_PARAM_ID id, const void* data, std::size_t count, std::size_t size_of_one);

    std::string settings_path_;
    std::list<std::vector<std::uint8_t>> values_;
    bool job_started_ = false, page_started_ = false;
    HTM2DLL module_;  // last: the instance ends before what it has pointers to
};

// The print modes of a module. Each page and each edit of the options asks for them, so they are kept until the bundle
// or the settings file changes. Any thread may call this; the answer is null after logging.
std::shared_ptr<const PRINTMODES> printmodesOf(const MODULEPATHS& paths);

}  // namespace htm2
