/*
 * Feeds a pipeline with the lines of an already imaged page by wrapping the job in a display list
 * of one item and letting that list compose each line. The init function fills the list, has
 * KXDisplayListInit settle format and height, then copies these results into the stage, so later
 * stages see the composed size. Both read methods draw on this same list.
 */
#include "kxlib/draw/displaylist.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "shared/render/stages.h"

#include <algorithm>

namespace {

class ComposedPage final : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF& output, unsigned line) override { return KXDisplayListReadScanline(list, output, line); }
    int ReadBlock(const SCANLINEBUF&, SCANLINEBUF& output, unsigned first) override { return KXDisplayListReadScanline(list, output, first); }

    DISPLAYLIST list;
};

}   // namespace

STAGE_INIT(ovsepsInputInit)
{
    auto stage = std::make_unique<ComposedPage>();
    CopyRenderPipelineParameters(*stage, producer);
    if (earlier) return stage;           // an imaged page has exactly one page

    const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!imaged || imaged->files.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "job %s contains no imaged pages", job.name.c_str());
        return nullptr;
    }
    DISPLAYLIST& list = stage->list;
    list.x_resolution = pagesetup.x_resolution;
    list.y_resolution = pagesetup.y_resolution;
    list.abort = stage->abort_flag;
    // The stage keeps a pointer to this item's page in input_page, so the item has to stay in
    // place while the stage lives.
    DISPLAYITEM& item = list.items.emplace_back();
    item.job = job;
    item.pagesetup = pagesetup;
    item.open = ovsepsInput_InputFilterOpen;
    item.getNextPageInfo = ovsepsInput_InputFilterGetNextPageInfo;
    item.readScanline = ovsepsInput_InputFilterReadScanline;
    item.close = ovsepsInput_InputFilterClose;
    // Needs the resolutions and the four callbacks set above; the format and height tested next
    // are its result.
    if (KXDisplayListInit(list, nullptr)) return nullptr;
    if (!list.format.width || !list.height) {
        KXLOG(LOG_LEVEL_ERROR, "%s", list.format.width ? "Zero height page aborted" : "Zero width page aborted");
        return nullptr;
    }

    stage->output = list.format;
    stage->width = list.format.width;
    stage->height = list.height;
    stage->x_resolution = list.x_resolution;
    stage->y_resolution = list.y_resolution;
    stage->colourspace = list.format.colourspace;
    stage->channels = list.format.channels;
    // Alpha counts as a channel but not as a colour: 5 channels with alpha leave 4 colours.
    stage->colour_channels = list.format.channels - scanlinebufHaveAlpha(list.format);
    stage->colours = item.page.colours;
    stage->input_page = &item.page;
    stage->page_sequence = 1;
    if (item.page.flags & PAGEFLAG_ICC_EMBEDDED) stage->flags |= RENDER_EMBEDDED_PROFILE;
    // Zero copies in the job means that the page setup decides, with one as the least. A job that
    // asks for 3 keeps 3.
    if (!job.copies) job.copies = std::max(1u, pagesetup.copies);
    stage->copies = job.copies;
    return stage;
}
