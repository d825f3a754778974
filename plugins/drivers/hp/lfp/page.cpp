// A page becomes a job of the SDK in a print file. A page whose chart the printer is to measure becomes an image
// instead: that job is made at delivery, while the SDK talks with the printer.

#include "kxlib/jobs/jobs.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/store.h"
#include "libs/libkx_hplfp/job.h"
#include "libs/libovserver/network.h"
#include "plugins/drivers/common/charts.h"
#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/hp/lfp/driver.h"

namespace hp_lfp {
namespace {

// Hands the result on, so that callers can return it directly. Lines are counted from 0 in the
// message.
int lineResult(int result, unsigned line)
{
    if (result != 0) KXLOG(LOG_LEVEL_ERROR, "Error writing scanline %u to file. Disk full?", line);
    return result;
}

// Feeds the lines to an SDK job, whose output comes back through a callback and goes to the
// scratch file. writeLine() and close() use job_ unchecked, so they may be called only after
// begin() has returned 0.
class PRINTPAGE final : public PAGEWRITER {
public:
    int begin(OutputDriverObject& object, const USERGUI& options)
    {
        if (OpenOutputDriverScratchFiles(object) != 0) return -1;
        // Holds this and a bare file pointer: the page must stay at its address, which moving its
        // unique_ptr doesn't change, and the object's file must stay open as long as the job can
        // write.
        const auto write = [this, file = object.files.front().get()](std::string_view bytes) {
            output_.bytes() += bytes;
            return output_.passOn(file);
        };
        job_ = hplfp::PRINTJOB::startJob({.model = modelOf(&options),
                                          .address = addressOfPrinterFor(object.pagesetup),
                                          .options = options,
                                          .name = object.job.name,
                                          .bits = object.bits_per_plane.at(0),
                                          .resolution = {object.x_resolution, object.y_resolution},
                                          .numbers = hp::rgbNumbersOf(object.pagesetup, object.job)},
                                         write);
        return job_ ? job_->startPage(object.width, object.height) : -1;
    }

    int writeLine(OutputDriverObject&, const std::uint8_t* line) override
    {
        return lineResult(job_->writeScanline(line), lines_++);
    }

    int close(OutputDriverObject& object) override
    {
        // The order matters: the page ends before the job, and the output is finished only when
        // neither can add to it. If either fails, finish() is skipped.
        return job_->endPage() == 0 && job_->endJob() == 0 ? output_.finish(object.files.front().get()) : -1;
    }

private:
    WRITEBEHIND output_;  // a job that is cancelled may still write
    // Declared after output_ so that it is destroyed first, while the buffer its callback fills
    // still exists.
    std::unique_ptr<hplfp::PRINTJOB> job_;
    unsigned lines_ = 0;
};

// Stores the lines in an image file, which sendPage() in chart.cpp reads back at delivery.
class CHARTPAGE final : public PAGEWRITER {
public:
    int begin(const OutputDriverObject& object)
    {
        OVIMGHEADER header = ovimgHeader(object.job, "Kelvaro Orvane version 9.1", object.width, object.height,
                                         object.x_resolution, object.y_resolution, false);
        header.compression = OVIMG_COMPRESS_NORMAL;
        header.mipmaps = false;
        // printAndMeasure() refuses an image of another type.
        header.image_type = OVIMG_TYPE_RGB;
        header.intent = object.intent;
        if (const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(object.job.output_pages, PAGE_IMAGED))
            header.page_number = imaged->page_number;
        image_ = OVIMG_Create(object.file_names.front(), header);
        if (!image_) KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", object.file_names.front().c_str());
        return image_ ? 0 : -1;
    }

    int writeLine(OutputDriverObject&, const std::uint8_t* line) override
    {
        // Taken once, so that the line written and the line named in the message are the same.
        const unsigned number = lines_++;
        return lineResult(OVIMG_WriteScanline(*image_, line, number), number);
    }

    int close(OutputDriverObject&) override { return OVIMG_Close(std::move(image_)); }

private:
    std::unique_ptr<OVIMG> image_;
    unsigned lines_ = 0;
};

}  // namespace

// Chooses the kind of page and starts it. Null means that the page can't be made; a page whose
// begin() fails is destroyed here and never reaches the caller.
std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    if (!takesColourspace(object.colourspace, std::array{CS_RGB})) return nullptr;
    if (object.planes < 3) {
        KXLOG(LOG_LEVEL_ERROR, "The paper profile has %u bands for 3 planes", object.planes);
        return nullptr;
    }
    const std::optional<USERGUI> options = KXGetDBFileUsingKey(object.driver_options_key);
    // An unset key is fine and leads to default options below. A set key that can't be loaded is
    // an error, as the page would otherwise come out with settings that nobody chose.
    if (!options && object.driver_options_key.isSet()) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load printer custom configuration");
        return nullptr;
    }

    // Both must hold, as only a series that measures charts has the delivery that turns the image
    // into a print. The options aren't passed on here: delivery looks them up again from the job.
    if (series.measures_charts && isMeasuredByPrinter(object.job)) {
        auto page = std::make_unique<CHARTPAGE>();
        return page->begin(object) == 0 ? std::move(page) : nullptr;
    }
    auto page = std::make_unique<PRINTPAGE>();
    return page->begin(object, options.value_or(USERGUI())) == 0 ? std::move(page) : nullptr;
}

}  // namespace hp_lfp
