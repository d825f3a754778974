#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/raster/on_paper.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/stages.h"

#include <algorithm>

namespace {

// The page to print stands in the job from Init on, with the names of the driver's files: should the server be killed,
// the next run finds them.
class PrinterStage final : public ORDEREDSTAGE {
public:
    explicit PrinterStage(KXJOB& job) : job_(job) {}
    ~PrinterStage() override
    {
        if (listed_) removePage();
    }

    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned line) override
    {
        SCRATCH scratch;
        return write(onPaper(input, scratch), line);
    }

    int PostPage() override
    {
        removePage();
        listed_ = false;
        if (OutputDriverUpdateKXJOB(*driver_->object, job_) < 0) return -1;
        DestroyOutputDriverObject(std::move(driver_->object), false);
        if (RIPJOBPAGE* const page = KXFindRipJobPageOfType(job_.output_pages, PAGE_PRINT))
            describeRenderedPage(*page, *this, job_);
        return 0;
    }

    bool open(PAGESETUP& pagesetup, PrinterStage* earlier)
    {
        driver_ = earlier ? std::move(earlier->driver_) : CreatePrinterDriverObject(pagesetup);
        if (!driver_) return false;
        const auto profile =
            paper_profile ? paper_profile : GetPaperProfileFromOutputDriver(*driver_, pagesetup, input.bits);
        if (!profile) return false;
        // Not the stage's: a template's sheet comes as plates, from which drivers can't tell the inks of its pages.
        driver_->object = CreateOutputDriverObject(*profile, pagesetup, job_, width, height, pagesetup.colourspace,
                                                   x_resolution, y_resolution, intent,
                                                   driver_->OutputDriverGetImagingModel(), driver_->info->extension);
        if (!driver_->object) {
            KXLOG(LOG_LEVEL_ERROR, "Failed to create driver object");
            return false;
        }
        SCANLINEBUF line = input;
        line.channels -= scanlinebufHaveAlpha(line);
        if (line.bytes_per_line() != driver_->object->bytes_per_line) {
            KXLOG(LOG_LEVEL_ERROR, "The printer driver takes lines of %u bytes, the page has %u",
                  driver_->object->bytes_per_line, static_cast<unsigned>(line.bytes_per_line()));
            return false;
        }
        if (driver_->OutputDriverInit(*driver_->object)) {
            KXLOG(LOG_LEVEL_ERROR, "printer plugin failed to initialise");
            return false;
        }
        listPage();
        return true;
    }

private:
    int write(const SCANLINEBUF& line, unsigned number)
    {
        if (driver_->OutputDriverWriteScanline(*driver_->object, line.pixels)) return -1;
        if (number + 1 < height) return 0;
        if (driver_->OutputDriverClose(*driver_->object)) return -1;
        driver_->cleanup();
        return 0;
    }

    void listPage()
    {
        RIPJOBPAGE page = pageOfStage(*this, PAGE_PRINT);
        page.intent = intent;
        for (const std::string& name : driver_->object->file_names) page.files.push_back({.path = name});
        describeRenderedPage(page, *this, job_);
        job_.output_pages.push_back(std::move(page));
        listed_ = true;
    }
    void removePage()
    {
        const auto page = std::ranges::find(job_.output_pages, PAGE_PRINT, &RIPJOBPAGE::type);
        if (page != job_.output_pages.end()) job_.output_pages.erase(page);
    }

    KXJOB& job_;
    std::unique_ptr<PRINTERDRIVEROBJECT> driver_;
    bool listed_ = false;
};

}  // namespace

STAGE_INIT(printerInit)
{
    auto stage = std::make_unique<PrinterStage>(job);
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    return stage->open(pagesetup, static_cast<PrinterStage*>(earlier.get())) ? std::move(stage) : nullptr;
}
