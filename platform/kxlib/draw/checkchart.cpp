/*
 * Has a measuring plug-in lay out a check chart and turns the painter it returns into lines of
 * pixels, in two ways. CheckchartInit wraps a chart of L*a*b* colours for callers who read it
 * themselves, while the input filter functions present a chart of device colours as a job page.
 * The filter's handle is a CHARTREADER: open creates it, the page call describes it once, lines
 * come from its raster, and close deletes it. A result label is painted here in grey and converted
 * line by line to the form of the plane it is printed in.
 */
#include "kxlib/draw/checkchart.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/instrument.h"
#include "kxlib/plugins/table.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/text.h"

#include <utility>

namespace {

std::vector<std::uint8_t> unpainted(const KXPAINTER& painter, std::uint8_t value)
{
    return std::vector<std::uint8_t>(painter.planes().size(), value);
}

// Instruments are for clients to describe, so their table holds file names alone.
PLUGINTABLE<PLUGINENTRY> instruments()
{
    PLUGINTABLE<PLUGINENTRY> table{"lib/readers", {}};
    for (const DIRENTRY& entry : KXGetDirList(table.directory)) table.infos.push_back({.file_name = entry.name});
    return table;
}

// The printer's driver where the printer measures itself, else the instrument's plug-in. Null after logging.
void* openMeasuringModule(const PAGESETUP& pagesetup)
{
    if (pagesetup.measuring_file_name.empty()) KXLOG(LOG_LEVEL_ERROR, "No measuring plug-in is chosen");
    // The name printer.so is not looked up among the readers; it sends the search on to the driver
    // of the page set-up.
    if (pagesetup.measuring_file_name != "printer.so") return KXDllOpen(instruments(), pagesetup.measuring_file_name);
    const auto reference = findPagesetupRef(pagesetup.key);
    if (reference) return KXDllOpen(kxdrivers, reference->driver_file_name);
    KXLOG(LOG_LEVEL_ERROR, "Cannot find the output driver of the page set-up");
    return nullptr;
}

// A chart of device colours as a page.
struct CHARTREADER {
    std::optional<PAINTERRASTER> raster;
    CALCHECKCHART chart;
    unsigned planes = 0;
    double x_resolution = 0, y_resolution = 0;
    bool given = false;
};

}  // namespace

// Unpainted dots get 0 in the six planes and so read as code 0, which painted black avoids by
// starting at 1.
CHECKCHART::CHECKCHART(const KXPAINTER& chart, double x_resolution, double y_resolution)
    : raster_(chart, x_resolution, y_resolution, unpainted(chart, 0))
{
}

// Needs a painter of six planes, which CheckchartInit makes sure of: the high and the low byte of
// L*, then of a*, then of b*.
void CHECKCHART::readLine(unsigned* lab, unsigned line) const
{
    const unsigned width = raster_.width();
    SCRATCH scratch;
    std::uint8_t* const planes = scratch.bytes(std::size_t{width} * 6);
    raster_.readLine(planes, line);
    // With a width of 3, the b* of pixel 1 comes from planes[13] and planes[16]; the bytes 0x80
    // and 0x80 make 0x8080 = 32896.
    for (unsigned x = 0; x < width; ++x)
        for (unsigned value = 0; value < 3; ++value)
            lab[3 * x + value] = planes[2 * value * width + x] << 8 | planes[(2 * value + 1) * width + x];
}

CHECKCHARTLABEL::CHECKCHARTLABEL(const KXPAINTER& label, double x_resolution, double y_resolution)
    : raster_(label, x_resolution, y_resolution, unpainted(label, 255))
{
}

void CHECKCHARTLABEL::readLine(std::uint8_t* grey, unsigned line) const { raster_.readLine(grey, line); }

std::unique_ptr<KXPAINTER> paintCheckchart(const CALCHECKCHART& chart, const PAGESETUP& pagesetup, unsigned job_id)
{
    // Closes the module on each way out. The deleter isn't called for null, so a failed open needs
    // no close.
    const std::unique_ptr<void, decltype(&KXDllClose)> module(openMeasuringModule(pagesetup), &KXDllClose);
    if (!module) return nullptr;
    const unsigned row = chart.patches_per_row ? chart.patches_per_row : 16;
    const bool one_plane = chart.flags & CALCHECK_BLACK;
    std::unique_ptr<KXPAINTER> painter;
    // The entry that takes the whole page set-up and the job's id is preferred. A plug-in without
    // it gets its measuring settings alone, or null when there are none.
    if (const auto paint = KXDllSymbol<decltype(SpectrophotometerGetComboColourChartForPagesetup)>(
            module.get(), "SpectrophotometerGetComboColourChartForPagesetup"))
        painter = paint(chart.patches, &pagesetup, row, SPECTRO_REFLECTION, one_plane, job_id);
    else if (const auto plain = KXDllSymbol<decltype(SpectrophotometerGetComboColourChart)>(
                 module.get(), "SpectrophotometerGetComboColourChart"))
        painter = plain(pagesetup.measuring_settings ? &*pagesetup.measuring_settings : nullptr, chart.patches, row,
                        SPECTRO_REFLECTION, one_plane);
    // The painter is null both when the module exports neither entry and when the one it has
    // returns no chart.
    if (!painter)
        KXLOG(LOG_LEVEL_ERROR, "%s can't lay out the chart %s", pagesetup.measuring_file_name.c_str(),
              chart.name.c_str());
    return painter;
}

