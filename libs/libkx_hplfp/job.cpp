/*
 * Feeds the rows of a job to the SDK, which packs them into the job's sink. PACKEDJOB keeps the
 * order of the steps: `select` picks the print mode and media source, `adopt` and `begun` take
 * over a packer, and then rows are collected in one buffer while the SDK packs the other. PRINTJOB
 * decides how the packing calls run: one after the other in the background and with a time limit,
 * so that one that hangs fails the job instead of holding it up for good. An error in such a call
 * may therefore show up only at a later line.
 */
#include "libs/libkx_hplfp/job.h"

#include "kxlib/log/log.h"
#include "kxlib/threads/makers.h"
#include "libs/hp_common/options.h"

namespace hplfp {
namespace {

constexpr unsigned lines_per_band = 8;
constexpr std::size_t bytes_at_once = 4 << 20;  // of rows; a call for each band would cost more than its packing

}  // namespace

int PACKEDJOB::select(const JOBSETUP& setup)
{
    printer_ = HPLFPSDKlib::openForJob(&setup.options, setup.model, setup.address);
    if (!printer_) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot intialise HP LFP library");
        return -1;
    }
    USERGUI options = withPaper(*printer_, setup.options);
    hp::warnOfGonePrintmode(setup.options, options, PAPER_TYPE, PRINT_MODE);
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
    // An x of 0 means that the pages will follow the print mode. Pages that were drawn earlier
    // have a fixed resolution, which must then match exactly.
    if (setup.resolution.x > 0 && setup.resolution != mode->resolution) {
        hp::refuseResolution(setup.resolution, mode->resolution);
        return -1;
    }
    // Every check has passed by now, so a refused setup leaves no half-made selection behind.
    selection_ = {std::move(options), std::move(*mode), std::move(*source), setup.numbers};
    name_ = setup.name;
    colourspace_ = setup.colourspace;
    return 0;
}

HPLFPSDK::IPacker::IJobSettings* PACKEDJOB::adopt(HPLFPSDK::IPacker& packer, std::function<void(const DEVICE&)> discard)
{
    // Stored before anything can fail, so that `takeEnd` also gives back a packer that had no job
    // settings to offer.
    packer_ = &packer;
    discard_ = std::move(discard);
    auto* const settings = packer.getJobSettingsContainer();
    if (settings) fillJobSettings(*settings, printer_->capabilities(), selection_.options, name_);
    else KXLOG(LOG_LEVEL_ERROR, "Failed to create job settings object");
    return settings;
}

int PACKEDJOB::begun(unsigned new_job_result)
{
    // A job that the SDK refused isn't running, so `takeEnd` then discards its packer without
    // cancelling.
    running_ = !failed(new_job_result, "while trying to start a new job");
    return running_ ? 0 : -1;
}

std::function<void()> PACKEDJOB::takeEnd()
{
    // The members are emptied as they move into the closure, so a second call finds nothing to
    // end. The closure shares ownership of the printer, because it may run on another thread after
    // the job is gone and needs the device until the packer is discarded.
    if (!packer_) return {};
    return [printer = printer_, packer = std::exchange(packer_, nullptr), discard = std::exchange(discard_, {}),
            running = std::exchange(running_, false)] {
        if (running) packer->jobCancel();  // it may have to tell the printer, for which other printers don't wait
        const std::lock_guard lock(hpLFPSDKlibMutex());
        discard(printer->device());
    };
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
    const std::size_t bytes_per_band = lines_per_band * page.converter.bytesPerRow();
    // Whole bands only, so that just the last band of a page can be short. Rows of 30000 bytes
    // make bands of 240000, of which 17 fit into 4 MiB: 136 rows are collected for a call. If even
    // one band is larger than that, it goes alone.
    page.most_rows = unsigned(std::max<std::size_t>(bytes_at_once / bytes_per_band, 1)) * lines_per_band;
    for (auto* const rows : {&page.rows, &page.rows_in_work})
        *rows = std::make_shared<std::vector<std::uint8_t>>(std::min(page.most_rows, height) *
                                                            page.converter.bytesPerRow());
    // Shared with the packing calls, which may still count after the job has given up on them.
    page.rows_packed = std::make_shared<std::atomic<unsigned>>(0);

    auto* const settings = packer_->getPageSettingsContainer();
    if (!settings) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to create job settings object");
        return -1;
    }
    if (fillPageSettings(*settings, printer_->capabilities(), selection_, page.width, height) != 0) return -1;
    if (failed(packer_->addPage(settings, &page.id), "while adding new page")) return -1;
    // Set last, so that a page which the SDK refused never becomes the one that lines go to.
    page_ = std::move(page);
    return 0;
}

int PACKEDJOB::passRows(PAGE& page)
{
    const auto bytes_per_row = unsigned(page.converter.bytesPerRow());
    // The call holds copies and shared pointers but no reference to the page, as it can outlast
    // both page and job.
    const auto add = [=, packer = packer_, id = page.id, rows = page.rows, count = page.rows_collected,
                      packed = page.rows_packed] {
        unsigned result = SDK_OK;
        for (unsigned row = 0; row < count && result == SDK_OK; row += lines_per_band) {
            // `fetch_add` gives the count before this band, which is the number of its first row:
            // 20 rows go as 8, 8 and 4, starting at 0, 8 and 16. The count rises before the SDK
            // gets the band, so an error in the second one is logged at scanline 16.
            const unsigned in_band = std::min(count - row, lines_per_band), first = packed->fetch_add(in_band);
            result = packer->addRasterData(id, bytes_per_row, in_band, first, rows->data() + row * bytes_per_row);
        }
        return result;
    };
    page.rows_collected = 0;
    // The buffer of the previous call is the next to be filled. This works only because
    // `packBehind` waits for that call to end before it begins the new one, and so before another
    // row is converted.
    std::swap(page.rows, page.rows_in_work);
    return checkPacked(packBehind(add));
}

