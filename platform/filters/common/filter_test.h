/*
 * Tests derive from a fixture that loads one filter module and gives them a job, a page setup and
 * an abort flag to change before they draw. Drawing writes the test's content to a file, hands it
 * to the job and calls the module's functions in turn: detection, opening, then page info and
 * scanlines for each page, and closing. Finished pages keep their lines, from which single pixels
 * can be read and compared.
 */
#pragma once
// Opens a filter as the host does and keeps the pages that it gives.

#include "kxlib/log/log.h"
#include "kxlib/plugins/input_filter.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <unistd.h>

namespace fs = std::filesystem;

struct PIXEL {
    std::vector<unsigned> values;
    bool operator==(const PIXEL&) const = default;
};
inline std::ostream& operator<<(std::ostream& out, const PIXEL& pixel)
{
    for (const unsigned value : pixel.values) out << value << ' ';
    return out;
}

struct DRAWN {
    RIPJOBPAGE page;
    std::vector<std::unique_ptr<SCANLINEBUF>> lines;
    unsigned copies = 1;
    // Planes of 16 bits are read as whole samples, so x = 3 takes bytes 6 and 7. A row that wasn't
    // drawn throws, but x isn't checked and must be below the page's width.
    PIXEL at(unsigned x, unsigned y) const
    {
        PIXEL pixel;
        for (unsigned p = 0; p < lines.at(y)->channels; ++p)
            pixel.values.push_back(lines[y]->bits == 16 ? reinterpret_cast<std::uint16_t*>(lines[y]->plane(p))[x]
                                                        : lines[y]->plane(p)[x]);
        return pixel;
    }
};

inline std::string errorsOfJob(unsigned id)
{
    std::string messages;
    for (const LOGMESSAGE& message : GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 600, id))
        messages += message.text + '\n';
    return messages;
}

struct FILTER {
    void* module;
    explicit FILTER(const std::string& name) : module(KXDllOpenFile(KX_TREE "/lib/inputfilters/" + name)) {}
    ~FILTER() { KXDllClose(module); }
    // F is a function type, taken with decltype from the plugin header, so a call through the
    // pointer is checked against that declaration.
    template <class F> F* bind(const char* name) const { return KXDllSymbol<F>(module, name); }
};

class FILTERTEST : public testing::Test {
protected:
    explicit FILTERTEST(const std::string& name) : filter(name) {}
    void SetUp() override
    {
        fs::create_directories("tmp");
        // The constructor can't end a test, so a module that didn't load is noticed here, and the
        // test's body doesn't run.
        ASSERT_TRUE(filter.module);
    }
    void TearDown() override { fs::remove(file); }

    // The result of the last call for a page: 1 when all pages came.
    int draw(std::string_view content, std::vector<DRAWN>& pages, double x_resolution = 72, double y_resolution = 72)
    {
        std::ofstream(file, std::ios::binary) << content;
        job.name = "test";
        // A page that the test has prepared stays, with its page number; only its files are
        // replaced.
        if (job.input_pages.empty()) job.input_pages.emplace_back();
        job.input_pages[0].received_files = {PAGEFILE{.path = file}};
        if (!filter.bind<decltype(InputFilterAutodetectJobtype)>("InputFilterAutodetectJobtype")(job)) return -2;
        InputFilterObject object;
        object.abort = &abort;
        void* const handle = filter.bind<decltype(InputFilterOpen)>("InputFilterOpen")(job, pagesetup, nullptr, object,
                                                                                       x_resolution, y_resolution);
        if (!handle) return -3;
        if (when_open) when_open();
        int result = 0;
        for (;;) {
            DRAWN drawn;
            result = filter.bind<decltype(InputFilterGetNextPageInfo)>("InputFilterGetNextPageInfo")(
                handle, job, pagesetup, object, drawn.page);
            if (result != 0) break;
            drawn.copies = object.copies;
            const bool alpha = drawn.page.files.at(0).flags & PAGEFILE_ALPHA;
            // The alpha channel has no entry in the page's bits and is added: four inks with alpha
            // make 5 channels.
            const SCANLINEBUF format{.width = drawn.page.width,
                                     .bits = drawn.page.bits.at(0),
                                     .channels = unsigned(drawn.page.bits.size()) + alpha,
                                     .flags = alpha ? 0x80u : 0};
            for (unsigned y = 0; y < drawn.page.height && result == 0; ++y) {
                drawn.lines.push_back(scanlinebufAlloc(format));
                result = filter.bind<decltype(InputFilterReadScanline)>("InputFilterReadScanline")(
                    handle, *drawn.lines.back(), y);
            }
            // A page whose lines broke off is dropped, so the caller gets whole pages only.
            if (result != 0) break;
            pages.push_back(std::move(drawn));
        }
        filter.bind<decltype(InputFilterClose)>("InputFilterClose")(handle);
        return result;
    }

    FILTER filter;
    KXJOB job;
    PAGESETUP pagesetup;
    ABORTFLAG abort{0};
    std::function<void()> when_open;  // runs before the first page is asked for
    // The process number keeps tests that run side by side in one directory from overwriting each
    // other's file.
    const std::string file = "filter." + std::to_string(getpid());
};
