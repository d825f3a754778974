/*
 * Turns a page into a stream of commands and packed rows. beginPage() refuses what can't be
 * printed, finds the plane of each ink and hands them to a PageWriter, whose constructor writes
 * the job start. writeLine() then gathers lines into a band; when the band is complete, each of
 * its rows goes out plane after plane. close() adds the end command and finishes the file. The
 * bytes wait in one write-behind buffer, so the order of the calls is the order of the stream.
 */
#include "plugins/drivers/other/mimaki/stream.h"

#include "plugins/drivers/common/bands.h"
#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/other/mimaki/options.h"

#include "kxlib/output/driverobject.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/raster/kernels.h"

namespace mimaki {
namespace {

constexpr int AS_PRINTER = 0xFF;  // in most fields: the printer's own setting holds
constexpr unsigned LONGEST_ROW = 0xFFFF, BAND_ROWS = 32;

// Split a number into two bytes, the low one sent first: 1200 is 0x04B0 and gives 0xB0, then 0x04.
// Bits above the sixteenth are lost, so callers must keep values within 0xFFFF.
constexpr int low(unsigned value) { return value & 0xFF; }
constexpr int high(unsigned value) { return value >> 8 & 0xFF; }

std::string command(const char* letters, std::initializer_list<int> payload)
{
    // The length byte is added as a counted string, so that the zero of an empty payload is kept
    // too.
    std::string bytes = letters + std::string(1, char(payload.size()));
    for (const int byte : payload) bytes.push_back(char(byte));
    return bytes;
}

int heaterCode(int choice)
{
    if (choice == HEATER_DEFAULT) return AS_PRINTER;
    // From HEATER_AT_20_DEGREES on, choices are one degree apart: choice 2 gives 20 and choice 12
    // gives 30.
    return choice == HEATER_OFF ? 0 : choice - HEATER_AT_20_DEGREES + 20;
}

// The passes double with each step of quality, and with more than four inks.
int bandDivision(const SETTINGS& settings, unsigned x_dpi)
{
    // Leaving here for quality 0 also keeps the shift below from being negative.
    if (settings[PRINT_QUALITY] == 0) return AS_PRINTER;
    // At 600 dpi with six colours this is 6 * 2 = 12; quality 1 keeps 12, quality 2 makes it 24.
    const int production = (x_dpi <= 900 ? 6 : 8) * (settings[INK_CONFIGURATION] == FOUR_COLOURS ? 1 : 2);
    return production << (settings[PRINT_QUALITY] - 1);
}

std::string jobStart(const OutputDriverObject& object, const SETTINGS& settings)
{
    // Indexed by DROP_TYPE, so the order must follow its choices; VARIABLE_DOT, 4, picks the last.
    constexpr int drop_codes[] = {0x00, 0x12, 0x11, 0x10, 0x01};
    const auto x_dpi = unsigned(object.x_resolution), y_dpi = unsigned(object.y_resolution);
    const auto drying = unsigned(std::clamp(settings[DRYING_TIME], 0, 0xFFFF));
    // Pixels in a centimetre, rounded: 236 at 600 dpi. The size sent below is larger than the page
    // by this much each way.
    const auto centimetre = [](unsigned dpi) { return unsigned(dpi * 0.394 + 0.5); };

    std::string stream = command("QK", {heaterCode(settings[PRE_HEATER]), heaterCode(settings[PLATEN_HEATER]),
                                        heaterCode(settings[POST_HEATER]), 0, 0, 0, 0, AS_PRINTER});
    stream += command("Q@", {});
    stream +=
        command("QP", {drop_codes[settings[DROP_TYPE]], low(y_dpi), high(y_dpi), low(x_dpi), high(x_dpi),
                       bandDivision(settings, x_dpi), bitsOf(settings) == 2 ? 1 : AS_PRINTER, settings[UNIDIRECTIONAL],
                       settings[OVERPRINT_COUNT] + 1, AS_PRINTER, hasWhite(settings) ? 2 : 0, 0, AS_PRINTER});
    stream += command("QC", {1, settings[CUTTER], settings[PASS_DRYING_TIME] / 100, low(drying), high(drying),
                             AS_PRINTER, AS_PRINTER, AS_PRINTER, 0, AS_PRINTER, 0});
    if (hasWhite(settings)) stream += command("PL", {1, 1, !settings[WHITE_LAST], 0, 0, 0});
    // Written by hand because its eight bytes are two four-byte numbers, which command() can't
    // take.
    stream += "QS\x08";
    putLittleEndian(stream, object.height + centimetre(y_dpi), 4);
    putLittleEndian(stream, object.width + centimetre(x_dpi), 4);
    return stream + command("QA", {AS_PRINTER, 0, 0});
}

int channelOf(BANDTYPE ink)
{
    switch (ink) {
    case BAND_BLACK: return 0x00;
    case BAND_MAGENTA: return 0x01;
    case BAND_CYAN: return 0x02;
    case BAND_YELLOW: return 0x04;
    case BAND_ORANGE: return 0x05;
    case BAND_GREEN: return 0x06;
    default: return 0xFE;  // white
    }
}

// In the order of the stream.
std::vector<BANDTYPE> inksOf(const OutputDriverObject& object, const SETTINGS& settings)
{
    std::vector<BANDTYPE> inks{BAND_BLACK};
    if (object.colourspace != CS_BLACK) inks.insert(inks.end(), {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW});
    // Orange in the paper profile stands for the pair: green is then asked for as well, without a
    // test of its own.
    if (findBandindexInPaperprofile(object.paper_profile, BAND_ORANGE) >= 0)
        inks.insert(inks.end(), {BAND_ORANGE, BAND_GREEN});
    if (hasWhite(settings)) inks.push_back(BAND_WHITE);
    return inks;
}

class PageWriter final : public PAGEWRITER {
public:
    PageWriter(const OutputDriverObject& object, const SETTINGS& settings, std::span<const unsigned> planes)
        : bands_({.rows = BAND_ROWS,
                  .height = object.height,
                  .bytes_per_bit_plane = object.bytes_per_plane_line,
                  .bits = object.bits_per_plane})
    {
        const std::vector<std::uint8_t> blank(bands_.bytesPerRow(0));
        // Room for PackBits at its worst; the next line cuts it to the size really used.
        blank_row_.resize(2 * blank.size());
        blank_row_.resize(KXPackbits_Compress(blank.data(), blank_row_.data(), blank.size()));
        const auto length = unsigned(blank.size());
        // Length and bits are the same for each row of a page, so a channel's raster command is
        // built once and repeated.
        for (const unsigned plane : planes)
            channels_.push_back(
                {plane, command("QD", {channelOf(object.paper_profile.bands[plane].band_type), 1, int(bitsOf(settings)),
                                       low(length), high(length), 1, 0, 0, 0, 0})});
        out_.bytes() = jobStart(object, settings);
    }

    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override
    {
        ++held_;
        if (!bands_.add(line)) return 0;
        // Goes by the lines held rather than BAND_ROWS, so a shorter last band writes no rows
        // beyond its own.
        for (unsigned row = 0; row < held_; ++row) writeRow(row);
        held_ = 0;
        return out_.passOn(object.files.front().get());
    }

