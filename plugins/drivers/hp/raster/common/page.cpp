// A print file: one job of the library, with one page or with the sides of a duplex job.

#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/hp/raster/common/config.h"
#include "plugins/drivers/hp/raster/common/driver.h"

#include "kxlib/output/driverobject.h"
#include "libs/libkx_hp/job.h"
#include "libs/libovserver/network.h"

namespace hpraster {
namespace {

// The planes stand in the order of the paper profile. One that doesn't say which inks they are counts as the driver's
// own.
std::string channelsOf(const PRINTER_CONFIG& config, const OutputDriverObject& object)
{
    // These are the letters of the driver's own profile for this colour space. They serve as the
    // yardstick for the paper profile's letters and as the fallback.
    const std::string usual = config.channels(object.colourspace);
    const std::string by_profile = config.channels(object.paper_profile.bands);
    // Only the order may differ. With usual letters "CMYnk", a profile that gives "knCMY" keeps
    // its order, but one with a missing, doubled or unknown letter falls back to "CMYnk".
    return std::ranges::is_permutation(by_profile, usual) ? by_profile : usual;
}

// Nothing comes back (logged) when the object's lines aren't those that the driver prints.
std::optional<PAGEFORMAT> formatOf(const PRINTER_CONFIG& config, const OutputDriverObject& object)
{
    if (!takesColourspace(object.colourspace, model.page_colourspaces)) return std::nullopt;
    const std::string channels = channelsOf(config, object);
    const std::vector<unsigned>& bits = object.bits_per_plane;
    // The sizes are compared first, so a wrong number of planes is refused before front() is read.
    // Depths of 1, 1, 1 and 2 fail too: the first depth occurs three times among four planes.
    if (bits.size() != channels.size() || std::ranges::count(bits, bits.front()) != std::ssize(bits)) {
        KXLOG(LOG_LEVEL_ERROR, "The paper profile has %zu bands; the printer takes %zu, all of one depth", bits.size(),
              channels.size());
        return std::nullopt;
    }
    return PAGEFORMAT{.width = object.width,
                      .height = object.height,
                      .resolution = {object.x_resolution, object.y_resolution},
                      .bits = bits.front(),
                      .channels = channels,
                      .numbers = hp::rgbNumbersOf(object.pagesetup, object.job)};
}

// One library job and the sides in it. Each side is begun, written line by line and ended before
// endJob() finishes the file.
class JobWriter final : public JOBWRITER {
public:
    JobWriter(PRINTER_CONFIG config, std::unique_ptr<RASTERJOB> job) : config_(std::move(config)), job_(std::move(job))
    {
    }

    int beginSide(OutputDriverObject& object, SIDE) override
    {
        // The format is worked out anew for each side, because the object's size, planes and
        // depths are read when the side begins.
        const std::optional<PAGEFORMAT> page = formatOf(config_, object);
        return page ? job_->startPage(*page) : -1;
    }
    int writeLine(OutputDriverObject&, const std::uint8_t* line) override { return job_->writeScanline(line); }
    int endSide(OutputDriverObject& object) override { return job_->endPage(object.job.imaged_preview); }
    int endJob(OutputDriverObject& object) override
    {
        // The file is checked only once the library has ended the job without an error.
        return job_->endJob() == 0 ? checkPrintFile(object.files.front().get()) : -1;
    }
    // Ends the side that is still open and then the job; if the side fails, the job isn't ended.
    int close(OutputDriverObject& object) override { return endSide(object) == 0 ? endJob(object) : -1; }

private:
    const PRINTER_CONFIG config_;
    const std::unique_ptr<RASTERJOB> job_;
};

}  // namespace

std::unique_ptr<JOBWRITER> beginJob(OutputDriverObject& object)
{
    PRINTER_CONFIG config(object.driver_options_key, addressOfPrinterFor(object.pagesetup));
    // A page that can't be printed is refused here, before the library is opened or scratch files
    // are made.
    const std::optional<PAGEFORMAT> page = formatOf(config, object);
    if (!page) return nullptr;
    const std::optional<HPRasterlib> printer = config.open("Cannot intialise HP raster library");
    // The scratch files must be open before the job starts, because startJob() is handed the first
    // of them.
    if (!printer || OpenOutputDriverScratchFiles(object) != 0) return nullptr;
    auto job = RASTERJOB::startJob(*printer, object.job, config.options, *page, object.files.front().get());
    return job ? std::make_unique<JobWriter>(std::move(config), std::move(job)) : nullptr;
}

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    // The job and its only side begin together, so lines can follow at once, and close() later
    // ends both.
    std::unique_ptr<JOBWRITER> writer = beginJob(object);
    return writer && writer->beginSide(object, JOBWRITER::FRONT) == 0 ? std::move(writer) : nullptr;
}

}  // namespace hpraster
