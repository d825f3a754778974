/*
 * Prints documents on both sides: it gathers a document's waiting pages, lays them out as leaves
 * of front and back, and has the printer driver write them to one file. nextDuplexJob picks a
 * document that can go now and returns it as a Document, whose make opens the driver, sends side
 * after side and fills in the job. A side without a page is written blank, so that the pages after
 * it stay on their side. The order is fixed: begin the job, begin and end the sides, end the job,
 * and only then take over what the driver wrote.
 */
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/output/driver_page.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/output/sheets.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/previews/preview.h"

#include <algorithm>
#include <array>
#include <map>
#include <ranges>

namespace {

using SOURCE = std::shared_ptr<const KXJOB>;

// Needs a job that has a page of type PAGE_DUPLEX, since what the search finds is dereferenced at
// once.
const RIPJOBPAGE& pageOf(const KXJOB& job) { return *KXFindRipJobPageOfType(job.output_pages, PAGE_DUPLEX); }

// The pages of one document: front, back, front and so on. A page that was printed in part elsewhere has fewer copies
// left than the others, whose further ones make a job of their own.
class Document final : public JOINEDJOB {
public:
    Document(std::vector<SOURCE> pages, bool is_part) : is_part_(is_part)
    {
        sources = std::move(pages);
        const auto left = [](const SOURCE& job) { return std::max(1u, copiesToDo(*job)); };
        // The pages share one file and so one number of copies: with 3, 3 and 2 left, each gets 2.
        // A page with none left still counts as one.
        copies.assign(sources.size(), std::ranges::min(sources | std::views::transform(left)));
        const auto number = [](const SOURCE& job) { return pageOf(*job).page_number; };
        std::ranges::sort(sources, {}, number);
        // A page keeps its side when one before it is missing. Pages whose numbers say nothing follow each other as
        // they were made.
        const unsigned first = firstPageNumber(*sources[0]);
        // The sort has put equal numbers side by side, so a look at neighbours finds duplicates.
        // The test against the first number also keeps the unsigned subtraction below from
        // wrapping.
        const bool numbered =
            number(sources[0]) >= first && std::ranges::adjacent_find(sources, {}, number) == sources.end();
        if (!numbered) std::ranges::sort(sources, {}, [](const SOURCE& job) { return job->id; });
        for (unsigned i = 0; i < sources.size(); ++i) {
            const unsigned place = numbered ? number(sources[i]) - first : i;
            // With 3 as the first number, pages 3, 4 and 6 get the places 0, 1 and 3: leaf 0 is
            // full, and leaf 1 has a back but no front.
            leaves_[place / 2][place % 2] = sources[i];
        }
    }

    // A document of three pages isn't complete, as its last leaf has no back. That holds it up
    // only if missingPages lists it as stopped and none of its pages is due.
    bool complete() const
    {
        return std::ranges::all_of(leaves_, [](const auto& leaf) { return leaf.second[0] && leaf.second[1]; });
    }

    std::unique_ptr<JOINEDJOB> firstHalf() const override
    {
        // The cut lies between leaves, so a front and its back stay in one file: of 5 leaves the
        // first 2 go. Empty sides are left out, since the constructor dereferences the pages it
        // gets.
        if (leaves_.size() < 2) return nullptr;
        std::vector<SOURCE> pages;
        for (const auto& [number, leaf] : leaves_ | std::views::take(leaves_.size() / 2))
            std::ranges::copy_if(leaf, std::back_inserter(pages), [](const SOURCE& page) { return page != nullptr; });
        return std::make_unique<Document>(std::move(pages), true);
    }

