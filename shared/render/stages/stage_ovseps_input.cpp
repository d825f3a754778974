#include "kxlib/colour/icc.h"
#include "kxlib/draw/checkchart.h"
#include "kxlib/draw/displaylist.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/units.h"
#include "shared/render/colour/check_chart.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/previews/preview.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

namespace {

// Bleed with crop marks and a slightly larger paper are cut off on purpose, and so is what somebody has placed left of
// its sheet or above it. What loses more would mostly spoil paper, and so does whatever a roll cuts off: a panel costs
// more than a release.
bool isSpoilt(const DISPLAYLIST& list, const DISPLAYITEM& page)
{
    constexpr double on_purpose = 40 / 25.4;  // both edges
    const CUTSHEET& sheet = list.sheet;
    if (sheet.roll_width > 0) return KXDisplayListIsCutOff(list, page);
    if (page.pagesetup.image_x < 0 || page.pagesetup.image_y < 0) return false;
    const double lost = std::max(sheet.across.lost(page.x, page.width, list.x_resolution),
                                 sheet.down.lost(page.y, page.height, list.y_resolution));
    return lost > on_purpose;
}

// A page that would be spoilt gets a reason to wait, unless somebody has released it.
void warnOfSheet(const DISPLAYLIST& list, KXJOB& job)
{
    const SHEETEXTENT &across = list.sheet.across, &down = list.sheet.down;
    const double x_dpi = list.x_resolution, y_dpi = list.y_resolution;
    const RIPJOBPAGE* const imaged = imagedPageOf(job);
    if (imaged && imaged->flags & PAGEFLAG_CUT_BY_FRAME && !(job.flags2 & JOB2_CUT_OFF))
        job.waits_for = "its template shows only the middle of the page: release it to print it so, or cancel it, and "
                        "print its file once more with other frames";
    const auto mm = [](double inches) { return std::lround(InchesToMillimetres(inches)); };
    for (const DISPLAYITEM& item : list.items) {
        if (!KXDisplayListIsCutOff(list, item)) continue;
        const bool is_logo = item.kind == DISPLAYITEM::LOGO_PICTURE;
        const PICTURESIZE whole{item.width / x_dpi, item.height / y_dpi},
            printed = KXDisplayListPrintedSize(list, item);
        const bool fits_turned = !is_logo && list.sheet.turns(whole.width, whole.height);
        const char* const paper = list.sheet.roll_width > 0 ? "roll" : "sheet";
        KXLOG(LOG_LEVEL_WARNING,
              "The %s of job %s reaches beyond the %s: of %ld x %ld mm only %ld x %ld mm fit. Make it smaller%s",
              is_logo ? "logo" : "page", item.job.name.c_str(), paper, mm(whole.width), mm(whole.height),
              mm(printed.width), mm(printed.height),
              is_logo || isDraxelNestedKXJOB(item.job) ? ""  // a template's sheet is neither turned nor cropped
              : fits_turned                            ? ", or turn it"
              : list.sheet.roll_width > 0              ? ", or print it in strips"
                                                       : ", choose a larger sheet, or print it in strips");
        if (is_logo || job.flags2 & JOB2_CUT_OFF || !isSpoilt(list, item)) continue;
        char reason[250];
        std::snprintf(
            reason, sizeof reason,
            "only %ld x %ld of %ld x %ld mm fit on the %s: release it to print it so%s, or move it to another "
            "page set-up",
            mm(printed.width), mm(printed.height), mm(whole.width), mm(whole.height), paper,
            list.sheet.roll_width > 0 ? ", or once its media set-up names a wider roll" : "");
        job.waits_for = reason;
    }
    const DISPLAYITEM& page = list.items.front();
    if (across.lacksBleed(page.width, x_dpi) || down.lacksBleed(page.height, y_dpi))
        KXLOG(LOG_LEVEL_WARNING,
              "Job %s may get white edges: it is as large as its sheet, and would have to be larger to reach beyond it",
              page.job.name.c_str());
}

class ComposedPage final : public ORDEREDSTAGE {
public:
    explicit ComposedPage(KXJOB& job) : job_(job) {}

    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF& output, unsigned line) override
    {
        return KXDisplayListReadScanline(list, output, line);
    }
    int ReadBlock(const SCANLINEBUF&, SCANLINEBUF& output, unsigned first) override
    {
        return KXDisplayListReadScanline(list, output, first);
    }
    int PostPage() override
    {
        warnOfSheet(list, job_);
        return 0;
    }

    DISPLAYLIST list;

private:
    KXJOB& job_;
};

