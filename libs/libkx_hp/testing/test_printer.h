#pragma once
// A printer model of a test's own making, in the stand-in of the raster library.

#include "kxlib/log/log.h"
#include "kxlib/items/job.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_hp/options.h"
#include "tests/support/standins.h"

#include <fstream>
#include <gmock/gmock.h>

class HpRasterTest : public testing::Test {
protected:
    static constexpr const char* all_features = "0x7FFFFFF3";

    ~HpRasterTest() override { LogErrorRemoveClient(listener_); }

    // `more` are further members of the kit's data, each with a comma behind it.
    std::optional<hpraster::HPRasterlib> open(const std::string& modes, const std::string& formats,
                                              hpraster::MODEUSE use = {}, const std::string& features = all_features,
                                              const std::string& more = {})
    {
        // The unnamed stream closes at the end of this statement, so the file is complete before
        // the library reads it.
        std::ofstream(kit.directory / "heron.xml")
            << "<PrinterInfo><PrintModes>" << modes << "</PrintModes><RasterFormats>" << formats
            << "</RasterFormats></PrinterInfo>";
        kit.set("hpldrlgl", '{' + more + R"("models": {"Heron": {"info": "heron.xml", "overspray": [300, 200, 100, 50],
            "capabilities1": ")" +
                                features + R"(", "capabilities2": ")" + features + R"(", "continuousPrinting": 1,
            "paperSources": [{"name": "Roll", "margins": [[1, 2, 3, 4], [10, 20, 30, 40], [100, 200, 300, 400]]},
                             {"name": "Sheet", "margins": [[5, 6, 7, 8], [0, 4800, 0, 9600], [500, 600, 700, 800]]}]}}})");
        // Both are reset before opening: the log then holds only messages from this opening on,
        // and no description from an earlier open() is reused.
        logged.clear();
        hpraster::HPRasterlib::forgetDescriptions();
        return hpraster::HPRasterlib::open("Heron", use, "");
    }

    // The printer's options after these values were set, one after the other.
    static USERGUI optionsOf(const hpraster::HPRasterlib& printer,
                             const std::vector<std::pair<unsigned, int>>& values = {}, USERGUI options = {})
    {
        // Each value is set in the options that the previous update left, so its gadget must exist
        // by then. The position starts from 0 for each update.
        int position = 0;
        updateUSERGUI(printer, options, position);
        for (const auto& [id, value] : values) {
            KXUserGuiFindGadget(id, &options)->value = value;
            position = 0;
            updateUSERGUI(printer, options, position);
        }
        return options;
    }

    KITDATA kit;
    std::string logged;

private:
    // Declared after `logged`, so the string exists before a message can arrive; the destructor
    // removes the listener before the string goes.
    const int listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) { logged += message.text + '\n'; });
};
