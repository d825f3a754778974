#undef KX_LOG_SOURCE  // which the precompiled header has set
#define KX_LOG_SOURCE "HTM2Drv"
#include "plugins/drivers/epson_modules/htm2/module.h"

#include "plugins/drivers/epson_modules/common/job.h"

#include "kits/bundle.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <filesystem>

namespace htm2 {
namespace {

constexpr int most_values = 16;  // of one parameter
enum : int { PAGE_GIVEN_UP, PAGE_COMPLETE };

int checked(int code, const char* call)
{
    if (code != 0) KXLOG(LOG_LEVEL_ERROR, "error %x while calling %s", unsigned(code), call);
    return code == 0 ? 0 : -1;
}

std::filesystem::file_time_type modificationTime(const std::string& path)
{
    std::error_code missing;
    return std::filesystem::last_write_time(path, missing);
}

}  // namespace

int HTM2Printmode::param(EPHR_PARAM_ID id) const
{
    const auto found = parameters.find(id);
    return found == parameters.end() ? -1 : found->second.front();
}

HTM2DLL::~HTM2DLL() { call(&HTM2FUNCTIONS::DeleteInstance); }

int HTM2DLL::LoadInterface()
{
    HTM2FUNCTIONS& to = functions_;
    const bool complete =
        bind(to.CreateInstance, "EPHR_CreateInstance") && bind(to.DeleteInstance, "EPHR_DeleteInstance") &&
        bind(to.StartJob, "EPHR_StartJob") && bind(to.EndJob, "EPHR_EndJob") && bind(to.StartPage, "EPHR_StartPage") &&
        bind(to.EndPage, "EPHR_EndPage") && bind(to.BandOut, "EPHR_BandOut") && bind(to.SetValue, "EPHR_SetValue") &&
        bind(to.GetValue, "EPHR_GetValue") && bind(to.EnumPmIndex, "EPHR_EnumPmIndex") &&
        bind(to.EnumPmInfoID, "EPHR_EnumPmInfoID") && bind(to.GetPmInfoValue, "EPHR_GetPmInfoValue");
    return complete ? 0 : -1;
}

int HTM2DLL::CreateInstance(const char* settings_path, epson_modules::CFileSpooler* spooler)
{
    return functions_.CreateInstance(&instance_, settings_path, epson_modules::CFileSpooler::CallBackFileWriter,
                                     spooler);
}

std::unique_ptr<HTM2Drv> HTM2Drv::CreateInstance(const MODULEPATHS& paths, epson_modules::CFileSpooler* spooler)
{
    const std::lock_guard lock(epson_modules::epsonhtm_mutex);
    std::unique_ptr<HTM2Drv> engine(new HTM2Drv);
    engine->settings_path_ = paths.settings;
    if (engine->module_.Load(paths.bundle) == 0 &&
        checked(engine->module_.CreateInstance(engine->settings_path_.c_str(), spooler), "CreateInstance") == 0)
        return engine;
    KXLOG(LOG_LEVEL_ERROR, "Failed to create an instance of the HTM2 module");
    return nullptr;
}

HTM2Drv::~HTM2Drv()
{
    if (page_started_) module_.call(&HTM2FUNCTIONS::EndPage, PAGE_GIVEN_UP);
    if (job_started_) module_.call(&HTM2FUNCTIONS::EndJob);
}

PRINTMODES HTM2Drv::readPrintmodes()
{
    const std::lock_guard lock(epson_modules::epsonhtm_mutex);
    // Each list takes two calls: one for its length and one for its numbers. It is empty when either fails.
    const auto list = [&](auto enumerate, const char* none, const char* failure) {
        std::vector<int> numbers;
        int count = 0;
        if (module_.call(enumerate, nullptr, &count) != 0 || count <= 0) {
            if (none) KXLOG(LOG_LEVEL_ERROR, "%s", none);
            return numbers;
        }
        numbers.resize(std::size_t(count));
        if (module_.call(enumerate, numbers.data(), &count) != 0 || count <= 0) {
            KXLOG(LOG_LEVEL_ERROR, "%s", failure);
            count = 0;
        }
        numbers.resize(std::min(numbers.size(), std::size_t(count)));
        return numbers;
    };
    const std::vector<int> indices =
        list(&HTM2FUNCTIONS::EnumPmIndex, "No printmodes available", "Cannot get printmodes");
    if (indices.empty()) return {};
    const std::vector<EPHR_PARAM_ID> ids = list(&HTM2FUNCTIONS::EnumPmInfoID, nullptr, "Cannot get paramd_ids");
    if (ids.empty()) return {};

    PRINTMODES modes;
    for (const int index : indices) {
        HTM2Printmode mode = readPrintmode(index, ids);
        if (index > 0 && !mode.parameters.empty()) modes[index] = std::move(mode);
    }
    if (modes.empty()) KXLOG(LOG_LEVEL_ERROR, "No valid print modes found");
    return modes;
}

HTM2Printmode HTM2Drv::readPrintmode(int index, std::span<const EPHR_PARAM_ID> ids)
{
    HTM2Printmode mode;
    for (const EPHR_PARAM_ID id : ids) {
        int values[most_values] = {};
        int count = most_values;
        if (module_.call(&HTM2FUNCTIONS::GetPmInfoValue, index, id, values, &count) == 0 && count > 0)
            mode.parameters[id].assign(values, values + std::min(count, most_values));
    }
    return mode;
}

int HTM2Drv::SetValue(EPHR_PARAM_ID id, const void* data, std::size_t count, std::size_t size_of_one)
{
    const auto* const bytes = static_cast<const std::uint8_t*>(data);
    const std::vector<std::uint8_t>& copy = values_.emplace_back(bytes, bytes + count * size_of_one);
    const int code = module_.call(&HTM2FUNCTIONS::SetValue, id, copy.empty() ? nullptr : copy.data(), int(count));
    if (code == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "error %x while setting parameter with id %d", unsigned(code), id);
    return -1;
}

int HTM2Drv::SetStringParameter(EPHR_PARAM_ID id, std::string_view text, std::size_t limit)
{
    const std::string cut = epson_modules::cutToBytes(text, limit - 1);
    return SetValue(id, cut.c_str(), cut.size() + 1, 1);
}

int HTM2Drv::SetIntegerArrayParameter(EPHR_PARAM_ID id, std::span<const int> values)
{
    return SetValue(id, values.data(), values.size(), sizeof(int));
}

int HTM2Drv::SetUcharArrayParameter(EPHR_PARAM_ID id, std::span<const std::uint8_t> bytes)
{
    return SetValue(id, bytes.data(), bytes.size(), 1);
}

int HTM2Drv::countOfValues(EPHR_PARAM_ID id)
{
    int values[most_values] = {};
    int count = most_values;
    const int code = module_.call(&HTM2FUNCTIONS::GetValue, id, values, &count);
    if (code == 0) return std::clamp(count, 0, most_values);
    KXLOG(LOG_LEVEL_ERROR, "error %x while reading integer array with id %d", unsigned(code), id);
    return -1;
}

int HTM2Drv::StartJob()
{
    job_started_ = checked(module_.call(&HTM2FUNCTIONS::StartJob), "StartJob") == 0;
    return job_started_ ? 0 : -1;
}

int HTM2Drv::StartPage(tagEPHR_BASE_INFO& base, std::span<tagEPHR_IMAGE_INFO> images, tagEPHR_CONVERT_INFO* conversions)
{
    const int count = int(images.size());
    const int code = module_.call(&HTM2FUNCTIONS::StartPage, &base, count, images.data(), count, conversions);
    page_started_ = code == 0;
    return checked(code, "StartPage");
}

int HTM2Drv::BandOut(tagEPHR_AREA_INFO area, std::span<tagEPHR_BANDBMP_INFO> bitmaps)
{
    const int last_line = area.bottom - 1;
    std::ranges::fill(area.ones, 0xFF);
    const int code = module_.call(&HTM2FUNCTIONS::BandOut, 1u, &area, int(bitmaps.size()), bitmaps.data());
    if (code == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Error %x while writing band for scanline %d", unsigned(code), last_line);
    return -1;
}

int HTM2Drv::EndPageAndJob()
{
    page_started_ = false;
    const int page = checked(module_.call(&HTM2FUNCTIONS::EndPage, PAGE_COMPLETE), "EndPage");
    job_started_ = false;
    const int job = checked(module_.call(&HTM2FUNCTIONS::EndJob), "EndJob");
    return page == 0 && job == 0 ? 0 : -1;
}

std::shared_ptr<const PRINTMODES> printmodesOf(const MODULEPATHS& paths)
{
    struct KEPT {
        std::pair<std::filesystem::file_time_type, std::filesystem::file_time_type> times;
        std::shared_ptr<const PRINTMODES> modes;
    };
    static std::mutex mutex;
    static std::map<MODULEPATHS, KEPT> kept;

    const std::pair times(modificationTime(bundleBinary(paths.bundle)), modificationTime(paths.settings));
    {
        const std::lock_guard lock(mutex);
        const auto found = kept.find(paths);
        if (found != kept.end() && found->second.times == times) return found->second.modes;
    }
    const std::unique_ptr<HTM2Drv> engine = HTM2Drv::CreateInstance(paths, nullptr);
    const auto modes = std::make_shared<const PRINTMODES>(engine ? engine->readPrintmodes() : PRINTMODES());
    if (modes->empty()) return nullptr;
    const std::lock_guard lock(mutex);
    kept[paths] = {times, modes};
    return modes;
}

}  // namespace htm2
