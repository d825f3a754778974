#include "plugins/drivers/epson_modules/emodule/common/engine.h"

#include "plugins/drivers/epson_modules/common/band.h"
#include "plugins/drivers/epson_modules/common/job.h"
#include "plugins/drivers/epson_modules/common/spooler.h"
#include "plugins/drivers/epson_modules/emodule/common/binding.h"
#include "plugins/drivers/epson_modules/emodule/common/records.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/raster/kernels.h"

using epson_modules::BAND;
using epson_modules::CFileSpooler;

namespace emodule {
namespace {

constexpr unsigned SAMPLES = 4;  // of a pixel, in every colour space

// An int is 0 or, after logging why, -1.
class CSallyDrv final : public PAGEWRITER {
public:
    CSallyDrv(const MODEL& model, const PAGE& page, MODULEPATHS paths, const OutputDriverObject& object)
        : records_(model, page, std::move(paths), object.job), spooler_(object.file_names.front()),
          band_(std::size_t(object.width) * SAMPLES * (page.bits / 8), object.height + page.skipped),
          width_(object.width), bits_(page.bits)
    {
    }
    ~CSallyDrv() override
    {
        spooler_.Abandon();  // An E-module has no call that gives up a page, only one that finishes it.
        Free();
    }

    int StartDoc();
    int StartPage();
    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override;
    int close(OutputDriverObject&) override;

private:
    int writeBand();
    int EndPage();
    int Free();  // the result is the module's status

    RECORDS records_;
    CFileSpooler spooler_;
    CSallyDLL module_;
    BAND band_;
    const unsigned width_, bits_;
    void* job_ = nullptr;
    bool job_open_ = false, page_open_ = false;
};

int CSallyDrv::StartDoc()
{
    const std::lock_guard lock(epson_modules::epsonhtm_mutex);
    if (module_.Load(records_.paths.modules.front()) != 0) return -1;
    records_.option.write = CFileSpooler::CallBackFileWriter;
    records_.option.context = &spooler_;
    const int status = module_.InitJob(job_, records_.job, records_.option);
    job_open_ = status == 0;
    if (!job_open_) KXLOG(LOG_LEVEL_ERROR, "Failed InitJob() error = %d", status);
    return job_open_ ? 0 : -1;
}

int CSallyDrv::StartPage()
{
    const int status = module_.InitPage(job_, records_.page);
    page_open_ = status == 0;
    if (!page_open_) KXLOG(LOG_LEVEL_ERROR, "Failed InitPage(), error = %d", status);
    return page_open_ ? 0 : -1;
}

int CSallyDrv::writeLine(OutputDriverObject& object, const std::uint8_t* line)
{
    if (band_.pageIsComplete() || !page_open_) {
        KXLOG(LOG_LEVEL_ERROR, "attempted to write past end of job line = %u, line_in_band = %u", band_.linesTaken(),
              0u);
        return -1;
    }
    switch (object.colourspace) {
    case CS_BLACK: epson_modules::blackLineToRGBA(line, band_.row(), width_, bits_); break;
    case CS_RGB: KX_interleavedLineToRGBA(line, band_.row(), width_, 1, bits_); break;
    default: KX_interleavedLineToPixel(line, band_.row(), width_, 1, SAMPLES, bits_);
    }
    return band_.addRow() ? writeBand() : 0;
}

int CSallyDrv::writeBand()
{
    const auto top = std::int32_t(band_.top()), bottom = std::int32_t(band_.bottom()), width = std::int32_t(width_);
    _RECT on_page{0, top, width, bottom};
    if (records_.job.modeFlags & MODE_ESCP3) {
        band_.clearRest();
        on_page.bottom = top + std::int32_t(BAND::HEIGHT);
    }
    const int status = module_.BandOut(job_, {0, 0, width, bottom - top},
                                       {.bytesPerLine = band_.bytesPerLine(), .data = band_.data()}, on_page);
    if (status != 0) KXLOG(LOG_LEVEL_ERROR, "Error %d while writing band for scanline %u", status, band_.bottom() - 1);
    return status == 0 ? 0 : -1;
}

int CSallyDrv::EndPage()
{
    if (!page_open_) return -1;
    const int status = module_.TerminatePageEx(job_);
    page_open_ = status != 0;
    if (page_open_) KXLOG(LOG_LEVEL_ERROR, "Failed TerminatePage(), error = %d", status);
    return page_open_ ? -1 : 0;
}

int CSallyDrv::Free()
{
    if (std::exchange(page_open_, false)) module_.TerminatePageEx(job_);
    return std::exchange(job_open_, false) ? module_.DestroyJob(job_) : 0;
}

int CSallyDrv::close(OutputDriverObject&)
{
    const int page_result = EndPage();
    const int job_status = Free();
    if (job_status != 0) KXLOG(LOG_LEVEL_ERROR, "Failed DestroyJob(), error = %d", job_status);
    const int file_result = spooler_.Close();
    return page_result == 0 && job_status == 0 && file_result == 0 ? 0 : -1;
}

int skipLines(PAGEWRITER& writer, OutputDriverObject& object, unsigned lines)
{
    const std::vector<std::uint8_t> white(object.bytes_per_line, fillcharFromColourspace(object.colourspace));
    for (unsigned line = 0; line < lines; ++line)
        if (writer.writeLine(object, white.data()) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "Error writing scanline %u", line);
            return -1;
        }
    return 0;
}

}  // namespace

std::unique_ptr<PAGEWRITER> startPage(const MODEL& model, OutputDriverObject& object)
{
    const std::optional<PAGE> page = layOutPage(model, object);
    if (!page) return nullptr;
    if (model.abwp_needs_rgb && (page->config.printmode.flags & MODE_BLACK_AND_WHITE) && !page->rgb) {
        KXLOG(LOG_LEVEL_ERROR, "Advanced Black and White mode is only supported in RGB colourspaces");
        return nullptr;
    }
    const std::string address = model.media_folder ? epson_modules::printerAddressOf(object.job) : "";
    std::optional<MODULEPATHS> paths = setupHTMPluginPaths(model, page->config.settings, page->rgb, address);
    if (!paths) return nullptr;
    auto engine = std::make_unique<CSallyDrv>(model, *page, std::move(*paths), object);
    if (engine->StartDoc() != 0 || engine->StartPage() != 0 || skipLines(*engine, object, page->skipped) != 0)
        return nullptr;
    return engine;
}

}  // namespace emodule
