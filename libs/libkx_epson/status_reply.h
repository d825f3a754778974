#pragma once
// Turns the status replies of one printer into its status record. A reply is a marker, a length, and records of a type
// byte, a length byte and data.

#include "libs/libkx_epson/status_model.h"

#include <functional>
#include <string>
#include <string_view>

namespace epson {

enum class REPLY {
    BROKEN,   // the status may be half written, and is not to be passed on
    NO_NEWS,  // it held nothing that the model reads
    NEWS
};

class STATUSREADER {
public:
    explicit STATUSREADER(const STATUSMODEL& model, std::function<const char*(unsigned id)> media_name = {})
        : model_(model), media_name_(std::move(media_name))
    {
    }

    // The bytes may be anything; what stands before the marker is passed over.
    REPLY read(std::string_view reply);

    std::string model_text, firmware;  // the caller's; empty until known
    std::string serial_number;         // empty until the printer has told it
    PRINTERSTATUS status;              // keeps its lists of inks, tanks and heaters from reply to reply
    std::string media_data;            // the whole record, if the last reply held one

private:
    using DATA = std::span<const std::uint8_t>;
    REPLY walk(DATA body);
    bool readRecord(std::uint8_t type, DATA data);
    [[gnu::format(printf, 2, 3)]] bool inform(const char* format, ...);

    // Each of these answers whether the record has told something.
    bool readState(DATA data);
    bool readError(DATA data);
    bool readWarnings(DATA data);
    bool readCleaningTime(DATA data);
    bool readTanks(DATA data);
    bool readCartridges(DATA data);
    bool readJobName(DATA data);
    bool readSerialNumber(DATA data);
    bool readPaperLeft(DATA data);
    bool readBlackInk(DATA data);
    bool readEquipment(DATA data);
    bool readMediaWidth(DATA data);
    bool readMediaLoaded(DATA data);
    bool readThreeHeaters(DATA data);
    bool readOneHeater(DATA data);
    bool readMediaInfo(DATA data);
    bool readMargins(DATA data);

    const STATUSMODEL& model_;
    const std::function<const char*(unsigned id)> media_name_;
    bool has_job_ = false;  // its name may be empty
};

// The name of one of the maker's own media, or null.
const char* epsonMedianameFromMediaid(unsigned id);

}  // namespace epson
