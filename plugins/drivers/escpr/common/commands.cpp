/*
 * Builds a job as byte strings that the caller sends in order: the header, a start and an end
 * around the rows of each side, and the end of the job. Commands made by putCommand belong between
 * entering and leaving remote mode, whereas putRasterCommand writes those with names of four
 * letters outside it. Lengths in raster heads have the low byte first, but numbers of several
 * bytes in raster parameters have the high byte first. The same duplex value has to go to all
 * parts of a job.
 */
#include "plugins/drivers/escpr/common/commands.h"

#include "plugins/drivers/escp2/common/maintenance.h"
#include "plugins/drivers/escp2/common/stream.h"

#include "kxlib/log/log.h"
#include "kxlib/system/text.h"

#include <ctime>
#include <sys/utsname.h>

namespace escpr {

using namespace std::string_view_literals;
using escp2::ENTER_REMOTE_MODE;
using escp2::LEAVE_REMOTE_MODE;
using escp2::putCommand;
using escp2::RESET;

namespace {

// Each value is one byte; a negative one is in two's complement.
std::string bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

void putRasterCommand(std::string& stream, char letter, std::string_view name, std::string_view parameters = {})
{
    putCommandHead(stream, letter, name, parameters.size());
    stream += parameters;
}

int colourMode(bool grey) { return grey ? 2 : 0; }
std::string pagesToFollow(bool duplex) { return bytes({duplex ? 0xFF : 0}); }

int putTime(std::string& stream)
{
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    if (!::localtime_r(&now, &local)) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to retrieve current date");
        return -1;
    }
    // The fields of tm count years from 1900 and months from 0. The year goes out as two bytes,
    // high byte first: 2025 as 0x07 0xE9.
    const int year = local.tm_year + 1900;
    putCommand(
        stream, "TI",
        bytes({0, year >> 8, year & 0xFF, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec}));
    return 0;
}

void putJobNames(std::string& stream, const KXJOB& job)
{
    enum { USER = 1, HOST = 2, JOB = 3 };
    // The length counts the type as well as the text, so the job name "abc" becomes 1, 4, 3 and
    // the three letters. It has one byte, which is why the names are cut before they get here.
    const auto item = [](int type, std::string_view text) {
        return bytes({1, int(text.size()) + 1, type}).append(text);
    };
    // Cleared first, so that the host name is an empty text if uname fails.
    utsname machine{};
    ::uname(&machine);
    putCommand(stream, "JS",
               bytes({0, 0, 2, 1, 0}) + item(USER, "orvane") + item(JOB, cutText(job.name, 64)) +
                   item(HOST, std::string_view(machine.nodename).substr(0, 32)) + bytes({3, 1, 1, 1}));
    std::string number = bytes({0, 1});
    putBigEndian(number, job.id, 4);
    putCommand(stream, "JH", number + cutText(job.name, 32));
}

void putPaperHandling(std::string& stream, const SETTINGS& settings, bool duplex)
{
    // There is a row for each paper source: the feeder and its bin.
    constexpr int paths[][2] = {{1, 1}, {1, 2}, {1, 3}, {1, 4}, {2, 0}, {1, 0xFE}, {1, 0xFF}, {1, 0}};
    // The setting is used as an index without a check, so it must lie between 0 and 7: 0 gives
    // feeder 1 with bin 1, and 4 gives feeder 2 with bin 0.
    const auto [feeder, bin] = paths[settings[PAPER_SOURCE]];
    putCommand(stream, "PP", bytes({0, feeder, bin}));
    putCommand(stream, "DP", bytes({0, duplex ? 2 : 0}));
    putCommand(stream, "SN", bytes({0}));
    putCommand(stream, "US", bytes({0, 0, settings[WIDE_BOTTOM_MARGIN]}));
    putCommand(stream, "US", bytes({0, 1, settings[PLATEN_GAP]}));
    putCommand(stream, "US", bytes({0, 4, 1}));
    putCommand(stream, "US", bytes({0, 5, settings[QUIET]}));
    putCommand(stream, "US", bytes({0, 6, settings[FACE_DOWN]}));
    putCommand(stream, "US", bytes({0, 7, 0}));
    // The drying time has its low byte first, unlike the year and the job number: 300 is sent as
    // 0x2C 0x01.
    putCommand(stream, "DR", bytes({0, 0x42, settings[DRYING_TIME] & 0xFF, settings[DRYING_TIME] >> 8}));
    putCommand(stream, "ST", bytes({0, 0x10}));
}

// Clamped before the cast, as converting a negative or too large double to an unsigned integer is
// undefined. A sheet smaller than its margins thus has a printable side of 0.
std::uint32_t rounded(double pixels) { return std::uint32_t(std::clamp(pixels + 0.5, 0.0, double(UINT32_MAX))); }

int putGeometry(std::string& stream, const SETTINGS& settings, const OutputDriverObject& object)
{
    constexpr double resolutions[] = {360, 720, 300, 600};  // in the order of their codes
    // The place in the list is the code that is sent, so 600 dpi becomes 3, and reordering the
    // list would change the stream. The comparison is exact, and an unlisted resolution fails
    // before anything is appended.
    const auto resolution = std::ranges::find(resolutions, object.x_resolution);
    if (resolution == std::end(resolutions)) {
        KXLOG(LOG_LEVEL_ERROR, "Unknown resolution %f encountered", object.x_resolution);
        return -1;
    }
    const SHEETPIXELS sheet = sheetInPixels(settings, object);
    std::string geometry;
    putBigEndian(geometry, sheet.width, 4);
    putBigEndian(geometry, sheet.height, 4);
    putBigEndian(geometry, rounded(MARGIN * object.y_resolution), 2);
    putBigEndian(geometry, rounded(MARGIN * object.x_resolution), 2);
    putBigEndian(geometry, sheet.printable_width, 4);
    putBigEndian(geometry, sheet.printable_height, 4);
    geometry += bytes({int(resolution - resolutions), settings[UNIDIRECTIONAL]});
    putRasterCommand(stream, 'j', "setj", geometry);
    return 0;
}

}  // namespace