std::unique_ptr<CHECKCHART> CheckchartInit(const CALCHECKCHART& chart, const PAGESETUP& pagesetup, unsigned job_id,
                                           double xdpi, double ydpi)
{
    const std::unique_ptr<KXPAINTER> painter = paintCheckchart(chart, pagesetup, job_id);
    if (!painter) return nullptr;
    // CHECKCHART::readLine indexes six planes, so a CMYK chart, which has four, must be turned
    // away here.
    if (painter->planes().size() == 6) return std::make_unique<CHECKCHART>(*painter, xdpi, ydpi);
    KXLOG(LOG_LEVEL_ERROR, "The chart %s has no L*a*b* colours", chart.name.c_str());
    return nullptr;
}

std::unique_ptr<CHECKCHARTLABEL> CheckchartLabelInit(const CALCHECKCHART& chart, const CALCHECKRESULTS& results,
                                                     const PAGESETUP&, double xdpi, double ydpi)
{
    constexpr double width = 130 / 25.4, height = 38 / 25.4, inset = 0.08;
    const std::uint8_t black[] = {0}, white[] = {255};
    KXPAINTER label({"Grey"});
    // Covers the full area first, so that the raster has the label's size however little is
    // written on it. Whatever follows must stay inside, or the raster would grow.
    label.drawFilledRectangle(white, 0, 0, width, height);
    label.drawRectangle(black, 0.01, 0.01, width - 0.02, height - 0.02, 0.01);
    // Drops bytes from the end until the text fits or is empty. It measures anew after each one,
    // so the cuts to 200 below bound the work for long names.
    const auto fitted = [&](std::string what, double size, double room) {
        while (!what.empty() && label.textWidth(what, size) > room) what.pop_back();
        return what;
    };
    const auto text = [&](double x, double line, const std::string& what, double size = 7) {
        label.drawText(fitted(what, size, width - inset - x), black, x, 0.17 + line * 0.135, size);
    };
    const auto number = [](double value) {
        char digits[32];
        std::snprintf(digits, sizeof digits, "%.2f", value);
        return std::string(digits);
    };
    // The limit of 3.4 inches ends the name at 3.48 and leaves the right side to the verdict in
    // large letters.
    text(inset, 0, fitted(chart.name.substr(0, 200), 9, 3.4), 9);
    // The instrument is fitted to 2 inches by itself. If the joined line alone were cut, a long
    // name would push out the score at its end.
    text(inset, 1,
         KX_ctime(results.date).substr(0, 16) + "   " + fitted(results.instrument.substr(0, 200), 7, 2) + "   Score " +
             number(results.score) + " %");
    const bool passes = calcheckPasses(results);
    label.drawText(passes ? "PASS" : "FAIL", black, width - inset - label.textWidth(passes ? "PASS" : "FAIL", 20), 0.3,
                   20);

    // A heading and the member printed below it share an entry, so the two loops can't get out of
    // step.
    const std::pair<const char*, double CALCHECKDELTAS::*> columns[] = {
        {"Average", &CALCHECKDELTAS::average},
        {"Maximum", &CALCHECKDELTAS::maximum},
        {"Deviation", &CALCHECKDELTAS::standard_deviation},
        {"Paper", &CALCHECKDELTAS::paper},
        {"Cyan", &CALCHECKDELTAS::cyan},
        {"Magenta", &CALCHECKDELTAS::magenta},
        {"Yellow", &CALCHECKDELTAS::yellow},
        {"Black", &CALCHECKDELTAS::black},
        {"Grey", &CALCHECKDELTAS::gray}};
    const std::pair<const char*, const std::optional<CALCHECKDELTAS>*> rows[] = {
        {"\u0394E", &results.delta_e}, {"\u0394H", &results.delta_h}, {"\u0394Ch", &results.delta_ch}};
    // The 9 is the number of columns and has to change with them. The step is (5.118 - 0.45 -
    // 0.08) / 9, about 0.51 inch.
    constexpr double first = 0.45, step = (width - first - inset) / 9;
    for (unsigned column = 0; column < std::size(columns); ++column)
        text(first + column * step, 3, columns[column].first, 6);
    double line = 4;
    for (const auto& [title, deltas] : rows) {
        // A missing record doesn't move the line on, so without delta H the row of delta Ch
        // follows straight after delta E.
        if (!*deltas) continue;
        text(inset, line, title);
        for (unsigned column = 0; column < std::size(columns); ++column)
            text(first + column * step, line, number((**deltas).*columns[column].second));
        line += 1;
    }
    return std::make_unique<CHECKCHARTLABEL>(label, xdpi, ydpi);
}

