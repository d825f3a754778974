/*
 * Prepares a directory, a store and the list of drivers once per test suite, opens plug-ins by
 * file name and leads them through a whole print. The usual path is a DRIVER, then a page set-up
 * with stored options, then a print helper, which gets the profile, makes the driver object, sends
 * the lines and reads the output back. The suite's set-up has to run first, because DRIVER takes
 * its directory from the global kxdrivers and the options go into the store. A driver's refusal to
 * print comes back as an empty text.
 */
#pragma once
// For tests of printer drivers: a scratch directory with an item store, and the drivers as their host uses them.
// Its "lib" has what the build's has: the stand-ins of the makers' kits and their data.

#include "kxlib/colour/spaces.h"
#include "kxlib/items/output.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/paperprofile.h"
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
        // Must come before the relative paths below, which would otherwise create "lib" where the
        // test was started.
        std::filesystem::current_path(folder());
        std::filesystem::create_directory("lib");
        for (const auto& entry : std::filesystem::directory_iterator(KX_TREE "/lib")) {
            const auto here = "lib" / entry.path().filename();
            // Through links, writes to these two would end up in the tree itself, so they are
            // copied.
            const bool written_to = here == "lib/media" || here == "lib/icc";
            if (written_to) std::filesystem::copy(entry, here, std::filesystem::copy_options::recursive);
            else std::filesystem::create_symlink(entry, here);
        }
        ASSERT_EQ(KXInitDB(folder() + "/items", KXDB_OWNER, {}), 0);
        kxdrivers = {KX_TREE "/lib/drivers", KXGetOutputDriverList(KX_TREE "/lib/drivers")};
    }
    static void TearDownTestSuite()
    {
        // The store is closed and the directory left before both are deleted.
        KXCloseDB();
        std::filesystem::current_path("/");
        std::filesystem::remove_all(folder());
    }
    // The process id keeps apart test programs that run at the same time.
    static std::string folder() { return testing::TempDir() + "drivers_test_" + std::to_string(::getpid()); }
};

inline std::string contentOf(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

class DRIVER {  // a loaded plug-in; entry points by name
public:
    // A failed load is only recorded, as EXPECT doesn't end the test; handle_ is null then.
    explicit DRIVER(const std::string& file_name) : handle_(KXDllOpenFile(kxdrivers.directory + "/" + file_name))
    {
        EXPECT_TRUE(handle_) << file_name;
    }
    ~DRIVER()
    {
        if (handle_) KXDllClose(handle_);
    }
    // A copy would close the handle a second time.
    DRIVER(const DRIVER&) = delete;
    template <class Function> Function* find(const char* name) const { return KXDllSymbol<Function>(handle_, name); }

private:
    void* handle_;
};
// Takes the type and the symbol from one name, so that they can't differ. Where an entry point is
// optional, callers test the result for null before they use it.
#define ENTRY(DRIVER, NAME) (DRIVER).find<decltype(::NAME)>(#NAME)

// The driver's default options after a change, stored; the page set-up that uses them has its resolution from them.
inline PAGESETUP pagesetupWith(const DRIVER& driver, const std::function<void(USERGUI&)>& change,
                               SERVER_COLOURSPACE colourspace = CS_CMYK)
{
    PAGESETUP pagesetup;
    pagesetup.colourspace = colourspace;
    const OUTPUTDRIVERINFO info = ENTRY(driver, OutputDriverGetInfo)().value();
    // An empty list counts as having 720. A driver with 300 and 600 gets 300, and for y the first
    // of its own list or, without one, 300 again.
    const bool has_720 = info.x_resolutions.empty() || std::ranges::count(info.x_resolutions, 720);
    pagesetup.x_resolution = has_720 ? 720 : info.x_resolutions.front();
    pagesetup.y_resolution =
        has_720 || info.y_resolutions.empty() ? pagesetup.x_resolution : info.y_resolutions.front();
    USERGUI options = ENTRY(driver, OutputDriverGetCustomData)(0).value();
    // Runs before the change, so that the change has the last word on what is stored.
    if (const auto update = ENTRY(driver, OutputDriverUpdateCustomData)) {
        EXPECT_EQ(update(0, options, colourspace), 0);
    }
    if (change) change(options);
    const auto stored = KXPutNewDBFile<TYPE_USERGUI>("options", options);
    EXPECT_TRUE(stored);
    if (stored) pagesetup.driver_options_key = stored->key;
    // Needs the key that was set above, which leads to the stored options.
    if (const auto get_resolution = ENTRY(driver, OutputDriverGetResolution)) {
        EXPECT_EQ(get_resolution(pagesetup), 0);
    }
    return pagesetup;
}

// The driver's paper profile or, for one that has none, what its host makes in its place.
inline std::optional<PAPERPROFILE> paperProfileOf(const DRIVER& driver, const PAGESETUP& pagesetup)
{
    const unsigned flags = ENTRY(driver, OutputDriverGetInfo)().value().flags;
    if (flags & OUTPUTDRIVER_PAPER_PROFILE) return ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup);
    // Starts from 1 bit and 2 levels for a driver that wants screened data, else from 8 bits and
    // 256 levels.
    int bits = flags & OUTPUTDRIVER_SCREENED ? 1 : 8, levels = 1 << bits;
    if (flags & OUTPUTDRIVER_SCREENED && flags & OUTPUTDRIVER_SCREEN_LEVELS)
        ENTRY(driver, OutputDriverGetScreenLevels)(pagesetup, levels, bits);
    PAPERPROFILE profile;
    profile.colourspace = pagesetup.colourspace;
    for (unsigned i = 0; i < NumberofBandsFromColourSpace(pagesetup.colourspace); ++i) {
        PAPERPROFILEBAND& band = profile.bands.emplace_back();
        band.bits = std::uint16_t(bits);
        band.levels = std::uint16_t(levels);
        band.band_type = bandTypeFromColourspaceAndChannel(pagesetup.colourspace, i);
    }
    return profile;
}