int PACKEDJOB::checkPacked(unsigned result) const
{
    if (result == SDK_OK) return checkSink();
    KXLOG(LOG_LEVEL_ERROR, "%s while writing scanline %u", errcodeToString(result), page_->rows_packed->load());
    return -1;
}

int PACKEDJOB::writeScanline(const std::uint8_t* line)
{
    if (!page_ || page_->rows_written == page_->height) {
        KXLOG(LOG_LEVEL_ERROR, "A line lies outside the page");
        return -1;
    }
    PAGE& page = *page_;
    // This goes straight to the packer and not through `pack`, as no call is in work at a page's
    // first line: `endPage` has waited for those of the page before.
    if (page.rows_written == 0) {
        unsigned unused = 0;
        if (failed(packer_->startRasterKey(page.id, rasterConfigKey(), page.width, page.height, &unused),
                   "while starting raster"))
            return -1;
    }
    page.converter.convert(line, page.rows->data() + page.rows_collected * page.converter.bytesPerRow());
    ++page.rows_collected;
    ++page.rows_written;

    const bool last = page.rows_written == page.height;
    if ((last || page.rows_collected == page.most_rows) && passRows(page) != 0) return -1;
    if (!last) return 0;
    // The empty call just waits for the rows still being packed, so that their error is logged
    // with its scanline and not as one of ending the raster.
    if (checkPacked(pack([] { return unsigned{SDK_OK}; })) != 0) return -1;
    return failed(pack([packer = packer_, id = page.id] { return packer->endRaster(id); }), "while ending raster") ? -1
                                                                                                                   : 0;
}

int PACKEDJOB::endPage()
{
    if (!page_) {
        KXLOG(LOG_LEVEL_ERROR, "%s called with no active page", "endPage");
        return -1;
    }
    if (failed(pack([packer = packer_, id = page_->id] { return packer->endPage(id); }), "while ending page"))
        return -1;
    page_.reset();
    return checkSink();
}

int PACKEDJOB::endJob()
{
    if (!running_ || (page_ && endPage() != 0)) return -1;
    const unsigned result = pack([packer = packer_] { return packer->endJob(); });
    // Cleared even after an error, so that `takeEnd` doesn't cancel a job whose end was already
    // asked for.
    running_ = false;
    return checkSink() != 0 || failed(result, "while ending job") ? -1 : 0;
}

PRINTJOB::~PRINTJOB()
{
    // The packer got a bare pointer to the sink in `startJob`, so the closure holds a share in it:
    // should the call hang, the sink outlives the job. The base class's destructor would be too
    // late for this, as `calls_` and `file_` are gone by then.
    if (const std::function<void()> end = takeEnd()) calls_->finish([end, sink = file_] { end(); });
    file_->disconnect();
}

unsigned PRINTJOB::endOfCall()
{
    constexpr std::chrono::seconds longest_call(30);
    // Another call would have to wait behind the one that hangs, so this fails at once instead of
    // using up the time limit again.
    if (calls_->hangs()) return SDK_TIMEOUT;
    const std::shared_ptr<SDKCALLS::CALL> call = std::exchange(call_, nullptr);
    if (!call) return SDK_OK;
    // The result is read only after a wait that succeeded; otherwise the call might still be
    // writing it.
    return calls_->wait(*call, longest_call, stop_) ? *result_ : unsigned{SDK_TIMEOUT};
}

unsigned PRINTJOB::packBehind(const CALL& call)
{
    // An error of the earlier call comes back here, and the new one isn't begun.
    const unsigned before = endOfCall();
    if (before != SDK_OK) return before;
    // Each call gets a result of its own, so one that ends late can't overwrite that of another.
    result_ = std::make_shared<unsigned>(SDK_TIMEOUT);
    call_ = calls_->begin([call, result = result_] { *result = call(); });
    return SDK_OK;
}

unsigned PRINTJOB::pack(const CALL& call)
{
    const unsigned before = packBehind(call);
    return before == SDK_OK ? endOfCall() : before;
}

int PRINTJOB::checkSink() const
{
    if (!file_->failed()) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
    return -1;
}

std::unique_ptr<PRINTJOB> PRINTJOB::startJob(const JOBSETUP& setup, WRITER write)
{
    // From here on an early return destroys the job, and its destructor gives back what was taken
    // so far.
    std::unique_ptr<PRINTJOB> job(new PRINTJOB(std::move(write)));
    if (job->select(setup) != 0) return nullptr;
    const DEVICE& device = job->device();

    // The mutex is free again before each return below, as ~PRINTJOB may start a call that takes
    // it.
    std::unique_lock lock(hpLFPSDKlibMutex());
    HPLFPSDK::IJobPacker* const packer = device->createJobPackerUsingRasterConfiguration(job->rasterConfigKey());
    lock.unlock();
    if (!packer) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to create jobpacker object");
        return nullptr;
    }
    auto* const settings = job->adopt(*packer, [packer](const DEVICE& owner) { owner->discardJobPacker(packer); });
    if (!settings) return nullptr;

    lock.lock();
    const unsigned result = packer->newJob(settings, job->file_.get(), nullptr, nullptr);
    lock.unlock();
    return job->begun(result) == 0 ? std::move(job) : nullptr;
}

}  // namespace hplfp
