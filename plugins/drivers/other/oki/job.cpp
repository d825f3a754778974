/*
 * Writes the print file of a page or a duplex job. The JobWriter's constructor puts down the PJL
 * and PCL headers once; each side then needs beginSide(), its lines through writeLine(), and
 * endSide(), with endJob() after the last. Lines are stored in one PLANE per toner until a band is
 * full or the side ends; the planes are then compressed in parallel and appended in order.
 * beginPage() begins its side itself and ends through close(), while beginJob() leaves the sides
 * to its caller.
 */
#include "plugins/drivers/other/oki/job.h"

#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/other/common/planes.h"
#include "plugins/drivers/other/oki/compression.h"
#include "plugins/drivers/other/oki/options.h"

#include "kxlib/output/driverobject.h"
#include "kxlib/raster/kernels.h"

#include <QDate>
#include <cstring>

namespace oki {
namespace {

constexpr unsigned BAND_ROWS = 128;
// Compared with whole bytes of eight pixels, so the widest row that passes has 19992.
constexpr unsigned WIDEST_ROW = 19999;  // pixels
constexpr const char* UNIVERSAL_EXIT = "\x1B%-12345X";

std::string pcl(const char* command, long value, char letter)
{
    // The brackets matter: a char added to a bare pointer would move the pointer instead of
    // joining text. pcl("*b", 131, 'M') gives escape, then *b131M.
    return '\x1B' + (command + std::to_string(value)) + letter;
}

// QString::number() writes a decimal point whatever the system's locale: 210 becomes 210.00.
std::string twoDecimals(double value) { return QString::number(value, 'f', 2).toStdString(); }

std::string pjlHeader(const OutputDriverObject& object, const SETTINGS& settings)
{
    std::string name = object.job.name;
    // The name stands in quotes on a PJL line, which a quote or line break would end early. The
    // parameter is unsigned because bytes from 0x80 on could otherwise be negative, count as less
    // than a space and be lost from UTF-8 names.
    std::erase_if(name, [](unsigned char c) { return c < ' ' || c == 0x7F || c == '"'; });

    std::string header = UNIVERSAL_EXIT;
    const auto line = [&](const std::string& text) { header += "@PJL " + text + '\n'; };
    const auto set = [&](const std::string& variable, const std::string& value) {
        line("SET " + variable + '=' + value);
    };
    line("");
    line("JOB NAME = \"" + name + '"');
    line("COMMENT OKI Pro Driver Copyright Kelvaro 2021-" + std::to_string(QDate::currentDate().year()));
    line("OKIAUXJOBINFO DATA=\"DocumentName=" + name + '"');
    line("OKIAUXJOBINFO DATA=\"ApplicationName=Kelvaro Orvane version 9.1\"");
    set("MANUALFEED", "OFF");
    set("MEDIASRCMANUAL", "2");
    // Trays are numbered by position in the list: tray 1 gets code 4, tray 2 code 1, tray 7 code
    // 22.
    for (int tray = 1; const int code : {4, 1, 5, 6, 20, 21, 22})
        set("MEDIASRCINTRAY" + std::to_string(tray++), std::to_string(code));
    set("OKIPAPERSIZECHECK", "ENABLE");
    set("OKICUPAPERSIZECHECK", "ENABLE");
    set("QTY", "1");
    set("COPIES", "1");
    set("OKIAUTOTRAYSWITCH", "ON");
    set("OKIRESOLUTION", qualityOf(settings).pjl_name);
    set("RENDERMODE", object.colourspace == CS_BLACK ? "GRAYSCALE" : "COLOR");
    set("OKIEXTRACOLORABLE", settings[INK_TYPE] == CMYK ? "DISABLE" : "ENABLE");
    if (settings[INK_TYPE] != CMYK) set("OKIEXTRACOLORORDER", settings[FIFTH_TONER_ON_TOP] ? "TOP" : "BOTTOM");
    if (paperSizes[settings[SHEET_SIZE]].code == CUSTOM_SIZE) {
        set("OKIUNITOFMEASURE", "MILLIMETER");
        set("OKIXDIMENSIONMILLIMETER", twoDecimals(settings.number(CUSTOM_WIDTH)));
        set("OKIYDIMENSIONMILLIMETER", twoDecimals(settings.number(CUSTOM_HEIGHT)));
    }
    // Choice 0 of either setting leaves the line out, as it needs both a tray and a weight.
    if (settings[PAPER_WEIGHT] && settings[PAPER_SOURCE])
        set("OKIMEDIAINTRAY" + std::to_string(paperSources[settings[PAPER_SOURCE]].code),
            paperWeights[settings[PAPER_WEIGHT]].pjl_name);
    set("OUTBIN", settings[FACE_UP] ? "LOWER " : "UPPER ");
    // Has to be the last PJL line: what follows is read as PCL.
    line("ENTER LANGUAGE=PCL");
    return header;
}

std::string pclHeader(const SETTINGS& settings, bool duplex)
{
    constexpr int upright = 0;
    std::string header =
        pcl("&a", 0, 'P') + pcl("&l", upright, 'O') + pcl("&l", paperSources[settings[PAPER_SOURCE]].code, 'H');
    if (const int type = settings[PAPER_TYPE]) {
        // User types are numbered from 1: the choice FIRST_USER_TYPE itself is USERTYPE1.
        const std::string name =
            type < FIRST_USER_TYPE ? paperTypes[type] : "USERTYPE" + std::to_string(type - FIRST_USER_TYPE + 1);
        // The count covers the letter d as well as the name: USERTYPE1 has nine letters, so 10 is
        // sent.
        header += pcl("&n", std::ssize(name) + 1, 'W') + 'd' + name;
    }
    // PCL has 0 for one side, 1 for binding on the long edge and 2 for the short edge.
    const int binding = settings[SHORT_EDGE_BINDING] ? 2 : 1;
    return header + pcl("&l", paperSizes[settings[SHEET_SIZE]].code, 'A') + pcl("&l", duplex ? binding : 0, 'S') +
           pcl("/l", 1, 'O');
}

struct AREA {
    unsigned bytes_per_bit_plane = 0, rows = 0;
};

// What of a page fits on the sheet, inside margins of a sixth of an inch. A sheet of no known size takes all of it.
std::optional<AREA> printedArea(const OutputDriverObject& object, const PAPERSIZE& size)
{
    const auto x_dpi = unsigned(object.x_resolution), y_dpi = unsigned(object.y_resolution);
    // Each direction may be 600 or 1200 on its own. The divisions by 600 and 6 below then leave no
    // remainder from the resolution.
    if ((x_dpi != 600 && x_dpi != 1200) || (y_dpi != 600 && y_dpi != 1200)) {
        KXLOG(LOG_LEVEL_ERROR, "The printer has no printable area at %u x %u dpi", x_dpi, y_dpi);
        return std::nullopt;
    }
    AREA area{object.bytes_per_plane_line, object.height};
    if (size.code != CUSTOM_SIZE) {
        // A width_600 of 5100 at 1200 dpi gives 10200 - 2 * 200 = 9800 pixels, or 1225 bytes. The
        // smaller of sheet and page holds, so a small page isn't widened.
        const unsigned width = size.width_600 * x_dpi / 600 - 2 * (x_dpi / 6);
        const unsigned length = size.height_600 * y_dpi / 600 - 2 * (y_dpi / 6);
        area = {std::min(area.bytes_per_bit_plane, (width + 7) / 8), std::min(area.rows, length)};
    }
    // Tested after clipping, so a page that is too wide still prints if its sheet cuts it down far
    // enough.
    if (area.bytes_per_bit_plane * 8 <= WIDEST_ROW) return area;
    KXLOG(LOG_LEVEL_ERROR, "A page of %u pixels is too wide for the printer", object.width);
    return std::nullopt;
}

// The plane of each toner in a line; empty after logging.
std::vector<unsigned> planesOf(const OutputDriverObject& object, const SETTINGS& settings)
{
    const std::vector<BANDTYPE> toners = tonersOf(settings, object.colourspace);
    for (const PAPERPROFILEBAND& band : object.paper_profile.bands) {
        if (!std::ranges::count(toners, band.band_type)) {
            KXLOG(LOG_LEVEL_ERROR, "Unknown bandtype %d encountered", int(band.band_type));
            return {};
        }
        // PLANE and its compressor handle just these two depths.
        if (band.bits != 1 && band.bits != 4) {
            KXLOG(LOG_LEVEL_ERROR, "Unsupported %u bpp encountered", band.bits);
            return {};
        }
    }
    if (object.planes <= toners.size()) return other::findPlanes(object, toners, qualityOf(settings).bits);
    KXLOG(LOG_LEVEL_ERROR, "The paper profile has %u bands for %zu toners", object.planes, toners.size());
    return {};
}

class PLANE {  // the current band of one toner
public:
    // Members are initialised in the order of their declaration, and the sizes build on bits_ and
    // line_bytes_, so those must stay declared first. A clipped row is never longer than the line,
    // because printedArea() takes the smaller.
    PLANE(const OutputDriverObject& object, unsigned plane, const AREA& area)
        : offset_(OutputDriverPlaneOffset(object, plane)), bits_(object.bits_per_plane[plane]),
          line_bytes_(object.bytes_per_plane_line), row_bytes_(std::size_t(area.bytes_per_bit_plane) * bits_),
          band_(row_bytes_ * BAND_ROWS), unclipped_(line_bytes_ * bits_),
          compressor_(area.bytes_per_bit_plane, bits_, BAND_ROWS)
    {
    }

