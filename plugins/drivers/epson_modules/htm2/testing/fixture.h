#pragma once
// The HTM2 drivers over their stand-in, with a copy of the modules' folder that tests may damage.

#include "plugins/drivers/common/testing/driver_fixture.h"
#include "tests/support/standins.h"

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"

#include <gmock/gmock.h>
#include <map>

inline constexpr char r5000[] = "drv-epson-sc-r5000-htm.so", f10000[] = "zer-uvoza-vi-v10000-uro.so",
                      f6300[] = "red-avozu-da-d6300-iri.so", f6400[] = "zud-ovoze-da-d6400-iza.so",
                      f6400h[] = "drv-epson-sc-f6400h-htm.so", f9300[] = "diz-iruvo-ze-d9300-uvi.so",
                      f9400[] = "drv-epson-sc-f9400-htm.so", s40600[] = "drv-epson-sc-s40600-htm.so",
                      s60600[] = "drv-epson-sc-s60600-htm.so", s80600[] = "drv-epson-sc-s80600-htm.so";

using VALUES = std::map<unsigned, double>;  // of gadgets, by their ids

inline void enter(const VALUES& values, USERGUI& options)
{
    for (const auto& [id, value] : values) {
        USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, &options);
        ASSERT_TRUE(gadget) << id;
        if (gadget->kind == UG_FLOAT) gadget->float_value = value;
        else gadget->value = int(value);
    }
}

inline PAGESETUP pagesetupOf(const DRIVER& driver, const VALUES& values, SERVER_COLOURSPACE colourspace = CS_CMYK)
{
    return pagesetupWith(
        driver, [&](USERGUI& options) { enter(values, options); }, colourspace);
}

class Htm2 : public DriverTest {
protected:
    void SetUp() override { restoreModules(); }
    void TearDown() override { LogErrorRemoveClient(listener_); }

    // The drivers take the fresh copies for changed modules, and ask them for their print modes again.
    static void restoreModules()
    {
        namespace fs = std::filesystem;
        fs::remove_all("lib/epson");
        fs::copy(KX_TREE "/lib/epson", "lib/epson", fs::copy_options::recursive | fs::copy_options::copy_symlinks);
    }

    // What was logged since the last call.
    std::string takeLog()
    {
        const std::lock_guard lock(mutex_);
        return std::exchange(log_, {});
    }

    KITDATA kit;

private:
    std::mutex mutex_;
    std::string log_;
    const int listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) {
        const std::lock_guard lock(mutex_);
        log_ += message.text + '\n';
    });
};