SHEETSIZE chosenSheet(const SETTINGS& settings)
{
    // This is a copy, so the user's sizes don't get into the model's table. Each side is filled in
    // on its own, and stays 0 if the user has given none either.
    SHEETSIZE sheet = model.sheet_sizes[std::size_t(settings[SHEET_SIZE])];
    const auto own = [&](SETTING size) { return escp2::userMillimetres(settings.number(size), settings[UNITS]); };
    if (!(sheet.width > 0)) sheet.width = own(USER_WIDTH);
    if (!(sheet.height > 0)) sheet.height = own(USER_HEIGHT);
    return sheet;
}

double bottomMargin(const SETTINGS& settings)
{
    return settings[WIDE_BOTTOM_MARGIN] ? MillimetresToInches(15) : MARGIN;
}

// At 600 dpi a sheet 210 mm wide has 4961 pixels; the two margins take 141.73, which leaves 4819
// to print on. Without a sheet width the sum goes the other way: a page of 4819 pixels gets a
// sheet of 4961.
SHEETPIXELS sheetInPixels(const SETTINGS& settings, const OutputDriverObject& object)
{
    const auto side = [](double millimetres, double dpi, double otherwise) {
        return rounded(millimetres > 0 ? MillimetresToInches(millimetres) * dpi : otherwise);
    };
    const double x_dpi = object.x_resolution, y_dpi = object.y_resolution;
    const double x_margins = 2 * MARGIN * x_dpi, y_margins = (MARGIN + bottomMargin(settings)) * y_dpi;
    const SHEETSIZE sheet = chosenSheet(settings);
    const std::uint32_t width = side(sheet.width, x_dpi, object.width + x_margins),
                        height = side(sheet.height, y_dpi, object.height + y_margins);
    return {width, height, rounded(width - x_margins), rounded(height - y_margins)};
}

// The length leaves out the name: "endp" with one parameter byte has the length 1, though five
// bytes follow it.
void putCommandHead(std::string& stream, char letter, std::string_view name, std::size_t length)
{
    stream += {'\x1B', letter};
    putLittleEndian(stream, std::uint32_t(length), 4);
    stream += name;
}

void putBigEndian(std::string& stream, std::uint32_t value, unsigned bytes)
{
    // Bits that don't fit are dropped from the top. In two bytes 4961 is 0x13 0x61.
    for (unsigned i = bytes; i-- > 0;) stream.push_back(char(value >> 8 * i & 0xFF));
}

