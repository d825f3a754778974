// Calibration checks on a printer with a spectrophotometer: the chart's layout, and printing and measuring it.

#include "libs/libkx_hplfp/chart.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/pools.h"
#include "kxlib/jobs/standstill.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/store.h"
#include "libs/libkx_hplfp/spectro_job.h"
#include "libs/libovserver/inline_label.h"
#include "libs/libovserver/network.h"
#include "plugins/drivers/hp/lfp/driver.h"

namespace hp_lfp {
namespace {

// The options of the media set-up that the job was rendered with.
USERGUI optionsOf(const KXJOB& job)
{
    // The options that came with the job's media go first, then the stored ones of its page
    // set-up, then defaults.
    if (job.media && job.media->driver_custom_data) return *job.media->driver_custom_data;
    const auto key = job.pagesetup ? job.pagesetup->driver_options_key : KXKEYTO<TYPE_USERGUI>();
    return KXGetDBFileUsingKey(key).value_or(USERGUI());
}

// The page set-up is copied, so filling in the media's output profile leaves the job as it was. A
// profile of the page set-up's own wins.
hp::RGBNUMBERS numbersOf(const KXJOB& job)
{
    PAGESETUP pagesetup = job.pagesetup ? *job.pagesetup : PAGESETUP();
    if (job.media && pagesetup.output_profile.empty()) pagesetup.output_profile = job.media->output_profile;
    return hp::rgbNumbersOf(pagesetup, job);
}

// Its waits also end when the printer was switched off.
class PRINTERCLOCK final : public hplfp::CLOCK {
public:
    explicit PRINTERCLOCK(STANDSTILL& standstill) : standstill_(standstill) {}
    // True tells the waiting code to give up. The standstill is asked only after the base class
    // has slept, so a printer that was switched off is noticed at the end of a sleep.
    bool sleep(std::chrono::seconds time, const ABORTFLAG& abort) override
    {
        return CLOCK::sleep(time, abort) || standstill_.isFinalWhileMeasuring();
    }

private:
    // Belongs to deliver(), which keeps it until printing and measuring are over.
    STANDSTILL& standstill_;
};

// -1 after logging, or after a stop.
int sendPage(OVIMG& image, hplfp::SPECTROJOB& printer, unsigned job_id, STANDSTILL& standstill, const ABORTFLAG& abort)
{
    constexpr unsigned lines_between_reports = 256;
    const OVIMGHEADER& header = OVIMG_Header(image);
    if (printer.startPage(header.width, header.height) != 0) return -1;
    // Samples take whole bytes: 1000 pixels in 3 planes need 3000 bytes at 8 bits and 6000 at 16.
    // Starting with size_t keeps the product from overflowing an unsigned.
    std::vector<std::uint8_t> line(std::size_t{header.width} * OVIMG_Planes(header) * ((header.bits + 7) / 8));
    int reported = 0;
    for (unsigned y = 0; y < header.height; ++y) {
        if (abort) return -1;
        if (OVIMG_ReadScanline(image, line.data(), y) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "Error reading scanline %u", y);
            return -1;
        }
        if (printer.writeScanline(line.data()) != 0) return -1;
        // The printer has just taken a line, so a standstill noted before is over.
        standstill.end();
        const double percent = y * 100.0 / header.height;
        if (y % lines_between_reports == 0 && int(percent) > reported) {
            KXJobSetPercentage(job_id, percent);
            reported = int(percent);
        }
    }
    return printer.endPage();
}

// Sends the page, waits until it is printed, then has its chart measured. The image is checked
// before connecting, so an unusable file never occupies the printer. Failing to connect has a
// result of its own, as nothing has been sent by then; later failures before endJob() give -1.
int printAndMeasure(KXJOB& job, const CHARTPAGES& pages, const std::string& host, STANDSTILL& standstill,
                    const ABORTFLAG& abort)
{
    const std::string& path = pages.print.files.front().path;
    const std::unique_ptr<OVIMG> image = OVIMG_Open(path);
    if (!image) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s for read", path.c_str());
        return -1;
    }
    if (OVIMG_Header(*image).image_type != OVIMG_TYPE_RGB) {
        KXLOG(LOG_LEVEL_ERROR, "Only RGB data is currently supported");
        return -1;
    }