    int make(KXJOB& job, ABORTFLAG& abort) override
    {
        if (is_part_)
            KXLOG(LOG_LEVEL_WARNING, "The disk has no room for all pages of %s at once, so it is printed in parts",
                  sources[0]->name.c_str());
        const KXEARLIERITEMS as_rendered(renderedSetups(*sources[0]));
        auto pagesetup = renderedPagesetup(*sources[0]);
        const auto first = pagesetup ? DRIVERPAGE::open(*sources[0], PAGE_DUPLEX) : nullptr;
        // What it has written of a document that finds no room goes with it, before anybody looks for room again.
        const auto driver = first ? renderedDriver(*sources[0], *pagesetup) : nullptr;
        if (!driver) return -1;
        // Lent to the helpers below. The driver itself belongs to this call and is gone when make
        // returns.
        driver_ = driver.get();
        // Null means that the driver can't print back sides, so the job fails here, before a
        // preview is copied or a driver object made.
        if (!driver_->OutputDriverBeginJob) return failed("The printer driver prints no back sides");
        const auto profile = paperProfileOfPlates(*driver_, *pagesetup, first->format.bits, first->page.colours);
        if (!profile) return -1;
        copyPreviews(job);
        const RIPJOBPAGE& page = first->page;
        driver_->object = CreateOutputDriverObject(
            *profile, *pagesetup, job, page.width, page.height, first->format.colourspace, page.x_resolution,
            page.y_resolution, page.intent, driver_->OutputDriverGetImagingModel(), driver_->info->extension);
        if (!driver_->object) return failed("Cannot create printer driver instance");
        if (driver_->OutputDriverBeginJob(*driver_->object)) return failed("OutputDriverBeginJob failed");

        unsigned done = 0;
        for (const auto& [number, leaf] : leaves_)
            for (const bool back : {false, true}) {
                if (leaf[back] ? writeSide(*leaf[back], back, abort) : writeBlank(back)) return -1;
                // Counts pages, not sides: three pages report 1, 2, 3 and then 3 again after the
                // blank back, so the total is never exceeded.
                done += leaf[back] != nullptr;
                reportProgress(done, static_cast<unsigned>(sources.size()));
            }
        const auto printer = KXPeekDBFile<TYPE_PRINTER>(KXJobPrinterId(*sources[0]));
        // A printer with this flag gets one more blank front after the last leaf.
        if (printer && printer->flags & PRINTER_EJECT_SHEET && writeBlank(false)) return failed("Eject page failed");
        if (driver_->OutputDriverEndJob(*driver_->object)) return failed("EndJob failed");
        driver_->cleanup();
        if (OutputDriverUpdateKXJOB(*driver_->object, job)) return -1;
        // Has to follow the update, which brings the driver's output into the job.
        job.size = job.output_pages.back().size;
        // The constructor gave all pages the same number, so the first stands for all. Each page
        // is in the file once, hence the 1 for addPage, and the copies are made of the whole file.
        job.copies = copies[0];
        for (const SOURCE& source : sources) addPage(job, *source, 1);
        return 0;
    }

private:
    static int failed(const char* what)
    {
        KXLOG(LOG_LEVEL_ERROR, "%s", what);
        return -1;
    }

    // The job looks like its first page.
    void copyPreviews(KXJOB& job) const
    {
        for (const bool rendered : {false, true}) {
            const std::string& from = rendered ? sources[0]->rendered_preview : sources[0]->imaged_preview;
            // A job without a picture is printed all the same, so a failed copy only warns. The
            // broken file is deleted and its path emptied, or the job would point to a picture
            // that isn't there.
            if (from.empty() || KX_CopyFile(from, newThumbnail(job, rendered)) == 0) continue;
            KXLOG(LOG_LEVEL_WARNING, "Error occured while generating thumbnail file");
            std::string& copy = rendered ? job.rendered_preview : job.imaged_preview;
            std::remove(copy.c_str());
            copy.clear();
        }
    }

    int beginSide(bool back)
    {
        const auto begin = back ? driver_->OutputDriverBeginBackPage : driver_->OutputDriverBeginFrontPage;
        return begin(*driver_->object) ? failed("OutputDriverBeginPage failed") : 0;
    }

    int writeBlank(bool back)
    {
        // The driver sees this name during the blank side only; it is put back after a failure
        // too. The preview needn't be, as writeSide sets it for each page.
        const std::string name = std::exchange(driver_->object->job.name, "Blank page");
        driver_->object->job.imaged_preview.clear();
        // A side begun and ended without lines. It keeps the measures that the driver object had
        // last.
        const int result = beginSide(back) || driver_->OutputDriverEndPage(*driver_->object) ? -1 : 0;
        driver_->object->job.name = name;
        return result;
    }