using FILLLINE = std::function<void(std::vector<std::uint8_t>& line, unsigned y)>;

// Makes a driver object as the host does, has `print` use it, and answers the first print file; an empty text when the
// driver refused.
inline std::string printWith(const DRIVER& driver, const PAGESETUP& pagesetup, const KXJOB& job, unsigned width,
                             unsigned height, const std::function<bool(OutputDriverObject&)>& print)
{
    auto profile = paperProfileOf(driver, pagesetup);
    if (!profile) return "";
    const bool wide = pagesetup.options3 & OPTION3_16BIT;
    // Judged by the first band: a profile of less than 8 bits is adapted to 8, and that of a
    // 16-bit page to 16, before the object is made from it.
    if (wide || (!profile->bands.empty() && profile->bands.front().bits < 8))
        UpdatePaperProfileForContoneDevices(*profile, ENTRY(driver, OutputDriverGetInfo)().value(), wide ? 16 : 8);
    auto object =
        CreateOutputDriverObject(*profile, pagesetup, job, width, height, pagesetup.colourspace, pagesetup.x_resolution,
                                 pagesetup.y_resolution, 0, ENTRY(driver, OutputDriverGetImagingModel)(), ".prn");
    if (!object) return "";
    const bool printed_all = print(*object);
    // Runs whether or not printing succeeded, and before the job is asked for its files.
    if (object->private_data) ENTRY(driver, OutputDriverCleanup)(object->private_data);
    KXJOB printed;
    // The files are looked up only when everything was printed. With an empty list, at() throws
    // instead of reading past its end.
    if (!printed_all || OutputDriverUpdateKXJOB(*object, printed) != 0) return "";
    const std::vector<PAGEFILE>& files = printed.output_pages.at(0).files;
    const std::string stream = contentOf(files.at(0).path);
    EXPECT_EQ(stream.size(), files.at(0).size);
    for (const PAGEFILE& file : files) std::filesystem::remove(file.path);
    return stream;
}

inline bool writeLines(const DRIVER& driver, OutputDriverObject& object, const FILLLINE& fill)
{
    // Starts as zeros and isn't cleared between lines, so what `fill` leaves alone is repeated
    // from the line before.
    std::vector<std::uint8_t> line(object.bytes_per_line);
    for (unsigned y = 0; y < object.height; ++y) {
        if (fill) fill(line, y);
        if (ENTRY(driver, OutputDriverWriteScanline)(object, line.data()) != 0) return false;
    }
    return true;
}

// One page, whose lines come from `fill`.
inline std::string printPage(const DRIVER& driver, const PAGESETUP& pagesetup, const KXJOB& job, unsigned width,
                             unsigned height, const FILLLINE& fill = {}, bool inline_label = false)
{
    return printWith(driver, pagesetup, job, width, height, [&](OutputDriverObject& object) {
        object.inline_label = inline_label;
        // The chain stops at the first refusal: Close isn't called after a failed Init or line.
        return ENTRY(driver, OutputDriverInit)(object) == 0 && writeLines(driver, object, fill) &&
               ENTRY(driver, OutputDriverClose)(object) == 0;
    });
}

// Fronts and backs in turn, through the job and page calls.
inline std::string printSides(const DRIVER& driver, const PAGESETUP& pagesetup, const KXJOB& job, unsigned width,
                              unsigned height, unsigned sides, const FILLLINE& fill = {})
{
    return printWith(driver, pagesetup, job, width, height, [&](OutputDriverObject& object) {
        if (ENTRY(driver, OutputDriverBeginJob)(object) != 0) return false;
        for (unsigned side = 0; side < sides; ++side) {
            // Sides 0 and 2 are fronts, 1 and 3 backs. On each side y starts at 0 again, so `fill`
            // can't tell the sides apart by it.
            const auto begin =
                side % 2 ? ENTRY(driver, OutputDriverBeginBackPage) : ENTRY(driver, OutputDriverBeginFrontPage);
            if (begin(object) != 0 || !writeLines(driver, object, fill) ||
                ENTRY(driver, OutputDriverEndPage)(object) != 0)
                return false;
        }
        return ENTRY(driver, OutputDriverEndJob)(object) == 0;
    });
}
