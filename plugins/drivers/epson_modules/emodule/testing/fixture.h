#pragma once
// What the tests of the E-module drivers share.

#include "plugins/drivers/common/testing/driver_fixture.h"

#include "kxlib/log/log.h"

#include <gmock/gmock.h>

constexpr const char *P9500 = "drv-epson-sc-p9500-htm.so", *P5000 = "var-orada-da-v5000-eva.so",
                     *P5300 = "vav-idezi-ro-d5300-izu.so", *P9000 = "zaz-uruvo-vu-d9000-eva.so",
                     *ZORBLX = "drv-zorblx-42-htm.so", *P20000 = "zer-erido-zo-z20000-avo.so",
                     *P20500 = "rov-izozi-ri-v20500-eri.so", *T5100 = "drv-epson-sc-t5100-htm.so",
                     *T5400 = "drv-epson-sc-t5400-htm.so", *P8500 = "vav-ivozi-ro-r8500u-ded.so",
                     *T7700 = "drv-epson-sc-t7700d-htm.so", *P700 = "viv-erudo-ri-z700-adu.so",
                     *P600 = "dov-orova-vi-d600-ave.so", *P800 = "ziz-avive-di-z800-oro.so";

// Values by gadget id.
using CHANGES = std::vector<std::pair<unsigned, double>>;

// Changes the options one by one as a client does, which has the driver update them after each.
inline void change(const DRIVER& driver, USERGUI& options, const CHANGES& changes)
{
    for (const auto& [id, value] : changes) {
        USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, &options);
        ASSERT_TRUE(gadget) << "no gadget " << id;
        if (gadget->kind == UG_FLOAT) gadget->float_value = value;
        else gadget->value = int(value);
        if (const auto update = ENTRY(driver, OutputDriverUpdateCustomData)) {
            ASSERT_EQ(update(0, options, CS_RGB), 0);
        }
    }
}

inline PAGESETUP changedPagesetup(const DRIVER& driver, const CHANGES& changes, SERVER_COLOURSPACE colourspace = CS_RGB)
{
    return pagesetupWith(
        driver, [&](USERGUI& options) { change(driver, options, changes); }, colourspace);
}

// Collects what is logged while it exists.
class LOGGED {
public:
    ~LOGGED() { LogErrorRemoveClient(id_); }
    std::string text;

private:
    const int id_ = LogErrorAddClient([this](const LOGMESSAGE& message) { text += message.text + '\n'; });
};