// The colour-space stage draws a chart of L*a*b* colours below its page. A job that is that chart has nothing above it.
class NoPage final : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF& output, unsigned) override
    {
        scanlinebufClear(output);
        return 0;
    }
};

// The frames of a Draxel sheet have passed the colour stage; those for screen printing keep the document's plates.
bool holdsPrinterInks(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return isDraxelNestedKXJOB(job) && !(pagesetup.options2 & OPTION2_SCREENPRINT);
}

SPOTHANDLING spotsOf(const KXJOB& job, const PAGESETUP& pagesetup)
{
    if (hasPlatesOfItsOwn(job, pagesetup) || pagesetup.options2 & OPTION2_SCREENPRINT) return PLATES_KEPT;
    const bool kept = isDraxelNestedKXJOB(job) || isDraxelScreenprintSJOB(job) || isCalcheckChart(job) ||
                      pagesetup.colourspace == CS_RGB;
    return kept ? SPOTS_KEPT : SPOTS_PAINTED;
}

// Each ink by itself can be inverted for its film alone. On one sheet they would nearly all lie on each other.
bool isInvertedAsLight(const RIPJOBPAGE& page, const KXJOB& job, SPOTHANDLING handling)
{
    if (handling == PLATES_KEPT || isDraxelScreenprintSJOB(job)) return false;
    const auto file = OVIMG_Open(page.files.front().path);
    if (!file || OVIMG_Header(*file).bits < 8) return false;
    const SERVER_COLOURSPACE space = colourspaceFromOVIMGImagetype(OVIMG_Header(*file).image_type);
    return space == CS_CMYK || space == CS_SEPARATIONS || space == CS_RGB_SEPARATIONS;
}

DISPLAYITEM& addItem(DISPLAYLIST& list, const KXJOB& job, const PAGESETUP& pagesetup)
{
    DISPLAYITEM& item = list.items.emplace_back();
    item.job = job;
    item.job.inputfilter_key = {};
    item.pagesetup = pagesetup;
    item.pagesetup.screening_method = 0;
    return item;
}

void addLogo(DISPLAYLIST& list, const KXJOB& job, const PAGESETUP& pagesetup)
{
    const RIPJOBPAGE* const page = imagedPageOf(job);
    DISPLAYITEM& item = addItem(list, job, pagesetup);
    item.kind = DISPLAYITEM::LOGO_PICTURE;
    if (!page || !(page->flags & PAGEFLAG_LOOK_NOTED)) return;
    item.mirrored = pagesetup.options1 & OPTION1_MIRROR;
    item.negative = pagesetup.options1 & OPTION1_NEGATIVE;
}

int addImagedPage(DISPLAYLIST& list, const KXJOB& job, const PAGESETUP& pagesetup)
{
    const RIPJOBPAGE* const page = imagedPageOf(job);
    if (!page) {
        KXLOG(LOG_LEVEL_ERROR, "job %s contains no imaged pages", job.name.c_str());
        return -1;
    }
    if (!job.draxel_frame) list.sheet = cutSheetOf(job);  // the frames of a template lie somewhere on theirs
    // A place that was chosen counts from the margins, and a chart needs the room below its page.
    if (pagesetup.image_x != 0 || pagesetup.image_y != 0 || pagesetup.options2 & OPTION2_CALCHECK_CHART)
        list.sheet.across.centred = list.sheet.down.centred = false;
    DISPLAYITEM& item = addItem(list, job, pagesetup);
    // A roll doesn't turn the sheet of a template.
    if (list.sheet.roll_width > 0 && isDraxelNestedKXJOB(job)) setRotation(item.pagesetup, ROTATION_0);
    // What imaging has scaled already is not scaled again.
    item.pagesetup.x_scale = scaleOf(pagesetup).x / (page->x_scale > 0 ? page->x_scale : 1);
    item.pagesetup.y_scale = scaleOf(pagesetup).y / (page->y_scale > 0 ? page->y_scale : 1);
    item.pagesetup.x_factor = item.pagesetup.y_factor = 1;
    // Scales that differ by a little are for a paper that shrinks or is fed so. Others stretch the picture.
    const double stretch = scaleOf(pagesetup).y / scaleOf(pagesetup).x;
    const bool has_size = pagesetup.image_width > 0 || pagesetup.image_height > 0;
    if (list.sheet.roll_width > 0 && !has_size && std::abs(stretch - 1) < 0.1) item.paper_stretch = stretch;
    // Nor is it mirrored or inverted again. Pages of earlier versions don't say how they look, and print as they are.
    const bool noted = page->flags & PAGEFLAG_LOOK_NOTED;
    const unsigned missing = noted ? page->flags ^ lookOf(pagesetup) : 0;
    item.mirrored = missing & PAGEFLAG_MIRRORED;
    if (noted && !isDraxelNestedKXJOB(job)) {  // a sheet is blank between its pages
        item.negative = missing & PAGEFLAG_NEGATIVE;
        if (pagesetup.options1 & OPTION1_NEGATIVE && isInvertedAsLight(*page, job, list.spots)) {
            item.negative = !item.negative;  // as the document has it
            list.spots = NEGATIVE_MADE;
        }
    }
    if (!(pagesetup.options2 & OPTION2_TRIM || page->flags & PAGEFLAG_TRIMMED))
        item.crop = {pagesetup.crop_left, pagesetup.crop_top, pagesetup.crop_right, pagesetup.crop_bottom};
    if (item.pagesetup.output_profile.empty())  // as the colour stage, and as nodes are told
        item.pagesetup.output_profile =
            usualOutputProfile(pagesetup.colourspace, KXGetSystemSettings().value_or(SYSTEMSETTINGS()));
    // their plates stand where the printer has them
    if (holdsPrinterInks(job, pagesetup)) item.pagesetup.device_spots.clear();
    item.open = ovsepsInput_InputFilterOpen;
    item.getNextPageInfo = ovsepsInput_InputFilterGetNextPageInfo;
    item.readScanline = ovsepsInput_InputFilterReadScanline;
    item.close = ovsepsInput_InputFilterClose;
    return 0;
}

