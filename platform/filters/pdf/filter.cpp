// PDF and PostScript.

#include "document.h"
#include "ghostscript.h"
#include "postscript.h"

#include "filters/common/for_its_place.h"
#include "filters/common/job_file.h"
#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cerrno>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// ---- scratch directories -------------------------------------------------------------------------------------------

// A job's own directory. It is locked while the job lives, so the next start knows what a crash has left behind.
class JOBDIRECTORY {
public:
    JOBDIRECTORY()
    {
        for (int tries = 0; tries < 3; ++tries) {
            path_ = GetScratchDirectory(fs::absolute(KXGetVariables()->temp_dir).string() + "/drawing", ".job");
            lock_.reset(path_.empty() ? -1 : ::open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
            if (lock_ && LockFileNonBlocking_KX(lock_.get()) == 0) return;
            lock_.reset();
        }
    }
    ~JOBDIRECTORY()
    {
        std::error_code ignored;
        if (lock_) fs::remove_all(path_, ignored);
    }
    explicit operator bool() const { return bool(lock_); }
    const std::string& path() const { return path_; }

    // False: there is no such file. Throws when the disk doesn't take the link, since the job can't do without it.
    bool link(const std::string& target, const std::string& name) const
    {
        std::error_code error;
        const fs::path file = fs::canonical(target, error);
        if (error) return false;
        fs::create_symlink(file, path_ + "/" + name, error);
        KXNoteWriteError(error.value(), KXGetVariables()->temp_dir);
        if (error) throw fs::filesystem_error("Cannot draw the document", path_, error);
        return true;
    }

private:
    std::string path_;
    UniqueFd lock_;
};

void removeLeftDirectories()
{
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(KXGetVariables()->temp_dir, error)) {
        const std::string name = entry.path().filename();
        if (name.rfind("drawing_", 0) != 0 || entry.path().extension() != ".job") continue;
        const UniqueFd lock(::open(entry.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
        std::error_code ignored;
        if (lock && LockFileNonBlocking_KX(lock.get()) == 0) fs::remove_all(entry.path(), ignored);
    }
}

// ---- the reader ----------------------------------------------------------------------------------------------------

struct READER {
    JOBDIRECTORY directory;
    DRAWING drawing;                                     // what all processes of the job share
    std::vector<PDFPAGE> pages;                          // none: PostScript, or a PDF that only Ghostscript can repair
    std::map<std::string, std::array<double, 3>> spots;  // as in PDFDOCUMENT
    unsigned next = 1, last = 0;                         // page that comes next; last page, 0 = as many as come
    std::unique_ptr<PDFINSPECTION> inspection;           // null: as with pages
    unsigned page = 0, lines_left = 0;                   // that is being delivered
    unsigned promised = 0;                               // pages that PostScript without its end must have to be whole
    bool makes_films = false;  // of each ink; there black is solid where it has no photograph to match
    const ABORTFLAG* abort = nullptr;

    // 0 a page, 1 no further one, -1 a failure after logging.
    int nextPage(DRAWNPAGE& drawn);
    int readLine(const SCANLINEBUF& line) { return drawer_->readLine(line); }
    bool startDrawing();  // of the next page, if there is one; false after logging
    unsigned widthInPixels(double inches) const { return unsigned(std::min(inches * drawing.x_resolution, 1e6)); }

private:
    // Pages of one kind have one process, and kinds may take turns: those that are ahead wait at their pipes.
    using KIND = std::array<bool, 5>;
    std::map<KIND, std::unique_ptr<GHOSTSCRIPT>> drawers_;
    GHOSTSCRIPT* drawer_ = nullptr;  // of the page that is being delivered

    bool isLastDone() const { return !pages.empty() && next > last; }
    KIND kindOf(unsigned number) const
    {
        if (pages.empty()) return {};
        const PDFPAGE& page = pages[number - 1];
        return {page.spots, page.spots && page.mixtures, page.newer_reader, page.blends_light,
                makes_films && !page.tones};
    }
    DRAWING drawingFor(KIND kind) const;
};

DRAWING READER::drawingFor(KIND kind) const
{
    constexpr unsigned most_gaps = 100;  // in the list of pages: Ghostscript takes no argument of 2,000 characters
    DRAWING run = drawing;
    run.first = next;
    run.last = last;
    if (pages.empty()) return run;
    const auto [has_plates, has_mixtures, newer_reader, blends_light, black_drawings] = kind;
    run.spots = has_plates;
    run.most_spots = std::min(run.most_spots, unsigned(spots.size()));
    run.blends_light = blends_light;
    run.black_drawings = black_drawings;
    if (newer_reader) run.reader = NEWER_READER;
    if (has_mixtures)
        for (const auto& [name, lab] : spots) run.only_plates.push_back(name);
    double widest = 0;
    for (unsigned number = next, gaps = 0; number <= last && gaps < most_gaps; ++number) {
        if (kindOf(number) != kind) continue;
        gaps += !run.pages.empty() && number != run.pages.back() + 1;
        run.pages.push_back(number);
        widest = std::max(widest, pages[number - 1].width);
    }
    run.last = run.pages.back();
    run.widest = widthInPixels(widest);
    return run;
}

bool READER::startDrawing()
{
    if (isLastDone()) return true;
    const KIND kind = kindOf(next);
    std::unique_ptr<GHOSTSCRIPT>& drawer = drawers_[kind];
    if (!drawer) drawer = GHOSTSCRIPT::start(drawingFor(kind), abort);
    return bool(drawer);
}

int READER::nextPage(DRAWNPAGE& drawn)
{
    while (!isLastDone()) {
        if (!startDrawing()) return -1;
        std::unique_ptr<GHOSTSCRIPT>& drawer = drawers_[kindOf(next)];
        drawer_ = drawer.get();
        const int result = drawer_->nextPage(drawn);
        if (result == 0) next = drawn.number + 1;
        if (result != 1 || pages.empty()) return result;
        drawer.reset();  // it has drawn its last page, or an error has ended it before
    }
    return 1;
}

void usePressProfile(READER& reader, const PAGESETUP& pagesetup)
{
    DRAWING& drawing = reader.drawing;
    const std::string own = "/usr/share/color/icc/ghostscript/";  // Ghostscript's, where the page set-up has none
    if (!reader.directory.link(cmykProfileOf(pagesetup), drawing.press_profile))
        reader.directory.link(own + "default_cmyk.icc", drawing.press_profile);
    const std::string rgb = pagesetup.rgb_profile.empty() ? std::string() : iccPath(pagesetup.rgb_profile);
    if (rgb.empty() || ICCColourspaceFromFile(rgb) != ICC_RGB || !reader.directory.link(rgb, drawing.rgb_profile))
        reader.directory.link(own + "default_rgb.icc", drawing.rgb_profile);
    drawing.intent = toIccIntent(int(pagesetup.intent_rgb));
    drawing.black_point = pagesetup.options2 & OPTION2_BLACK_POINT;
}

void chooseColours(DRAWING& drawing, const PAGESETUP& pagesetup)
{
    const IMAGINGCOLOURS colours = imagingColoursOf(pagesetup);
    drawing.rgb = colours.in_light;
    drawing.black_ink_is_black = colours.black_ink_is_black;
    // Whether PostScript uses spot colours shows only while it is drawn. With plates, all its pages would go through
    // the press profile, so a colour list doesn't count there.
    drawing.spots = !drawing.rgb || !pagesetup.device_spots.empty();
    // PostScript can switch off the announcement of the page's size that 16 bits need.
    if (drawing.postscript && drawing.inRgb()) drawing.bits = 8;
}

// Films and the inks of a press are the document's own.
PDFPLATES platesFor(const KXJOB& job, const PAGESETUP& pagesetup, bool rgb)
{
    PDFPLATES plates{.kind = rgb ? PDFPLATES::PRINTER_INKS : PDFPLATES::SPOTS,
                     .printer_inks = imagingColoursOf(pagesetup).spot_plates,
                     .in_light = rgb};
    if (job.flags & JOB_ICC_TARGET || hasMulticolourProfile(pagesetup)) plates.kind = PDFPLATES::ALL;
    if (pagesetup.options2 & OPTION2_SCREENPRINT) plates.kind = PDFPLATES::FILMS;
    return plates;
}

std::string besideThisPlugin(const char* name)
{
    Dl_info info{};
    ::dladdr(reinterpret_cast<void*>(&besideThisPlugin), &info);
    return fs::absolute(fs::path(info.dli_fname ? info.dli_fname : "").replace_filename(name));
}

// False: it can't be printed, as has been logged. What can't be inspected may still be drawn.
bool inspectDocument(READER& reader, const KXJOB& job, const PAGESETUP& pagesetup, InputFilterObject& object)
{
    DRAWING& drawing = reader.drawing;
    const std::string exact = drawing.directory + "/" + drawing.document;
    const PDFPLATES plates = platesFor(job, pagesetup, drawing.rgb);
    std::optional<PDFDOCUMENT> document = readPdf(besideThisPlugin("pdf.inspect"), receivedFile(job).path, exact,
                                                  {reader.next, reader.last}, plates, object.abort);
    if (!document) {
        drawing.most_spots = 8;  // are drawn whether the document has them or not, and each takes time
        return true;
    }
    if (document->lacks_room) {
        KXLOG(LOG_LEVEL_ERROR, "There is no room on the disk for a copy of %s", job.name.c_str());
        KXNoteWriteError(ENOSPC, KXGetVariables()->temp_dir);
        return false;
    }
    if (!document->refusal.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "%s %s", job.name.c_str(), document->refusal.c_str());
        return false;
    }
    reader.pages = document->pages;
    reader.spots = document->spots;
    reader.inspection = std::move(document->inspection);
    if (plates.kind == PDFPLATES::PRINTER_INKS)
        for (const auto& [name, lab] : document->spots) object.painted_spots.push_back(name);
    drawing.irreplaceable_fonts = document->irreplaceable_fonts;
    drawing.composite_fonts = document->composite_fonts;
    drawing.gothic = document->lacks_gothic;
    for (unsigned page = 0; page < document->pages.size(); ++page)
        if (document->pages[page].incomplete) drawing.incomplete.insert(page + 1);
    const unsigned count = unsigned(reader.pages.size());
    reader.last = reader.last ? std::min(reader.last, count) : count;
    return true;
}

// Puts what Ghostscript reads into the job's directory.
bool gatherFiles(READER& reader, const std::string& path)
{
    const std::string document = reader.directory.path() + "/" + reader.drawing.document;
    if (reader.drawing.eps) writeSizeInFront(path, document);
    if (!fs::exists(document) && !reader.directory.link(path, reader.drawing.document)) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", path.c_str());
        return false;
    }
    const std::string preload = besideThisPlugin("pdf.preload");
    if (reader.directory.link(preload, "preload")) return true;
    KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", preload.c_str());
    return false;
}

