// What a job's record says by itself, without a look at the queues.
#include "kxlib/jobs/jobs.h"

#include "kxlib/jobs/missing_item.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <cstdio>
#include <utility>

// Three sources in turn. The record that pagesetup_key leads to comes before the copy attached to
// the job, so the copy counts only when that record can't be found or names no printer.
int KXJobPrinterId(const KXJOB& job)
{
    if (job.printer_id > 0) return job.printer_id;
    const std::optional<PAGESETUPREF> ref = findPagesetupRef(job.pagesetup_key);
    if (ref && ref->printer_id > 0) return ref->printer_id;
    return job.pagesetup ? KXDBFindIdFromKey(job.pagesetup->printer_key, TYPE_PRINTER) : 0;
}

const char* KXMissingItemOf(const KXJOB& job)
{
    // Once the printer is chosen, only its own deletion matters, and a set-up that is gone no
    // longer holds the job up. A job in the render queue counts only while active, since its
    // printer is chosen when rendering begins.
    const bool chosen = job.queue == QUEUE_PRINT || job.queue == QUEUE_NEST || job.queue == QUEUE_DUPLEX ||
                        (job.queue == QUEUE_RENDER && job.status == JOBSTATUS_ACTIVE);
    if (chosen && job.printer_id > 0)
        return KXGetPackettypeFromId(job.printer_id) != TYPE_PRINTER ? "printer was deleted" : nullptr;
    const auto isGone = [](KXKEY_ELEMENT key) { return key.isSet() && KXDBFindIdFromKey(key) == 0; };
    // Equal keys mean that the job still points at the pool itself and not at one of its page
    // set-ups.
    if (isGone(job.pagesetup_key))
        return job.pagesetup_key == job.pool_key ? "pool was deleted" : "page set-up was deleted";
    const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(KXDBFindIdFromKey(job.pagesetup_key, TYPE_PAGESETUP));
    if (!pagesetup) return job.pool_key.isSet() ? "pool has no page set-up" : nullptr;
    if (isGone(pagesetup->printer_key)) return "printer was deleted";
    return isGone(job.media_key.isSet() ? job.media_key : pagesetup->media_key) ? "media set-up was deleted" : nullptr;
}

bool KXJobLacksPrinter(const KXJOB& job) { return KXMissingItemOf(job) != nullptr; }

const RIPJOBPAGE* KXFindRipJobPageOfType(const std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type)
{
    const auto page = std::ranges::find(pages, type, &RIPJOBPAGE::type);
    return page == pages.end() ? nullptr : &*page;
}

RIPJOBPAGE* KXFindRipJobPageOfType(std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type)
{
    // as_const selects the other overload; without it this one would call itself without end. The
    // cast is allowed because the vector came in as changeable.
    return const_cast<RIPJOBPAGE*>(KXFindRipJobPageOfType(std::as_const(pages), type));
}

std::string ElapsedTime(std::int64_t seconds)
{
    const std::int64_t days = seconds / 86400, rest = seconds % 86400;
    char text[64];
    // `length` is where the clock part goes on: 93784 seconds give one day and a rest of 7384, so
    // "01 days " and behind it "02:03:04".
    const int length = days != 0 ? std::snprintf(text, sizeof text, "%02d days ", static_cast<int>(days)) : 0;
    std::snprintf(text + length, sizeof text - static_cast<std::size_t>(length), "%02d:%02d:%02d",
                  static_cast<int>(rest / 3600), static_cast<int>(rest / 60 % 60), static_cast<int>(rest % 60));
    return text;
}