void addChart(DISPLAYLIST& list, const KXJOB& job, const PAGESETUP& pagesetup)
{
    DISPLAYITEM& item = addItem(list, job, pagesetup);
    item.pagesetup.image_x = item.pagesetup.image_y = 0;
    item.open = calcheckChart_InputFilterOpen;
    item.getNextPageInfo = calcheckChart_InputFilterGetNextPageInfo;
    item.readScanline = calcheckChart_InputFilterReadScanline;
    item.close = calcheckChart_InputFilterClose;
}

// The icon that stands for a job without an imaged page.
void giveChartPreview(KXJOB& job)
{
    const char* const icon = "lib/icons/internal.ov";
    std::error_code ignored;
    if (!job.imaged_preview.empty() || !std::filesystem::exists(icon, ignored)) return;
    if (KX_CopyFile(icon, newThumbnail(job, false))) job.imaged_preview.clear();
}

void listRenderedPage(KXJOB& job, const RENDEROBJECT& stage)
{
    RIPJOBPAGE& page = job.output_pages.emplace_back(pageOfStage(stage, PAGE_RENDERED_INFO));
    page.page_number = stage.page_sequence;
    page.colours = stage.colours;
    if (page.colours.empty()) return;
    PAGEFILE& file = page.files.emplace_back();
    for (const CMYKCOLOUR& colour : page.colours) file.plates.push_back({colour.channel, colour.channel});
}

// Channels and colours, as the display list found them.
int describeColours(ComposedPage& stage)
{
    const DISPLAYLIST& list = stage.list;
    const DISPLAYITEM& main = list.items.front();
    static_cast<PAGECOLOURS&>(stage) = list.colours;
    const std::vector<unsigned>& bits = main.page.bits;
    const bool screened = list.format.bits < 8;  // its planes are bits of the plates
    stage.colour_channels = screened ? static_cast<unsigned>(bits.size()) : scanlinebufColours(list.format);
    stage.channels = stage.colour_channels + scanlinebufHaveAlpha(list.format);
    const bool one_plate = stage.colours.size() == 1 && stage.colourspace == CS_SEPARATIONS;
    stage.separation_type = one_plate ? main.separation_type : static_cast<unsigned>(SEP_NONE);
    for (std::size_t i = 1; i < bits.size(); ++i)
        if (bits[i] != bits[0]) {
            KXLOG(LOG_LEVEL_ERROR, "All planes must have the same bpp, plate 0 = %u bpp, plate %u = %u bpp", bits[0],
                  static_cast<unsigned>(i), bits[i]);
            return -1;
        }
    return 0;
}

std::unique_ptr<RENDEROBJECT> noPage(const RENDEROBJECT& source, const PAGESETUP& pagesetup)
{
    auto none = std::make_unique<NoPage>();
    CopyRenderPipelineParameters(*none, source);
    none->width = none->height = none->output.width = 1;
    none->x_resolution = pagesetup.x_resolution;
    none->y_resolution = pagesetup.y_resolution;
    none->colourspace = none->output.colourspace = CS_CMYK;
    none->channels = none->colour_channels = none->output.channels = 4;
    return none;
}