void tellOfMissingEnd()
{
    KXLOG(LOG_LEVEL_ERROR, "The document is incomplete: the end of the file is missing. Send it again");
    KXNoteFailureCause(FAILURE_OF_DOCUMENT);
}

READER* openReader(KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object, double x_resolution,
                   double y_resolution)
{
    auto reader = std::make_unique<READER>();
    if (!reader->directory) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot make a scratch directory for job %s", job.name.c_str());
        return nullptr;
    }
    DRAWING& drawing = reader->drawing;
    reader->abort = object.abort;
    reader->makes_films = pagesetup.options2 & OPTION2_SCREENPRINT;
    drawing.directory = reader->directory.path();
    drawing.x_resolution = x_resolution;
    drawing.y_resolution = y_resolution;
    exchangeForTurning(pagesetup, drawing.x_resolution, drawing.y_resolution);
    drawing.bits = pagesetup.options3 & OPTION3_16BIT ? 16 : 8;
    drawing.postscript = job.type != JOBTYPE_PDF;
    drawing.eps = job.type == JOBTYPE_EPS;
    drawing.covers_edges = job.draxel_frame.has_value();
    chooseColours(drawing, pagesetup);
    usePressProfile(*reader, pagesetup);
    const PAGERANGE range = pagesOfJob(job);
    // Where an earlier version has drawn the pages before, it has counted each copy that PostScript asks for as a page,
    // but not on templates.
    const bool for_template = job.queue == QUEUE_ASSET || job.draxel_frame;
    const bool copies_count =
        drawing.postscript && job.document_page > 1 && !(job.flags2 & JOB2_COPIES_APART) && !for_template;
    drawing.tells_copies = drawing.postscript && !copies_count;
    reader->next = copies_count ? range.first - job.document_page + 1 : range.first;
    reader->page = range.first - 1;
    reader->last = range.last;
    if (!drawing.postscript && !inspectDocument(*reader, job, pagesetup, object)) return nullptr;
    if (!for_template) drawForItsPlace(reader->pages, pagesetup, drawing.x_resolution, drawing.y_resolution);
    if (!gatherFiles(*reader, receivedFile(job).path)) return nullptr;
    if (job.type == JOBTYPE_POSTSCRIPT) {
        reader->promised = pagesOfCutFile(receivedFile(job).path);
        if (reader->promised && showsCutPages(receivedFile(job).path)) {
            tellOfMissingEnd();
            return nullptr;
        }
        if (range.last) reader->promised = std::min(reader->promised, range.last);
    }
    if (drawing.postscript)
        drawing.widest = reader->widthInPixels(widthInComments(drawing.directory + "/" + drawing.document));
    if (!reader->startDrawing()) return nullptr;
    for (DRAWNPAGE before; reader->next < range.first;)
        if (reader->nextPage(before) != 0) return nullptr;
    return reader.release();
}