void CheckchartLabelConvertScanline(void* to, const std::uint8_t* grey, unsigned width, unsigned bytes_per_plane_line,
                                    SERVER_COLOURSPACE colourspace, bool screened, unsigned bits)
{
    auto* const bytes = static_cast<std::uint8_t*>(to);
    if (screened) {
        for (unsigned plane = 0; plane < bits; ++plane) {
            std::uint8_t* const dots = bytes + std::size_t{plane} * bytes_per_plane_line;
            for (unsigned x = 0; x < width; ++x) {
                // The leftmost pixel is the highest bit: pixel 10 is 0x80 >> 2 = 0x20 in byte 1.
                // This bit alone is set or cleared, so a pale pixel erases the dot below it, while
                // the bits past the label's width are kept.
                const std::uint8_t dot = std::uint8_t(0x80 >> x % 8);
                dots[x / 8] = std::uint8_t(grey[x] < 128 ? dots[x / 8] | dot : dots[x / 8] & ~dot);
            }
        }
        return;
    }
    const bool light = colourspace == CS_RGB || colourspace == CS_RGB_SEPARATIONS,
               additive = light || colourspace == CS_GREY;
    for (unsigned plane = 0; plane < (light ? 3 : 1); ++plane)
        for (unsigned x = 0; x < width; ++x) {
            const std::uint8_t value = std::uint8_t(additive ? grey[x] : 255 - grey[x]);
            const std::size_t place = std::size_t{plane} * bytes_per_plane_line + x;  // counts samples
            // Multiplying by 257 repeats the byte, 155 becoming 0x9B9B, so that 255 reaches the
            // full 65535.
            if (bits == 16) static_cast<std::uint16_t*>(to)[place] = std::uint16_t(value * 257);
            else bytes[place] = value;
        }
}

void* calcheckChart_InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER*, InputFilterObject&,
                                    double x_resolution, double y_resolution)
{
    auto chart = KXGetDBFileUsingKey(pagesetup.chart_key);
    if (!chart) {
        KXLOG(LOG_LEVEL_ERROR, "Could not load checkchart");
        return nullptr;
    }
    // Spots have to be added before the chart is painted, or they would get no patches.
    if (!isCalcheckChart(job) && pagesetup.options3 & OPTION3_CHART_JOB_SPOTS)
        CheckchartAppendSpotsFromKXJOB(*chart, job, pagesetup);
    const std::unique_ptr<KXPAINTER> painter = paintCheckchart(*chart, pagesetup, job.id);
    if (!painter) return nullptr;
    auto reader = std::make_unique<CHARTREADER>();
    // Where nothing is drawn there must be paper, which is 255 in light and 0 in inks. The flags
    // are read here, before the chart is moved into the reader.
    reader->raster.emplace(*painter, x_resolution, y_resolution,
                           unpainted(*painter, chart->flags & CALCHECK_RGB ? 255 : 0));
    reader->planes = unsigned(painter->planes().size());
    reader->chart = std::move(*chart);
    reader->x_resolution = x_resolution;
    reader->y_resolution = y_resolution;
    // Ownership passes to the caller, who must hand the pointer to calcheckChart_InputFilterClose.
    return reader.release();
}

int calcheckChart_InputFilterGetNextPageInfo(void* handle, KXJOB&, PAGESETUP&, InputFilterObject&, RIPJOBPAGE& page)
{
    CHARTREADER& reader = *static_cast<CHARTREADER*>(handle);
    // The first call finds false and describes the page; later ones return 1 and leave page
    // untouched.
    if (std::exchange(reader.given, true)) return 1;
    page = {};
    page.width = reader.raster->width();
    page.height = reader.raster->height();
    page.x_resolution = reader.x_resolution;
    page.y_resolution = reader.y_resolution;
    page.bits.assign(reader.planes, 8);
    const unsigned flags = reader.chart.flags;
    // RGB is asked first, then black, and CMYK is what remains. That makes one plate for the whole
    // page, unless CALCHECK_NCOLOUR is set: then each plane becomes its own plate, three planes
    // giving SEP_EXTRA to SEP_EXTRA + 2.
    const SEPTYPE whole = flags & CALCHECK_RGB ? SEP_RGB : flags & CALCHECK_BLACK ? SEP_BLACK : SEP_CMYK;
    PAGEFILE file{.plates = {{whole, whole}}};
    if (flags & CALCHECK_NCOLOUR) {
        file.plates.clear();
        for (unsigned i = 0; i < reader.planes; ++i) file.plates.push_back({SEP_EXTRA + i, SEP_EXTRA + i});
    }
    page.files = {std::move(file)};
    return 0;
}

int calcheckChart_InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number)
{
    static_cast<CHARTREADER*>(handle)->raster->readLine(line.pixels, number);
    return 0;
}

// The cast matters, since deleting through void* would not run the reader's destructor.
void calcheckChart_InputFilterClose(void* handle) { delete static_cast<CHARTREADER*>(handle); }