    void store(const std::uint8_t* line, unsigned row)
    {
        // Four bits are first brought together by pixel over the whole line. Clipping is then a
        // copy of the row's start: with 100 of 120 bytes a bit plane printed, the first 400 of 480
        // bytes.
        if (bits_ == 4) bitShuffleLineToPixel4bpp(line + offset_, unclipped_.data(), line_bytes_);
        std::memcpy(&band_[row * row_bytes_], bits_ == 4 ? unclipped_.data() : line + offset_, row_bytes_);
    }

    // The rest of the band is blank. A band without toner has no data.
    void compress(unsigned rows)
    {
        // Without this, a short last band would still hold rows of the band before.
        std::fill(band_.begin() + std::ptrdiff_t(rows * row_bytes_), band_.end(), std::uint8_t(0));
        const bool blank = allBytesAre(0, band_.data(), band_.size());
        // The data lie in the compressor's own buffer until its next call, so they must be written
        // out before the next band.
        data = blank ? std::span<const std::uint8_t>() : compressor_.compress(band_);
    }
    std::span<const std::uint8_t> data;

private:
    std::size_t offset_;
    unsigned bits_;
    std::size_t line_bytes_, row_bytes_;
    std::vector<std::uint8_t> band_, unclipped_;
    COMPRESSOR compressor_;
};

class JobWriter final : public JOBWRITER {
public:
    JobWriter(const OutputDriverObject& object, KIND kind) : settings_(decodeSettings(object.driver_options_key))
    {
        out_.bytes() = pjlHeader(object, settings_) + pclHeader(settings_, kind == DUPLEX);
    }