int nextPage(READER& reader, const PAGESETUP& pagesetup, InputFilterObject& object, RIPJOBPAGE& page)
{
    constexpr unsigned most_copies = 9999;  // of a page: a document may ask for any number
    DRAWNPAGE drawn;
    const int result = reader.nextPage(drawn);
    if (result == 1 && reader.page < reader.promised) {
        tellOfMissingEnd();
        return -1;
    }
    if (result != 0) return result;
    reader.page = drawn.number;
    reader.lines_left = drawn.height;
    object.copies = std::clamp(drawn.copies, 1u, most_copies);
    page = {};
    page.width = drawn.width;
    page.height = drawn.height;
    page.x_resolution = reader.drawing.x_resolution;
    page.y_resolution = reader.drawing.y_resolution;
    exchangeForTurning(pagesetup, page.x_resolution, page.y_resolution);
    page.page_number = drawn.number;
    if (drawn.spots.empty()) {
        describeColourspace(page, drawn.rgb ? SEP_RGB : SEP_CMYK, drawn.rgb ? 3 : 4, reader.drawing.bits);
        return 0;
    }
    std::vector<CMYKCOLOUR> colours;
    for (const BANDTYPE ink : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK})
        colours.push_back(KXBandTypeToColour(ink).value_or(CMYKCOLOUR{}));
    for (CMYKCOLOUR& spot : drawn.spots) {
        const auto known = reader.spots.find(spot.name);
        if (known != reader.spots.end() && known->second != std::array<double, 3>{}) {
            spot.flags |= COLOUR_LAB;
            std::tie(spot.L, spot.a, spot.b) = std::tuple_cat(known->second);
        }
        colours.push_back(std::move(spot));
    }
    describePlates(page, std::move(colours), reader.drawing.bits);
    return 0;
}

