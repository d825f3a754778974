/*
 * Decides whether a rendered job still suits the paper that is set up for it now. changeSince
 * first rules out jobs to which the question doesn't apply, then compares the job's own media
 * set-up with the stored one, and only if they differ works out today's media in a second job.
 * Sizes are compared first and kinds of paper second.
 */
#include "programs/ovserver/output/former_paper.h"

#include "kxlib/items/output.h"
#include "kxlib/log/filter.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/papers.h"
#include "kxlib/usergui/settings.h"
#include "shared/render/job/job_step.h"

#include <array>

namespace {

// Mostly nothing has changed, and the driver needn't be asked.
bool isAsStored(const MEDIASETUP& rendered, const MEDIASETUP& stored)
{
    const auto options = KXPeekDBFile<TYPE_USERGUI>(KXDBFindIdFromKey(stored.driver_options_key, TYPE_USERGUI));
    // Options on one side alone count as a change; without any on both sides they are equal.
    return rendered.sheet_width == stored.sheet_width && rendered.sheet_height == stored.sheet_height &&
           (options ? rendered.driver_custom_data == *options : !rendered.driver_custom_data);
}

std::array<double, 4> sizesOf(const MEDIASETUP& media)
{
    return {media.sheet_width, media.sheet_height, media.cut_sheet_width, media.cut_sheet_height};
}

// Where nobody has chosen a paper yet, the printer's list may bring another one at any time.
bool isOtherKind(const USERGUIGADGET* rendered, const USERGUIGADGET* now)
{
    if (!now || now->flags & GADGET_PRESET) return false;
    const LISTEDPAPER before = chosenPaper(rendered), after = chosenPaper(now);
    // A paper "Matte" that is now called "Matte 2" under the same id is still the same kind.
    // Without ids the names decide.
    const bool was_renamed = !after.id.empty() && after.id == before.id;
    return !before.name.empty() && !after.name.empty() && before.name != after.name && !was_renamed;
}

enum CHANGE { UNCHANGED, OTHER_KIND, OTHER_SIZE };

CHANGE changeSince(const KXJOB& job)
{
    const bool was_rendered = job.media && job.pagesetup && job.pagesetup->options3 & OPTION3_MEDIA_MERGED;
    const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(KXDBFindIdFromKey(job.pagesetup_key, TYPE_PAGESETUP));
    if (!was_rendered || !pagesetup || KXDBFindIdFromKey(pagesetup->printer_key, TYPE_PRINTER) != job.printer_id)
        return UNCHANGED;
    const auto key = job.media_key.isSet() ? job.media_key : pagesetup->media_key;
    const auto stored = KXPeekDBFile<TYPE_MEDIASETUP>(KXDBFindIdFromKey(key, TYPE_MEDIASETUP));
    const bool is_for_driver = stored && stored->driver_file_name == job.media->driver_file_name;
    if (!is_for_driver || isAsStored(*job.media, *stored)) return UNCHANGED;

    // Only a vessel for today's media: it is never queued, and the given job stays as it is.
    KXJOB now{.queue = QUEUE_RENDER, .media_key = job.media_key};
    const KXLOGFILTER quiet([](const LOGMESSAGE&) { return false; });  // rendering says what is wrong
    attachPagesetupAndMediaToKXJOB(now, *pagesetup);
    if (!now.media) return UNCHANGED;
    // One of the two is enough, so a change between roll and cut sheet falls under this rule too.
    const bool is_on_sheet = job.media->cut_sheet_width > 0 || now.media->cut_sheet_width > 0;
    if (is_on_sheet && job.status != JOBSTATUS_WAITING_MEDIA && job.queue != QUEUE_DUPLEX) return UNCHANGED;
    // Tested before the kind of paper, or isForFormerSize would miss a job for which both have
    // changed.
    if (sizesOf(*job.media) != sizesOf(*now.media)) return OTHER_SIZE;
    const OUTPUTDRIVERINFO* const driver = kxdrivers.find(job.driver_file_name);
    if (!driver || driver->paper_option < 0 || !job.media->driver_custom_data || !now.media->driver_custom_data)
        return UNCHANGED;
    const auto paperIn = [id = unsigned(driver->paper_option)](const USERGUI& options) {
        return KXUserGuiFindGadget(id, &options);
    };
    return isOtherKind(paperIn(*job.media->driver_custom_data), paperIn(*now.media->driver_custom_data)) ? OTHER_KIND
                                                                                                         : UNCHANGED;
}

}  // namespace

bool isForFormerPaper(const KXJOB& job) { return changeSince(job) != UNCHANGED; }
bool isForFormerSize(const KXJOB& job) { return changeSince(job) == OTHER_SIZE; }