    int beginSide(OutputDriverObject& object, SIDE) override
    {
        const std::optional<AREA> area = printedArea(object, paperSizes[settings_[SHEET_SIZE]]);
        const std::vector<unsigned> planes = planesOf(object, settings_);
        // Nothing of the side has been added to the stream yet, so a refusal leaves no half-begun
        // raster behind.
        if (!area || planes.empty()) return -1;
        rows_ = area->rows;
        line_ = 0;
        // Built anew for each side, as its size and planes are worked out from the object passed
        // in.
        planes_.clear();
        for (const unsigned plane : planes) planes_.emplace_back(object, plane, *area);

        constexpr const char* toners[] = {"CMYK", "CMYKW", "CMYKL"};
        // Method 131 is for one bit a pixel, 179 for four. A single plane is named K whatever the
        // ink type.
        out_.bytes() += pcl("*r", 0, 'F') + pcl("*b", qualityOf(settings_).bits == 1 ? 131 : 179, 'M') +
                        pcl("*r", area->bytes_per_bit_plane * 8, 'S') + pcl("*r", BAND_ROWS, 'T') +
                        pcl("/r", std::ssize(planes), 'W') + (planes.size() == 1 ? "K" : toners[settings_[INK_TYPE]]) +
                        pcl("*r", 32768, 'A');
        return 0;
    }

    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override
    {
        // Lines below the printed area are accepted and dropped, which isn't an error.
        if (line_ >= rows_) return 0;
        const unsigned row = line_++ % BAND_ROWS;
        for (PLANE& plane : planes_) plane.store(line, row);
        return row + 1 == BAND_ROWS || line_ == rows_ ? writeBands(row + 1, object.files.front().get()) : 0;
    }