    int writeSide(const KXJOB& source, bool back, const ABORTFLAG& abort)
    {
        OutputDriverObject& object = *driver_->object;
        const auto page = DRIVERPAGE::open(source, PAGE_DUPLEX);
        if (!page) return -1;
        // Pages may differ in size, so the object learns the measures of this one before line
        // lengths are compared and the side begins.
        if (OutputDriverUpdateDimensions(object, page->page.width, page->page.height, page->page.x_resolution,
                                         page->page.y_resolution))
            return failed("Updating job dimensions failed");
        // OutputDriverWriteScanline gets a pointer without a length, so a driver that expects
        // longer lines would read past the end of the buffer.
        if (page->format.bytes_per_line() != object.bytes_per_line) {
            KXLOG(LOG_LEVEL_ERROR, "The printer driver takes lines of %u bytes, the page has %u", object.bytes_per_line,
                  static_cast<unsigned>(page->format.bytes_per_line()));
            return -1;
        }
        object.colourspace = page->format.colourspace;
        object.job.imaged_preview = source.imaged_preview;  // some drivers put it beside the page
        if (beginSide(back)) return -1;
        const auto line = scanlinebufAlloc(page->format);
        for (unsigned y = 0; y < page->page.height; ++y) {
            // Looked at before each line, so that a long page stops soon. The side is then left
            // unfinished, and make fails as well.
            if (abort || page->read(*line)) return -1;
            if (driver_->OutputDriverWriteScanline(object, line->pixels)) {
                KXLOG(LOG_LEVEL_ERROR, "Error writing line %d", static_cast<int>(y));
                return -1;
            }
        }
        return driver_->OutputDriverEndPage(object) ? failed("OutputDriverEndPage failed") : 0;
    }

    const bool is_part_;
    std::map<unsigned, std::array<SOURCE, 2>> leaves_;  // front and back; null: there is no such page
    PRINTERDRIVEROBJECT* driver_ = nullptr;             // while it is made
};

}  // namespace

std::unique_ptr<JOINEDJOB> nextDuplexJob(int printer_id, const std::set<unsigned>& due, const HASROOM& hasRoom)
{
    // In this order: a page that moves on meanwhile counts as on its way.
    const MISSINGPAGES missing = missingPages();
    std::map<unsigned, std::vector<SOURCE>> documents;
    // The map sorts by document number; this keeps the order in which the documents turn up among
    // the waiting jobs.
    std::vector<unsigned> order;
    for (const SOURCE& job : jobsWaitingFor(printer_id, QUEUE_DUPLEX, PAGE_DUPLEX)) {
        std::vector<SOURCE>& pages = documents[job->document];
        if (pages.empty()) order.push_back(job->document);
        pages.push_back(job);
    }
    for (const unsigned number : order) {
        std::vector<SOURCE>& pages = documents[number];
        const auto next = missing.coming.find(number);
        // Otherwise a document waits until none of its pages is on its way. On a full disk that
        // could take forever, as the waiting pages themselves hold the room.
        const bool in_parts = next != missing.coming.end() && KXPagesLackRoom();
        if (next != missing.coming.end() && !in_parts) continue;
        if (in_parts) {
            // Only whole sheets before the next coming page go. If that is page 6 and its sheet
            // begins with 5, then page 5 stays behind and 1 to 4 go. The others merely leave this
            // list and keep waiting.
            std::erase_if(pages, [sheet = firstPageOfSheet(*next->second)](const SOURCE& page) {
                return page->document_page >= sheet;
            });
            if (pages.empty()) continue;
        }
        if (!renderForNewPaper(pages).empty()) continue;  // or the first pages lie on other sheets than the last ones
        // What was rendered otherwise makes a job of its own.
        std::erase_if(pages, [first = pages.front()](const SOURCE& page) { return !renderedAlike(*first, *page); });
        // Asked before the pages move into the document, which leaves this list empty.
        const bool is_due = std::ranges::any_of(pages, [&](const SOURCE& page) { return due.contains(page->id); });
        auto document = std::make_unique<Document>(std::move(pages), in_parts);
        // With stopped pages a document waits until its leaves are full or one of its pages is
        // due. hasRoom comes last, so it is asked only about a document that is otherwise ready;
        // if it refuses, the next one is tried.
        if ((is_due || !missing.stopped.contains(number) || document->complete()) &&
            hasRoom(*document->sources.front()))
            return document;
    }
    return nullptr;
}
