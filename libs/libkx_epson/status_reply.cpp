// Decodes a status reply into the reader's status. read() finds the marker and the length, walk()
// steps through the records, and readRecord() picks the reader for a type from a table that also
// holds the data lengths the reader may rely on. The readers fill in the status and answer whether
// that was news. Inks and tanks stay in their lists between replies and warnings are matched
// against them, which is why a reply that fills an empty list is walked twice.
#define KX_LOG_SOURCE "status"
#include "libs/libkx_epson/status_reply.h"

#include "kxlib/log/log.h"
#include "kxlib/output/printerstatus.h"
#include "kxlib/system/units.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <optional>

namespace epson {
namespace {

constexpr std::string_view MARKER = "@BDC ST2\r\n";
constexpr std::uint8_t MEDIA_DATA_RECORD = 32;

// Starts at the highest byte and works down, so the bytes e2 04 give 0x04e2, or 1250. It checks no
// bounds: the data must reach at least to `at + bytes`.
std::uint32_t littleEndian(std::span<const std::uint8_t> data, std::size_t at, std::size_t bytes = 2)
{
    std::uint32_t value = 0;
    while (bytes-- > 0) value = value << 8 | data[at + bytes];
    return value;
}

// The text ends at the first zero byte, or takes all the data when there is none, as with a serial
// number that fills its ten bytes.
std::string textOf(std::span<const std::uint8_t> data) { return {data.begin(), std::ranges::find(data, 0)}; }

template <class Row> const Row* rowWithCode(std::span<const Row> table, unsigned code)
{
    const auto row = std::ranges::find(table, code, &Row::code);
    return row == table.end() ? nullptr : &*row;
}

// A level above 100 percent says that the printer doesn't know it.
void setLevel(PRINTERINKINFO& entry, unsigned level, double capacity)
{
    // A known level leaves the state alone, so that the mark set by a warning earlier in the reply
    // survives.
    const bool known = level <= 100;
    entry.level = known ? level : 0;
    entry.capacity = known ? capacity : 0;
    if (!known) entry.state = INK_UNKNOWN;
}

// The answer depends on how many tanks there are: FIRST_OF_TWO gives nothing for three tanks,
// while LAST is index 0 of one tank and index 2 of three. Without an index no tank is marked.
std::optional<unsigned> indexOf(TANK tank, std::size_t tanks)
{
    if (tank == TANK::FIRST || (tank == TANK::FIRST_OF_TWO && tanks == 2)) return 0;
    if (tank == TANK::SECOND || (tank == TANK::SECOND_OF_THREE && tanks == 3)) return 1;
    if (tank == TANK::LAST && tanks > 0) return tanks - 1;
    return std::nullopt;
}

std::span<const WARNING> warningsOf(const STATUSMODEL& model, const std::string& model_text)
{
    // The text may stand anywhere in the model's, and the first row that fits wins, so a text that
    // is part of another has to come after the longer one.
    for (const WARNINGSOFMODEL& variant : model.warnings_by_model)
        if (model_text.find(variant.model_text) != model_text.npos) return variant.warnings;
    return model.warnings;
}

}  // namespace

REPLY STATUSREADER::read(std::string_view reply)
{
    const std::size_t marker = reply.find(MARKER);
    // The two bytes after the marker are the length. They must be there, or the subtraction of 2
    // below would wrap around.
    if (marker == reply.npos || reply.size() - marker < MARKER.size() + 2) return REPLY::BROKEN;
    const DATA rest =
        DATA(reinterpret_cast<const std::uint8_t*>(reply.data()), reply.size()).subspan(marker + MARKER.size());
    // The length is cut to what has arrived: ff ff in front of three bytes of records gives a body
    // of three.
    const DATA body = rest.subspan(2, std::min<std::size_t>(littleEndian(rest, 0), rest.size() - 2));

    // Warnings stand before the inks and tanks that they concern, so a first walk has to make those lists.
    const std::size_t known = status.inks.size() + status.tanks.size();
    const REPLY result = walk(body);
    // The lists are filled only while they are empty, so once both exist a single walk is enough.
    return status.inks.size() + status.tanks.size() == known ? result : walk(body);
}

REPLY STATUSREADER::walk(DATA body)
{
    resetPrinterstatus(status);
    media_data.clear();
    bool news = false;
    // These lines count as news too, so a reply without a usable record can still be NEWS when the
    // model is known.
    if (model_.tells_model && !model_text.empty()) news = inform("Model : %s", model_text.c_str());
    if (model_.tells_model && !firmware.empty()) news = inform("Firmware version : %s", firmware.c_str());
    // One or two bytes at the end can't hold a record with data, and are passed over.
    while (body.size() > 2) {
        const std::size_t length = body[1];
        // Earlier records may have changed the status by now, so the caller has to drop it.
        if (length == 0 || length + 2 > body.size()) return REPLY::BROKEN;
        if (body[0] == MEDIA_DATA_RECORD) media_data.assign(body.begin(), body.begin() + 2 + length);
        if (readRecord(body[0], body.subspan(2, length))) news = true;
        body = body.subspan(2 + length);
    }
    // This follows the loop so that it wins over a state record wherever that stands. Only a job
    // name record changes has_job_, so a reply without one keeps the former answer.
    if (has_job_) status.state = PRINTERSTATE_PRINTING;
    return news ? REPLY::NEWS : REPLY::NO_NEWS;
}

// The first row whose type and form fit the model decides alone; a length outside its limits gives
// false, and no later row is tried. The readers index their data on the strength of these limits,
// so a row's shortest length must cover the bytes that its reader touches unasked.
bool STATUSREADER::readRecord(std::uint8_t type, DATA data)
{
    // ALWAYS has no bit that a mask could match, hence its own test below. ANY is the most that a
    // length byte can say.
    constexpr unsigned ALWAYS = 0, ANY = 255;
    static constexpr struct {
        std::uint8_t type;
        unsigned form;
        std::size_t shortest, longest;
        bool (STATUSREADER::*read)(DATA);
    } readers[] = {
        // clang-format off
        // type, the models' form, the lengths of the data that are taken, reader
        { 1, ALWAYS,                 1, ANY, &STATUSREADER::readState},
        { 2, ALWAYS,                 1, ANY, &STATUSREADER::readError},
        { 4, ALWAYS,                 1, ANY, &STATUSREADER::readWarnings},
        {12, CLEANING_TIME,          1, ANY, &STATUSREADER::readCleaningTime},
        {13, ALWAYS,                 1,   3, &STATUSREADER::readTanks},
        {15, ALWAYS,                 4, ANY, &STATUSREADER::readCartridges},
        {25, ALWAYS,                 5, ANY, &STATUSREADER::readJobName},
        {31, SERIAL_NUMBER,         10,  10, &STATUSREADER::readSerialNumber},
        {33, PAPER_LEFT,             3, ANY, &STATUSREADER::readPaperLeft},
        {33, PAPER_LEFT_PADDED,      5, ANY, &STATUSREADER::readPaperLeft},
        {33, PAPER_LEFT_32_BITS,     5, ANY, &STATUSREADER::readPaperLeft},
        {39, BLACK_INK_IN_USE,       1, ANY, &STATUSREADER::readBlackInk},
        {40, ALWAYS,                 4, ANY, &STATUSREADER::readEquipment},
        {44, MEDIA_WIDTH,            2, ANY, &STATUSREADER::readMediaWidth},
        {45, MEDIA_LOADED,           2, ANY, &STATUSREADER::readMediaLoaded},
        {45, PLAIN_PAPER_LOADED,     2, ANY, &STATUSREADER::readMediaLoaded},
        {46, THREE_HEATERS,         10, ANY, &STATUSREADER::readThreeHeaters},
        {46, ONE_HEATER,            10, ANY, &STATUSREADER::readOneHeater},
        {63, MEDIA_INFO,            16,  16, &STATUSREADER::readMediaInfo},
        {63, MEDIA_INFO_WIDTH_ONLY, 12,  12, &STATUSREADER::readMediaInfo},
        {64, NEW_SERIAL_NUMBER,     10,  10, &STATUSREADER::readSerialNumber},
        {87, MARGINS,                4, ANY, &STATUSREADER::readMargins},
        // clang-format on
    };
    for (const auto& reader : readers)
        if (reader.type == type && (reader.form == ALWAYS || model_.records & reader.form))
            return data.size() >= reader.shortest && data.size() <= reader.longest && (this->*reader.read)(data);
    return false;
}

bool STATUSREADER::inform(const char* format, ...)
{
    // A longer line is cut to 126 characters and a closing zero.
    char line[127];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    return appendInfoPrinterstatus(status, 0, LINE_GENERAL, line) == 0;
}

bool STATUSREADER::readState(DATA data)
{
    status.state = data[0] < model_.states.size() ? PRINTERSTATE(model_.states[data[0]]) : PRINTERSTATE_UNKNOWN;
    return true;
}

bool STATUSREADER::readError(DATA data)
{
    constexpr unsigned WAIT = 7;  // is no error
    // Both functions get the model's error table, so code 7 finds its text there but lands among
    // the warnings.
    const auto append = data[0] == WAIT ? processWarningcodePrinterstatus : processErrorcodePrinterstatus;
    append(status, data[0], model_.errors, 0);
    return true;
}

bool STATUSREADER::readWarnings(DATA data)
{
    const std::span<const WARNING> warnings = warningsOf(model_, model_text);
    for (const unsigned code : data) {
        // Rows may share a code: on the SC-P9000 code 25 concerns violet or light light black,
        // whichever ink the list holds. In a first reply that is known only on the second walk,
        // when the inks have been read.
        const auto warning = std::ranges::find_if(warnings, [&](const WARNING& row) {
            return row.code == code && (!row.only_with_ink || hasInkPrinterstatus(status, "", row.ink));
        });
        if (warning == warnings.end()) {
            // Code 0 adds nothing, while another code without a row is still reported, by its
            // number.
            if (code != 0) processWarningcodePrinterstatus(status, code, {});
            continue;
        }
        appendWarningPrinterstatus(status, code, LINE_GENERAL, warning->text);
        // The name matters where two inks share a colour, as Photo Black and Matte Black do.
        if (warning->ink != BAND_UNKNOWN) updateInkStatePrinterstatus(status, warning->ink_name, warning->ink, INK_LOW);
        if (const auto tank = indexOf(warning->tank, status.tanks.size()))
            updateTankStatePrinterstatus(status, *tank, INK_LOW);
    }
    return true;
}

bool STATUSREADER::readCleaningTime(DATA data) { return data[0] == 0 || inform("Cleaning : %d seconds left", data[0]); }

bool STATUSREADER::readTanks(DATA data)
{
    // A row fits by the number of its names that aren't null, and these have to come first: two
    // names and then a null fit a record of two bytes.
    const auto names = std::ranges::find(
        model_.tanks, data.size(), [](const TANKNAMES& row) { return row.size() - std::ranges::count(row, nullptr); });
    if (names == model_.tanks.end()) return false;
    // The first record that fits makes the list and its names. Later ones only change levels; a
    // shorter one leaves the last tanks as they were, and a longer one is refused.
    if (status.tanks.empty())
        for (std::size_t i = 0; i < data.size(); ++i) status.tanks.push_back({.name = (*names)[i]});
    if (data.size() > status.tanks.size()) {
        KXLOG(LOG_LEVEL_ERROR, "Expected a tank count of at most %d, got %d instead", int(status.tanks.size()),
              int(data.size()));
        return false;
    }
    for (std::size_t i = 0; i < data.size(); ++i) setLevel(status.tanks[i], data[i], 0);
    return true;
}

bool STATUSREADER::readCartridges(DATA data)
{
    // The first byte repeats the size of an entry, so two cartridges of four bytes make 1 + 2 * 4
    // = 9 bytes, and a remainder is refused. A model needs at least 3 bytes, as entry[2] is read
    // below.
    const std::size_t bytes = model_.cartridge_bytes, count = (data.size() - 1) / bytes;
    if (data[0] != bytes || data.size() != 1 + count * bytes) return false;
    if (status.inks.empty()) status.inks.resize(count);
    if (count > status.inks.size()) {
        KXLOG(LOG_LEVEL_ERROR, "Expected a cartridge count of at most %d, got %d instead", int(status.inks.size()),
              int(count));
        return false;
    }
    const bool bulk = model_.bulk_capacity > 0 && model_text.find("0L") != model_text.npos;
    const double capacity = bulk ? model_.bulk_capacity : model_.capacity;
    for (std::size_t i = 0; i < count; ++i) {
        const DATA entry = data.subspan(1 + i * bytes, bytes);
        const CARTRIDGENAME* const name = rowWithCode(model_.cartridge_names, entry[0]);
        const CARTRIDGECOLOUR* const colour = rowWithCode(model_.cartridge_colours, entry[1]);
        status.inks[i].name = name ? name->name : "Unknown";
        status.inks[i].colour = colour ? colour->colour : BAND_UNKNOWN;
        // A size byte of 50 with a capacity of 700 gives 350; entries of three bytes get the full
        // capacity.
        setLevel(status.inks[i], entry[2], bytes > 3 ? entry[3] * capacity / 100 : capacity);
    }
    return true;
}

bool STATUSREADER::readJobName(DATA data)
{
    // The five bytes before the name aren't used. An empty name still counts as a job; only
    // "unknown" means that there is none.
    status.jobname = textOf(data.subspan(5));
    has_job_ = status.jobname != "unknown";
    if (!has_job_) status.jobname.clear();
    return has_job_;
}

bool STATUSREADER::readSerialNumber(DATA data)
{
    serial_number = textOf(data);
    return inform("Serial Number : %s", serial_number.c_str());
}

bool STATUSREADER::readPaperLeft(DATA data)
{
    enum : std::uint8_t { CENTIMETRES, FEET, SHEETS };
    const bool wide = model_.records & PAPER_LEFT_32_BITS;
    const double amount = littleEndian(data, 1, wide ? 4 : 2);
    // Wide records have no sheets, so their code 2 is refused by the next test.
    if (data[0] == SHEETS && !wide) return inform("Sheets left %d", int(amount));
    if (data[0] != CENTIMETRES && data[0] != FEET) return false;
    // 1250 centimetres are 12.50 metres; 10 feet are 120 inches or 304.8 centimetres, shown as
    // 3.05 metres.
    return inform("Remaing paper : %.2f metres", (data[0] == FEET ? InchesToCentimetres(amount * 12) : amount) / 100);
}

bool STATUSREADER::readBlackInk(DATA data)
{
    if (data[0] == '1') return inform("Using Photo Black Ink");
    return data[0] == 'Q' && inform("Using Matte Black Ink");
}

bool STATUSREADER::readEquipment(DATA data)
{
    bool told = false;
    for (const EQUIPMENT& equipment : model_.equipment)
        if (data[0] & equipment.bit) told = inform("%s", equipment.text);
    return told;
}

bool STATUSREADER::readMediaWidth(DATA data)
{
    const double width = littleEndian(data, 0);  // 1/360 inch
    // The bytes e8 17 are 6120, which makes 17 inches or 431.80 mm. A width of 0 tells nothing.
    return width > 0 && inform("Media Width Loaded : %.2f mm", InchesToMillimetres(width / 360));
}

bool STATUSREADER::readMediaLoaded(DATA data)
{
    constexpr unsigned HAS_ID = 1, PLAIN_PAPER = 1;
    const char* name = nullptr;
    // With PLAIN_PAPER_LOADED the driver isn't asked, and an id other than 1 gives no line.
    if (model_.records & PLAIN_PAPER_LOADED) name = data[1] == PLAIN_PAPER ? "Plain Paper" : nullptr;
    else if (media_name_) name = media_name_(data[1]);
    return data[0] == HAS_ID && name && inform("Media Loaded : %s", name);
}

bool STATUSREADER::readThreeHeaters(DATA data)
{
    status.heaters = {{"Pre Heater", "PRH"}, {"Platen Heater", "PLH"}, {"Post Heater", "POH"}};
    for (std::size_t i = 0; i < status.heaters.size(); ++i) {
        PRINTERHEATERINFO& heater = status.heaters[i];
        // One byte for all heaters comes first, then target, temperature and a flag for each,
        // which makes 1 + 3 * 3 = 10 bytes.
        const DATA entry = data.subspan(1 + 3 * i, 3);
        heater.on = data[0] != 0;
        heater.target = entry[0];
        heater.temperature = entry[1];
        // A target below 2 or a temperature of 0 gives state 0. Otherwise the lowest bit of the
        // flag chooses between 1 and 2, so 40, 38, 1 gives 2.
        heater.state = entry[0] < 2 || entry[1] == 0 ? 0 : 1 + (entry[2] & 1);
    }
    return true;
}

bool STATUSREADER::readOneHeater(DATA data)
{
    // Bytes 7 to 9 are the place of the third heater in the record above. Here only a 1 in byte 7
    // gives state 0, and no target is set.
    const unsigned state = data[7] == 1 ? 0 : 1 + (data[9] & 1);
    status.heaters = {
        {.name = "Heater", .short_name = "H", .state = state, .temperature = double(data[8]), .on = data[0] != 0}};
    return true;
}

bool STATUSREADER::readMediaInfo(DATA data)
{
    constexpr unsigned HAS_WIDTH = 99;
    if (data[10] != 0) return false;
    const char* const name = model_.records & MEDIA_INFO ? epsonMedianameFromMediaid(data[3]) : nullptr;
    const bool named = name && inform("Media Loaded : %s", name);
    // Without a width the answer rests on whether a name was told.
    if (data[4] != HAS_WIDTH) return named;
    const double width = littleEndian(data, 6);
    const bool in_inches = data[5] != 0;
    // Inches come in hundredths and millimetres in tenths: 2400 is 24 inches or 609.60 mm, and
    // 10000 is 1000.00 mm.
    return inform("Media Width Loaded : %.2f mm", in_inches ? InchesToMillimetres(width * 0.01) : width * 0.1);
}

bool STATUSREADER::readMargins(DATA data)
{
    return inform("Margins : Left %.2f mm, Right %.2f mm", littleEndian(data, 0) * 0.1, littleEndian(data, 2) * 0.1);
}

}  // namespace epson