    int close(OutputDriverObject& object) override
    {
        out_.bytes() += command("QE", {});
        return out_.finish(object.files.front().get());
    }

private:
    struct CHANNEL {
        unsigned plane;
        std::string raster_command;
    };

    void writeRow(unsigned row)
    {
        std::string& stream = out_.bytes();
        for (const CHANNEL& channel : channels_) {
            PACKEDBANDS::BYTES packed = bands_.row(channel.plane, row);
            // The raster command announces a full row, so a row without data is sent as the packed
            // blank one.
            if (packed.empty()) packed = blank_row_;
            stream += channel.raster_command;
            stream.append(reinterpret_cast<const char*>(packed.data()), packed.size());
            stream += end_of_plane_;
        }
        stream += end_of_line_;
    }

    const std::string end_of_plane_ = command("QR", {0}), end_of_line_ = command("QR", {1});
    std::vector<CHANNEL> channels_;
    std::vector<std::uint8_t> blank_row_;  // packed
    PACKEDBANDS bands_;
    unsigned held_ = 0;  // lines in the band
    WRITEBEHIND out_;
};

}  // namespace

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    if (!takesColoursOrPlates(object.colourspace, colourspaces)) return nullptr;
    const SETTINGS settings = decodeOptions(object.driver_options_key, options);
    // The raster command has two bytes for the row length. With two bits a pixel, 32767 bytes a
    // plane line still fit (65534), 32768 don't.
    if (object.bytes_per_plane_line * bitsOf(settings) > LONGEST_ROW) {
        KXLOG(LOG_LEVEL_ERROR, "A page of %u pixels is too wide for the printer", object.width);
        return nullptr;
    }
    const std::vector<unsigned> planes = other::findPlanes(object, inksOf(object, settings), bitsOf(settings));
    if (planes.empty() || OpenOutputDriverScratchFiles(object) != 0) return nullptr;
    return std::make_unique<PageWriter>(object, settings, planes);
}

}  // namespace mimaki
