#pragma once
// For tests of printer drivers: a scratch directory with an item store, and the drivers as their host uses them.

#include "kxlib/items/output.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <iterator>
#include <unistd.h>

class DriverTest : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        std::filesystem::remove_all(folder());
        std::filesystem::create_directories(folder() + "/raster");
        std::filesystem::current_path(folder());
        ASSERT_EQ(KXInitDB(folder() + "/items", KXDB_OWNER, {}), 0);
        kxdrivers = {KX_TREE "/lib/drivers", KXGetOutputDriverList(KX_TREE "/lib/drivers")};
    }
    static void TearDownTestSuite()
    {
        KXCloseDB();
        std::filesystem::current_path("/");
        std::filesystem::remove_all(folder());
    }
    static std::string folder() { return testing::TempDir() + "drivers_test_" + std::to_string(::getpid()); }
};

inline std::string contentOf(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

class DRIVER {  // a loaded plug-in; entry points by name
public:
    explicit DRIVER(const std::string& file_name) : handle_(KXDllOpen(kxdrivers.directory + "/" + file_name))
    {
        EXPECT_TRUE(handle_) << file_name;
    }
    ~DRIVER()
    {
        if (handle_) KXDllClose(handle_);
    }
    DRIVER(const DRIVER&) = delete;
    template <class Function> Function* find(const char* name) const { return KXDllSymbol<Function>(handle_, name); }

private:
    void* handle_;
};
#define ENTRY(DRIVER, NAME) (DRIVER).find<decltype(::NAME)>(#NAME)

// The driver's default options after a change, stored; the page set-up that uses them has its resolution from them.
inline PAGESETUP pagesetupWith(const DRIVER& driver, const std::function<void(USERGUI&)>& change,
                               SERVER_COLOURSPACE colourspace = CS_CMYK)
{
    PAGESETUP pagesetup;
    pagesetup.colourspace = colourspace;
    pagesetup.x_resolution = pagesetup.y_resolution = 720;
    USERGUI options = *ENTRY(driver, OutputDriverGetCustomData)(0);
    if (change) change(options);
    const auto stored = KXPutNewDBFile<TYPE_USERGUI>("options", options);
    EXPECT_TRUE(stored);
    if (stored) pagesetup.driver_options_key = stored->key;
    if (const auto get_resolution = ENTRY(driver, OutputDriverGetResolution)) {
        EXPECT_EQ(get_resolution(pagesetup), 0);
    }
    return pagesetup;
}

// Prints a page through the driver, as the host does. Lines come from `fill`; an empty text: the driver refused.
inline std::string printPage(const DRIVER& driver, const PAGESETUP& pagesetup, const KXJOB& job, unsigned width,
                             unsigned height,
                             const std::function<void(std::vector<std::uint8_t>& line, unsigned y)>& fill = {})
{
    const auto profile = ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup);
    if (!profile) return "";
    auto object =
        CreateOutputDriverObject(*profile, pagesetup, job, width, height, pagesetup.colourspace, pagesetup.x_resolution,
                                 pagesetup.y_resolution, 0, ENTRY(driver, OutputDriverGetImagingModel)(), ".prn");
    if (!object) return "";
    std::vector<std::uint8_t> line(object->bytes_per_line);
    int result = ENTRY(driver, OutputDriverInit)(*object);
    for (unsigned y = 0; y < height && result == 0; ++y) {
        if (fill) fill(line, y);
        result = ENTRY(driver, OutputDriverWriteScanline)(*object, line.data());
    }
    if (result == 0) result = ENTRY(driver, OutputDriverClose)(*object);
    if (object->private_data) ENTRY(driver, OutputDriverCleanup)(object->private_data);
    KXJOB printed;
    if (result != 0 || OutputDriverUpdateKXJOB(*object, printed) != 0) return "";
    const PAGEFILE& file = printed.output_pages.at(0).files.at(0);
    const std::string stream = contentOf(file.path);
    EXPECT_EQ(stream.size(), file.size);
    std::filesystem::remove(file.path);
    return stream;
}