std::optional<std::string> jobHeader(const SETTINGS& settings, const OutputDriverObject& object, bool duplex)
{
    std::string stream(escp2::LEAVE_PACKET_MODE);
    stream.append(RESET).append(RESET).append(ENTER_REMOTE_MODE);
    // A failure here or in the geometry gives up the whole header, so no part of it reaches the
    // caller.
    if (putTime(stream) != 0) return std::nullopt;
    putJobNames(stream, object.job);
    putPaperHandling(stream, settings, duplex);
    stream.append(LEAVE_REMOTE_MODE).append(RESET);
    putCommand(stream, "(A", std::string(9, '\0'));
    // The suffix sv keeps the leading NUL, at which a plain C string would end.
    putCommand(stream, "(R", "\0ESCPR"sv);

    const bool grey = object.colourspace == CS_GREY;
    const SHEETSIZE sheet = chosenSheet(settings);
    putRasterCommand(stream, 'q', "setq",
                     bytes({model.media[std::size_t(settings[MEDIA])].id, settings[QUALITY], grey, settings[BRIGHTNESS],
                            settings[CONTRAST], settings[SATURATION], colourMode(grey), 0, 0}));
    putRasterCommand(
        stream, 'm', "setm",
        bytes({sheet.code, 0, settings[SKIP_BLANK_PAGES], settings[DOCUMENT_TYPE], 0, 0, settings[SHORT_GRAIN]}));
    putRasterCommand(stream, 'u', "chku", bytes({0}));
    if (putGeometry(stream, settings, object) != 0) return std::nullopt;
    return stream;
}

std::string startOfSide(const SETTINGS& settings, bool grey, bool duplex)
{
    std::string quality = bytes({colourMode(grey), colourMode(grey), 0xFF});
    // Sent in hundredths, so a gamma of 1.5 is 150. The amounts after it take one byte each, and
    // -10 becomes 0xF6.
    putBigEndian(quality, std::uint32_t(settings.number(GAMMA) * 100), 2);
    for (const SETTING amount : {DENSITY, BRIGHTNESS, CONTRAST, SATURATION, RED, GREEN, BLUE})
        quality += char(settings[amount]);

    std::string stream;
    putRasterCommand(stream, 'p', "sttp");
    putRasterCommand(stream, 'p', "setq", quality);
    putRasterCommand(stream, 'p', "setn", pagesToFollow(duplex));
    return stream;
}

std::string endOfSide(bool duplex)
{
    std::string stream;
    putRasterCommand(stream, 'p', "endp", pagesToFollow(duplex));
    return stream;
}

std::string endOfJob()
{
    std::string stream;
    putRasterCommand(stream, 'j', "endj");
    stream.append(RESET).append(ENTER_REMOTE_MODE);
    putCommand(stream, "LD", "");
    putCommand(stream, "JE", bytes({0}));
    return stream += LEAVE_REMOTE_MODE;
}

std::optional<std::string> nozzleCheckPattern()
{
    // The header must leave the stream in remote mode, since remote commands follow at once. That
    // mode is left for the line feeds and entered again afterwards. The pattern also ends its own
    // job, so it needs neither jobHeader nor endOfJob.
    std::string stream = escp2::maintenanceHeader(escp2::WAKEUP::FIRST);
    if (putTime(stream) != 0) return std::nullopt;
    putCommand(stream, "JS", bytes({0, 0, 0, 0}));
    putCommand(stream, "PP", bytes({0, 1, 0xFE}));
    putCommand(stream, "NC", bytes({0, 0}));
    stream.append(LEAVE_REMOTE_MODE).append("\r\n\r\n").append(ENTER_REMOTE_MODE);
    putCommand(stream, "VI", bytes({0, 0}));
    putCommand(stream, "LD", "");
    stream.append(LEAVE_REMOTE_MODE).append(escp2::FORM_FEED).append(RESET).append(RESET).append(ENTER_REMOTE_MODE);
    putCommand(stream, "JE", bytes({0}));
    return stream += LEAVE_REMOTE_MODE;
}

}  // namespace escpr
