// One page as a print file: a stream of PJL and PCL raster commands inside CPCA2 packets.

#include "plugins/drivers/canon/common/raster_page.h"
#include "plugins/drivers/canon/garo/common/job_packets.h"
#include "plugins/drivers/canon/garo/common/paper_profile.h"
#include "plugins/drivers/canon/garo/common/settings.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/files/membuf.h"
#include "kxlib/output/driverobject.h"

namespace garo {
namespace {

using canon::NO_PLANE;

// The layout guides the host's rows and the format tells the printer what to expect, so the two
// must agree on the number of planes and their bits.
struct PLANES {
    canon::ROWLAYOUT layout;
    // It contains zero bytes, at which a C string would end, so it is built from a list and sent
    // with its size.
    std::string format;  // the data of the command that configures the raster
};

// The printer takes black first.
PLANES planesOf(const PRINTMODE& mode, SERVER_COLOURSPACE colourspace)
{
    // The numbers are bands of the page, where CMYK has black as 3. A black page has only band 0,
    // and NO_PLANE fills the other places because the format still declares four planes.
    const std::vector<int> inks{3, 0, 1, 2}, black_alone{0, NO_PLANE, NO_PLANE, NO_PLANE};
    if (model.rip_screens)
        return {{.planes = colourspace == CS_BLACK ? black_alone : inks, .printer_bits = 1},
                {5, 4, 0, 0, 0, 0, 1, 1, 1, 1}};
    if (hasInkPlanes(colourspace)) return {{.planes = inks, .printer_bits = 8}, {3, 4, 0, 0, 0, 0, 8, 8, 8, 8}};

    const char bits = mode.ten_bits ? 10 : 8;
    // A grey or RGB sample of 0 is the darkest one, so a row of zeros can't be taken for blank
    // paper.
    if (colourspace == CS_GREY)
        return {{.planes = {0}, .printer_bits = unsigned(bits), .zero_is_blank = false},
                {2, 1, 0, 0, 0, 0, bits, 0, 0, 0}};
    return {{.planes = {0, 1, 2}, .printer_bits = unsigned(bits), .zero_is_blank = false}, {2, 3, 0, bits, bits, bits}};
}

bool lineHasPlanes(const OutputDriverObject& object, const canon::ROWLAYOUT& layout)
{
    // The highest band in use decides how many are needed: 4 for the inks, 3 for RGB and 1 for
    // grey. For black alone it is 1, which relies on NO_PLANE being negative.
    const int count = std::ranges::max(layout.planes) + 1;
    // Contone bands must have 8 bits even if the print mode takes ten-bit samples, so the layout's
    // printer_bits would be the wrong measure. Bands beyond those needed aren't checked.
    const unsigned bits = model.rip_screens ? 1 : 8;
    const std::vector<unsigned>& depths = object.bits_per_plane;
    if (std::ssize(depths) >= count && std::count(depths.begin(), depths.begin() + count, bits) == count) return true;
    KXLOG(LOG_LEVEL_ERROR, "The paper profile must have %d bands of %u bits for %s", count, bits,
          colourspaceHumanReadableName(object.colourspace));
    return false;
}

void appendPjl(KXMEMBUF& stream, const TICKET& ticket, RESOLUTION printer)
{
    const auto set = [&](const char* name, int value) { stream.printf("@PJL SET %s=%d\n", name, value); };
    stream.puts("\x1B%-12345X@PJL\n@PJL RESET\n");
    set("HRESOLUTION", printer.x);
    set("VRESOLUTION", printer.y);
    stream.puts("@PJL SET PAPER=CUSTOM\n");
    set("PAPERWIDTH", ticket.paper.width);
    set("PAPERLENGTH", ticket.paper.length);
    stream.puts(ticket.settings[PAPER_SAVE] ? "@PJL SET SAVE_PAPER=ON\n" : "@PJL SET SAVE_PAPER=OFF\n");
    // The margins of a borderless page are negative, so they are not sent.
    if (!ticket.settings[BORDERLESS]) {
        set("TOPMARGIN", ticket.paper.top_margin);
        set("BOTTOMMARGIN", ticket.paper.bottom_margin);
        set("LEFTMARGIN", ticket.paper.side_margin);
        set("RIGHTMARGIN", ticket.paper.side_margin);
    }
    if (ticket.settings[DISABLE_OVERLAY]) stream.puts("@PJL SET DMASK=OFF\n");
}

std::string streamHead(const TICKET& ticket, const PLANES& planes, const OutputDriverObject& object)
{
    const RESOLUTION page{int(object.x_resolution), int(object.y_resolution)};
    KXMEMBUF stream;
    // A driver that screens sends the printer's own dots, so the page's resolution counts.
    // Otherwise the printer screens at the mode's resolution, and that of the page follows further
    // down.
    appendPjl(stream, ticket, model.rip_screens ? page : ticket.mode.printer);
    stream.puts("\x1B%0A");
    for (const std::string& table : ticket.mode.tables) {
        stream.printf("\x1B$b%zuW", table.size());
        stream.puts(table);
    }
    // The first escape is octal because E is a hexadecimal digit: after \x1B it would be read as
    // part of the number.
    stream.puts("\033E\x1B&a1N\x1B*p0X\x1B*p0Y");
    stream.printf("\x1B*v%zuW", planes.format.size());
    stream.puts(planes.format);
    // One command serves for equal resolutions; 2400 by 1200 needs one for each axis.
    if (page.x == page.y) stream.printf("\x1B*t%dR", page.x);
    else stream.printf("\x1B$r%dX\x1B$r%dY", page.x, page.y);
    stream.puts("\x1B*r0A\x1B*b2M");  // The raster begins, in PackBits.
    return {stream.ptr(), stream.ptr() + stream.size()};
}

}  // namespace

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    if (!takesColoursOrPlates(object.colourspace, colourspaces())) return nullptr;
    const std::optional<SETTINGS> settings = settingsOfPage(object.driver_options_key, object.colourspace);
    const auto mode = settings ? printModeOf(*settings, object.colourspace, TABLES::WITH) : std::nullopt;
    if (!mode) {
        // Tables that a driver reads from files have their failures logged by read_tables.
        if (model.usesLibrary()) KXLOG(LOG_LEVEL_ERROR, "Cannot fetch printmode information");
        return nullptr;
    }
    const PLANES planes = planesOf(*mode, object.colourspace);
    const auto paper = paperOf(*settings, object);
    // The scratch files come last, so a page refused for its size or its bands never opens them.
    if (!paper || !lineHasPlanes(object, planes.layout) || OpenOutputDriverScratchFiles(object) != 0) return nullptr;

    // The ticket only refers to the settings, the name and the mode. The strings below are built
    // from it while those are still alive.
    const TICKET ticket{*settings, object.job.name, *mode, *paper};
    return canon::startRasterPage(object, {.layout = planes.layout,
                                           .framing = dataPackets(),
                                           .opening = openingPackets(ticket),
                                           .head = streamHead(ticket, planes, object),
                                           .closing = closingPackets()});
}

}  // namespace garo