    int endSide(OutputDriverObject&) override
    {
        out_.bytes() += "\x1B*rC";
        return 0;
    }

    int endJob(OutputDriverObject& object) override
    {
        // The escape and the E are separate literals because E is a hex digit and would be taken
        // into the \x escape.
        out_.bytes()
            .append("\x1B"
                    "E")
            .append(UNIVERSAL_EXIT);
        return out_.finish(object.files.front().get());
    }

    int close(OutputDriverObject& object) override
    {
        // endSide() just adds to the buffer and answers 0, so the result of endJob() is the one
        // that counts.
        endSide(object);
        return endJob(object);
    }

private:
    int writeBands(unsigned rows, FILE* file)
    {
        // Each plane has its own band, compressor and result, so the threads share nothing they
        // write. The stream itself is filled afterwards, in the order of the planes.
        KXParallelFor(planes_.size(), 1, [&](std::size_t first, std::size_t end) {
            for (std::size_t i = first; i < end; ++i) planes_[i].compress(rows);
        });
        for (const PLANE& plane : planes_) {
            // W marks the last plane of the band, V those before it. A blank plane is still sent,
            // with a count of 0, so that the later planes keep their places.
            out_.bytes() += pcl("*b", std::ssize(plane.data), &plane == &planes_.back() ? 'W' : 'V');
            out_.bytes().append(reinterpret_cast<const char*>(plane.data.data()), plane.data.size());
        }
        return out_.passOn(file);
    }

    const SETTINGS settings_;
    std::vector<PLANE> planes_;
    unsigned rows_ = 0, line_ = 0;  // of the side
    WRITEBEHIND out_;
};

std::unique_ptr<JobWriter> open(OutputDriverObject& object, JOBWRITER::KIND kind)
{
    if (!takesColoursOrPlates(object.colourspace, colourspaces) || OpenOutputDriverScratchFiles(object) != 0)
        return nullptr;
    return std::make_unique<JobWriter>(object, kind);
}

}  // namespace

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    auto writer = open(object, JOBWRITER::ONE_PAGE);
    // If the side can't begin, the writer is destroyed and the caller gets null.
    return writer && writer->beginSide(object, JOBWRITER::FRONT) == 0 ? std::move(writer) : nullptr;
}

// No side is open yet: until beginSide() sets the rows, writeLine() drops what it is given.
std::unique_ptr<JOBWRITER> beginJob(OutputDriverObject& object) { return open(object, JOBWRITER::DUPLEX); }

}  // namespace oki