int compose(ComposedPage& stage, KXJOB& job, const PAGESETUP& pagesetup)
{
    DISPLAYLIST& list = stage.list;
    list.x_resolution = pagesetup.x_resolution;
    list.y_resolution = pagesetup.y_resolution;
    list.abort = stage.abort_flag;
    list.spots = spotsOf(job, pagesetup);
    if (isCalcheckChart(job)) addChart(list, job, pagesetup);
    else if (addImagedPage(list, job, pagesetup)) return -1;
    if (pagesetup.options2 & OPTION2_LOGO && pagesetup.logo) addLogo(list, job, pagesetup);
    if (KXDisplayListInit(list, stage.colourspace_paper_profile ? &*stage.colourspace_paper_profile : nullptr))
        return -1;
    if (list.format.width && list.height) return 0;
    warnOfSheet(list, job);
    KXLOG(LOG_LEVEL_ERROR, "%s", list.format.width ? "Zero height page aborted" : "Zero width page aborted");
    return -1;
}

// Drivers that generate white or varnish must not lay it on the bare board around the page and its logo.
void showBoard(DISPLAYLIST& list, PAGESETUP& pagesetup)
{
    if (list.filled || scanlinebufHaveAlpha(list.format)) return;
    const auto printer = GetPaperProfileForPagesetup(pagesetup);
    if (!printer || std::ranges::none_of(printer->bands, isCoating, &PAPERPROFILEBAND::band_type)) return;
    list.format.flags |= SCANLINE_ALPHA;
    ++list.format.channels;
}

int describePage(ComposedPage& stage, const KXJOB& job, PAGESETUP& pagesetup)
{
    DISPLAYLIST& list = stage.list;
    DISPLAYITEM& main = list.items.front();
    showBoard(list, pagesetup);
    stage.output = list.format;
    stage.width = list.format.width;
    stage.height = list.height;
    stage.x_resolution = list.x_resolution;
    stage.y_resolution = list.y_resolution;
    stage.input_page = &main.page;
    stage.placement = {.x_offset = static_cast<double>(main.x - list.left),
                       .y_offset = static_cast<double>(main.y - list.top),
                       .x_extent = main.page.width / list.x_resolution,
                       .y_extent = main.page.height / list.y_resolution,
                       .crop_left = main.crop[0],
                       .crop_right = main.crop[2],
                       .crop_top = main.crop[1],
                       .crop_bottom = main.crop[3]};
    if (describeColours(stage)) return -1;
    if (holdsPrinterInks(job, pagesetup)) {
        const auto driver = CreatePrinterDriverObject(pagesetup);
        if (!driver ||
            !(stage.paper_profile = paperProfileOfPlates(*driver, pagesetup, list.format.bits, stage.colours)))
            return -1;
        stage.intent = main.page.intent;
    }
    if (stage.icc_profile) main.page.icc_profile_name = iccDescription(*stage.icc_profile);
    return 0;
}

}  // namespace

STAGE_INIT(ovsepsInputInit)
{
    auto stage = std::make_unique<ComposedPage>(job);
    CopyRenderPipelineParameters(*stage, producer);
    if (earlier) return stage;  // an imaged page has exactly one page
    stage->page_sequence = 1;
    if (!job.copies) job.copies = std::max(1u, pagesetup.copies);
    stage->copies = job.copies;
    if ((pagesetup.colourspace == CS_CMYKNCOLOUR || pagesetup.colourspace == CS_NCOLOUR) &&
        !(stage->colourspace_paper_profile = getColourspacePaperProfileForPagesetup(pagesetup))) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to retrieve paperprofile for CMYK+Ncolour colourspace");
        return nullptr;
    }

    // The colour-space stage draws a chart below a page. One of device colours that stands alone is a page itself.
    std::optional<CALCHECKCHART> chart;
    if (isCalcheckChart(job)) {
        if (!(chart = chartOf(job, pagesetup))) return nullptr;
        if (!(chart->flags & CALCHECK_DEVICE_COLOURS)) {
            giveChartPreview(job);
            return noPage(*stage, pagesetup);
        }
    }
    if (compose(*stage, job, pagesetup) || describePage(*stage, job, pagesetup)) return nullptr;
    if (chart) listChart(job, pagesetup, *stage, std::move(*chart), {.width = stage->width, .height = stage->height});
    listRenderedPage(job, *stage);
    return stage;
}
