// A contone printer with a list of resolutions. Its print file is its lines as they come, and it needs a kit: the file
// "kit" in the installation. A job named "thumbnails" also gets its imaged and its rendered preview as bitmap files.
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/output_driver.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/usergui/settings.h"

#include <filesystem>

// The scratch files connect the steps of a job. OutputDriverInit adds the extra ones and then
// opens them all, OutputDriverWriteScanline appends each line to the first, and OutputDriverClose
// fills the others by their position. The settings functions stand apart from this and pass stored
// settings through.
std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo()
{
    return OUTPUTDRIVERINFO{.display_name = "Heron 1300/1400",
                            .family = "raw",
                            .version = "1",
                            .extension = ".raw",
                            .flags = OUTPUTDRIVER_CUSTOM_DATA,
                            .x_resolutions = {8, 72, 144},
                            .colourspaces = {CS_RGB, CS_CMYK, CS_GREY, CS_BLACK, CS_NCOLOUR},
                            .y_resolutions = {8, 72, 72},
                            .models = {{"Heron 1300", 0}, {"Heron 1400", 1}},
                            .series_words = {"Heron"},
                            .model_option = 1};
}
int OutputDriverGetImagingModel() { return 1; }
int OutputDriverInit(OutputDriverObject& object)
{
    // The test is for a prefix, so "thumbnails 2" gets the bitmaps too. The order of the endings
    // must match the indexes in OutputDriverClose.
    if (object.job.name.starts_with("thumbnails"))
        for (const char* const ending : {".imaged", ".rendered"})
            if (AddOutputDriverScratchFile(object, object.job.name, ending) != 0) return -1;
    return OpenOutputDriverScratchFiles(object);
}
int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line)
{
    // With an item size of 1 fwrite returns the bytes written, so a short write gives -1.
    return std::fwrite(line, 1, object.bytes_per_line, object.files[0].get()) == object.bytes_per_line ? 0 : -1;
}
int OutputDriverClose(OutputDriverObject& object)
{
    // Index 0 is the print file, which is complete by now. Without extra files the loop does
    // nothing.
    for (std::size_t i = 1; i < object.files.size(); ++i) {
        const auto bitmap = previewToBMP(i == 1 ? object.job.imaged_preview : object.job.rendered_preview, 32, 32);
        if (bitmap.empty() || std::fwrite(bitmap.data(), bitmap.size(), 1, object.files[i].get()) != 1) return -1;
    }
    return 0;
}
void OutputDriverCleanup(void*) {}

std::optional<USERGUI> OutputDriverGetCustomData(int item_id)
{
    // The path is relative, so it depends on the directory in which the process runs.
    if (!std::filesystem::exists("kit")) {
        KXLOG(LOG_LEVEL_ERROR, "The Heron kit is missing");
        return std::nullopt;
    }
    // The id equals model_option above, and the choices have the order of models.
    const USERGUIGADGET model{.id = 1, .label = "Printer model", .choices = {"Heron 1300", "Heron 1400"}};
    return KXOutputDriverGetCustomData(item_id).value_or(USERGUI{.gadgets = {model}});
}
int OutputDriverPutCustomData(int item_id, USERGUI& options) { return KXOutputDriverPutCustomData(item_id, options); }