int readLine(READER& reader, SCANLINEBUF& line)
{
    if (reader.readLine(line) != 0) return -1;
    if (--reader.lines_left == 0) reader.startDrawing();  // of the next page, while the pipeline finishes this one
    if (reader.lines_left || !reader.inspection || !reader.inspection->isDamaged(reader.page)) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Some of the data of page %u are damaged. Export the file again", reader.page);
    return -1;
}

}  // namespace

int KXplugin_init()
{
    return guarded(0, [] {
        removeLeftDirectories();
        return 0;
    });
}

std::optional<INPUTFILTERINFO> InputFilterGetInfo()
{
    return INPUTFILTERINFO{.display_name = "PDF and PostScript",
                           .version = "1.0",
                           .job_types = {JOBTYPE_PDF, JOBTYPE_POSTSCRIPT, JOBTYPE_EPS}};
}

std::vector<std::string> InputFilterPrograms() { return {ghostscript_program}; }

int InputFilterAutodetectJobtype(KXJOB& job)
{
    return guarded(0, [&] { return claim(job, typeOfFile(receivedFile(job).path)); });
}

void* InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER*, InputFilterObject& object, double x_resolution,
                      double y_resolution)
{
    return guarded<void*>(nullptr, [&] { return openReader(job, pagesetup, object, x_resolution, y_resolution); });
}

int InputFilterGetNextPageInfo(void* handle, KXJOB&, PAGESETUP& pagesetup, InputFilterObject& object, RIPJOBPAGE& page)
{
    return guarded(-1, [&] { return nextPage(*static_cast<READER*>(handle), pagesetup, object, page); });
}

int InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned)
{
    return guarded(-1, [&] { return readLine(*static_cast<READER*>(handle), line); });
}

void InputFilterClose(void* handle) { delete static_cast<READER*>(handle); }

std::optional<USERGUI> InputFilterGetNewCustomData() { return USERGUI{.title = "PDF and PostScript options"}; }
std::optional<USERGUI> InputFilterGetCustomData(int) { return InputFilterGetNewCustomData(); }
int InputFilterPutCustomData(int, const USERGUI&) { return 0; }