    // Declared before the printer job that uses it, and so destroyed after it.
    hplfp::HPLFPSolHandler connection(abort);
    if (connection.connect(host) != 0) return DELIVERY_NOT_BEGUN;
    KXNotePrinterInReach(KXJobPrinterId(job), true);  // not only when it has measured
    const USERGUI options = optionsOf(job);
    const std::string model = modelOf(&options);
    const OVIMGHEADER& header = OVIMG_Header(*image);
    const auto printer = hplfp::SPECTROJOB::startSpectroJob({.model = model,
                                                             .address = addressAsFileName(host),
                                                             .options = options,
                                                             .name = job.name,
                                                             .bits = header.bits,
                                                             .resolution = {header.x_resolution, header.y_resolution},
                                                             .numbers = numbersOf(job)},
                                                            connection, abort);
    if (!printer || sendPage(*image, *printer, job.id, standstill, abort) != 0) return -1;
    // While the page is still printing, a final standstill ends the wait as a failure; measuring
    // below uses the plain clock, which doesn't ask the standstill.
    PRINTERCLOCK until_printed(standstill);
    if (printer->waitUntilPrinted(until_printed) != 0) return -1;
    notePrintedPage(job);
    // Whoever switches the printer off from here on, as for another paper, mustn't get the page twice.
    hplfp::CLOCK clock;
    // The flag is looked at again so that a stop during the measurement doesn't go on to endJob().
    if (printer->measureChart(pages.chart, model, clock) != 0 || abort) return -1;
    return printer->endJob();
}

}  // namespace

// Gives 0 for a job without output pages, for a measured chart and for a stopped job. The host is
// needed because the printer is talked to directly over the network.
int deliver(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    if (job.output_pages.empty()) return 0;
    const std::optional<CHARTPAGES> pages = findChartPages(job);
    if (!pages) return -1;
    std::string host;
    if (!destination || extractTCPIPAddressFromDestination(*destination, host) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Only network connected Spectrophotometers are currently supported");
        return -1;
    }
    // Being stopped is no failure; the caller sees it by its flag.
    STANDSTILL standstill(printer_id);
    const int result = printAndMeasure(job, *pages, host, standstill, abort);
    // The flag counts more than the result, since a stop makes the steps above return -1 as well.
    if (result == 0 || abort) return 0;
    // Only the general failure -1 is turned into a broken-off delivery, and only if the standstill
    // is final. Other results, such as DELIVERY_NOT_BEGUN, reach the caller unchanged.
    return result == -1 && standstill.isFinal() ? DELIVERY_BROKEN_OFF : result;
}

// Of the settings only the model matters to the layout; the read mode is ignored.
std::unique_ptr<KXPAINTER> chart(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
                                 unsigned patches_per_row, SPECTROREADMODE, bool one_plane)
{
    return hplfp::getcombochart(colours, patches_per_row, one_plane, modelOf(settings));
}

std::unique_ptr<KXPAINTER> chartForPagesetup(const std::vector<KXCOMBOCOLOUR>& colours, const PAGESETUP* pagesetup,
                                             unsigned patches_per_row, SPECTROREADMODE mode, bool one_plane, unsigned)
{
    // Without a page set-up the key stays unset, and the chart is laid out for the default model.
    const USEROPTIONS options(pagesetup ? pagesetup->driver_options_key : KXKEYTO<TYPE_USERGUI>());
    return chart(options, colours, patches_per_row, mode, one_plane);
}

}  // namespace hp_lfp
