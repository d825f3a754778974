#include "libs/libkx_hplfp/job.h"

#include "kxlib/log/log.h"
#include "kxlib/threads/makers.h"

namespace hplfp {
namespace {

constexpr unsigned lines_per_band = 8;

}  // namespace

int PACKEDJOB::select(const JOBSETUP& setup)
{
    printer_ = HPLFPSDKlib::open(&setup.options, setup.model);
    if (!printer_) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot intialise HP LFP library");
        return -1;
    }
    USERGUI options = withPaper(*printer_, setup.options);
    auto mode = getPrintmode(*printer_, &options, setup.colourspace);
    if (!mode) {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine an appropriate printmode to use");
        return -1;
    }
    auto source = getMediasource(*printer_, &options);
    if (!source) return -1;
    if (setup.bits != mode->format.bits) {
        KXLOG(LOG_LEVEL_ERROR, "bpp mismatch %u is not equal to %u", setup.bits, mode->format.bits);
        return -1;
    }
    selection_ = {std::move(options), std::move(*mode), std::move(*source), setup.numbers};
    name_ = setup.name;
    colourspace_ = setup.colourspace;
    return 0;
}

HPLFPSDK::IPacker::IJobSettings* PACKEDJOB::adopt(HPLFPSDK::IPacker& packer, std::function<void()> discard)
{
    packer_ = &packer;
    discard_ = std::move(discard);
    auto* const settings = packer.getJobSettingsContainer();
    if (settings) fillJobSettings(*settings, printer_->capabilities(), selection_.options, name_);
    else KXLOG(LOG_LEVEL_ERROR, "Failed to create job settings object");
    return settings;
}

int PACKEDJOB::begun(unsigned new_job_result)
{
    running_ = !failed(new_job_result, "while trying to start a new job");
    return running_ ? 0 : -1;
}

void PACKEDJOB::abandon()
{
    if (!packer_) return;
    if (running_) packer_->jobCancel();  // it may have to tell the printer, for which other printers don't wait
    const std::lock_guard lock(hpLFPSDKlibMutex());
    discard_();
    packer_ = nullptr;
    running_ = false;
}

int PACKEDJOB::startPage(unsigned width, unsigned height)
{
    if (!running_) return -1;
    if (width == 0 || height == 0) {
        KXLOG(LOG_LEVEL_ERROR, "Page size parameters have not been set");
        return -1;
    }
    const hp::RASTERFORMAT& format = selection_.mode.format;
    auto converter = hp::ROWCONVERTER::create(format, colourspace_, width, "RGB");
    if (!converter) return -1;
    PAGE page{.width = format.outputWidth(width), .height = height, .converter = std::move(*converter)};
    page.band.resize(lines_per_band * page.converter.bytesPerRow());

    auto* const settings = packer_->getPageSettingsContainer();
    if (!settings) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to create job settings object");
        return -1;
    }
    if (fillPageSettings(*settings, printer_->capabilities(), selection_, page.width, height) != 0) return -1;
    if (failed(packer_->addPage(settings, &page.id), "while adding new page")) return -1;
    page_ = std::move(page);
    return 0;
}

int PACKEDJOB::passBand(PAGE& page)
{
    const unsigned rows = std::exchange(page.rows_in_band, 0);
    if (const unsigned result = packer_->addRasterData(page.id, unsigned(page.converter.bytesPerRow()), rows,
                                                       page.rows_written - rows, page.band.data())) {
        KXLOG(LOG_LEVEL_ERROR, "%s while writing scanline %u", errcodeToString(result), page.rows_written);
        return -1;
    }
    return checkSink();
}

int PACKEDJOB::writeScanline(const std::uint8_t* line)
{
    if (!page_ || page_->rows_written == page_->height) {
        KXLOG(LOG_LEVEL_ERROR, "A line lies outside the page");
        return -1;
    }
    PAGE& page = *page_;
    if (page.rows_written == 0) {
        unsigned unused = 0;
        if (failed(packer_->startRasterKey(page.id, rasterConfigKey(), page.width, page.height, &unused),
                   "while starting raster"))
            return -1;
    }
    page.converter.convert(line, page.band.data() + page.rows_in_band * page.converter.bytesPerRow());
    ++page.rows_in_band;
    ++page.rows_written;

    const bool last = page.rows_written == page.height;
    if ((last || page.rows_in_band == lines_per_band) && passBand(page) != 0) return -1;
    return last && failed(packer_->endRaster(page.id), "while ending raster") ? -1 : 0;
}

int PACKEDJOB::endPage()
{
    if (!page_) {
        KXLOG(LOG_LEVEL_ERROR, "%s called with no active page", "endPage");
        return -1;
    }
    if (failed(packer_->endPage(page_->id), "while ending page")) return -1;
    page_.reset();
    return checkSink();
}

int PACKEDJOB::endJob()
{
    if (!running_ || (page_ && endPage() != 0)) return -1;
    const unsigned result = packer_->endJob();
    running_ = false;
    abandon();
    return checkSink() != 0 || failed(result, "while ending job") ? -1 : 0;
}

int PRINTJOB::checkSink() const
{
    if (!file_.failed()) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    return -1;
}

std::unique_ptr<PRINTJOB> PRINTJOB::startJob(const JOBSETUP& setup, WRITER write)
{
    std::unique_ptr<PRINTJOB> job(new PRINTJOB(std::move(write)));
    if (job->select(setup) != 0) return nullptr;
    const DEVICE& device = job->device();

    std::unique_lock lock(hpLFPSDKlibMutex());
    HPLFPSDK::IJobPacker* const packer = device->createJobPackerUsingRasterConfiguration(job->rasterConfigKey());
    lock.unlock();
    if (!packer) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to create jobpacker object");
        return nullptr;
    }
    auto* const settings = job->adopt(*packer, [&device, packer] { device->discardJobPacker(packer); });
    if (!settings) return nullptr;

    lock.lock();
    const unsigned result = packer->newJob(settings, &job->file_, nullptr, nullptr);
    lock.unlock();
    return job->begun(result) == 0 ? std::move(job) : nullptr;
}

}  // namespace hplfp
