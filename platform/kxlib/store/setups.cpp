/*
 * Moves settings between page set-ups, job tickets and media set-ups by matching their fields, and
 * looks up the stored records for it. The load functions merge a ticket or a media set-up into the
 * caller's copy of a page set-up and mark that in options3, so a second call changes nothing. They
 * give 0, or -1 when a record they need is not found; the copy then stays unmarked and the call
 * can be repeated.
 */
#include "kxlib/store/setups.h"

#include "kxlib/items/output.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <string_view>
#include <typeinfo>

namespace {

// Points into the source record, which must outlive the list.
struct PLACE {
    std::string_view name;
    const std::type_info* type;
    const void* field;
};
struct PLACES {
    std::vector<PLACE> all;
    template <class T> void operator()(const char* name, const T& field) { all.push_back({name, &typeid(T), &field}); }
};
struct TAKE {
    const std::vector<PLACE>& from;
    template <class T> void operator()(const char* name, T& field) const
    {
        const auto found = std::ranges::find(from, std::string_view(name), &PLACE::name);
        // The cast below relies on this type test. A field with the same name but another type
        // keeps its value in the target.
        if (found != from.end() && *found->type == typeid(T)) field = *static_cast<const T*>(found->field);
    }
};

// Every field that both records name alike, but for those that belong to the record itself.
template <class From, class To> void copyFields(const From& from, To& to)
{
    // Two passes: the source lists its fields, then the target picks from that list. Fields that
    // only one of them has are left alone.
    PLACES places;
    From::fields(from, places);
    std::erase_if(places.all, [](const PLACE& place) {
        return place.name == "version" || place.name == "flags" || place.name == "options1" ||
               place.name == "options2" || place.name == "options3";
    });
    To::fields(to, TAKE{places.all});
}

template <class From, class To> void copyTicketOptions(const From& from, To& to)
{
    // Only bits in the mask change: with mask 0110, a target of 1001 and a source of 0011 give
    // 1011.
    const auto copy = [](unsigned from, unsigned& to, unsigned mask) { to = (to & ~mask) | (from & mask); };
    copy(from.options1, to.options1, JOBTICKET_OPTIONS1);
    copy(from.options2, to.options2, JOBTICKET_OPTIONS2);
    copy(from.options3, to.options3, JOBTICKET_OPTIONS3);
}

// A default ticket changes no setting but still sets the mark, so no other ticket is merged later.
int mergeJobticket(PAGESETUP& copy, const JOBTICKET& ticket)
{
    if (!(ticket.flags & JOBTICKET_DEFAULT)) {
        copyFields(ticket, copy);
        copyTicketOptions(ticket, copy);
    }
    copy.options3 |= OPTION3_JOBTICKET_MERGED;
    return 0;
}

int mergeMedia(PAGESETUP& copy, const MEDIASETUP& media)
{
    copyFields(media, copy);
    copy.options3 |= OPTION3_MEDIA_MERGED;
    return 0;
}

PAGESETUP storedPagesetup(KXKEYTO<TYPE_PAGESETUP> key) { return KXGetDBFileUsingKey(key).value_or(PAGESETUP{}); }

}  // namespace

// Empty only if the page set-up is not found. Without its printer the result still comes, with
// printer_id 0 and no driver name.
std::optional<PAGESETUPREF> findPagesetupRef(KXKEY_ELEMENT key)
{
    const int id = KXDBFindIdFromKey(key, TYPE_PAGESETUP);
    const auto pagesetup = id ? KXPeekDBFile<TYPE_PAGESETUP>(id) : nullptr;
    if (!pagesetup) return std::nullopt;
    PAGESETUPREF ref{.key = key, .options2 = pagesetup->options2};
    ref.printer_id = KXDBFindIdFromKey(pagesetup->printer_key, TYPE_PRINTER);
    if (const auto printer = ref.printer_id ? KXPeekDBFile<TYPE_PRINTER>(ref.printer_id) : nullptr)
        ref.driver_file_name = printer->driver_file_name;
    return ref;
}

int loadJobticketIntoPagesetupUsingKXJOB(PAGESETUP& copy, const KXJOB& job)
{
    if (copy.options3 & OPTION3_JOBTICKET_MERGED) return 0;
    const auto ticket = job.jobticket ? std::optional(*job.jobticket) : getJobticketUsingKey(job.jobticket_key);
    if (!ticket) return -1;
    // One that brings only its template leaves the page set-up its own, unless that was removed since.
    const auto own = ticket->flags & JOBTICKET_DEFAULT ? getJobticketUsingKey(copy.jobticket_key) : ticket;
    return own || job.jobticket ? mergeJobticket(copy, own.value_or(*ticket)) : -1;
}

int loadJobticketIntoPagesetupUsingKey(PAGESETUP& copy, KXKEYTO<TYPE_JOBTICKET> key)
{
    if (copy.options3 & OPTION3_JOBTICKET_MERGED) return 0;
    const auto ticket = getJobticketUsingKey(key);
    return ticket ? mergeJobticket(copy, *ticket) : -1;
}

// The key comes from the job first, then from the job's page set-up if the job carries a media
// record, else it stays as it was in the copy. A carried record is merged without a look into the
// store.
int loadMediaIntoPagesetupUsingKXJOB(PAGESETUP& copy, const KXJOB& job)
{
    if (copy.options3 & OPTION3_MEDIA_MERGED) return 0;
    // The copy names the media set-up that it takes in, even if the stored page set-up has got another one since.
    if (job.media_key.isSet()) copy.media_key = job.media_key;
    else if (job.media && job.pagesetup && job.pagesetup->media_key.isSet()) copy.media_key = job.pagesetup->media_key;
    return job.media ? mergeMedia(copy, *job.media) : loadMediaIntoPagesetupUsingKey(copy, copy.media_key);
}

int loadMediaIntoPagesetupUsingKey(PAGESETUP& copy, KXKEYTO<TYPE_MEDIASETUP> key)
{
    if (copy.options3 & OPTION3_MEDIA_MERGED) return 0;
    // No media set-up is a valid state: the copy keeps its own values and counts as merged.
    if (!key.isSet()) {
        copy.options3 |= OPTION3_MEDIA_MERGED;
        return 0;
    }
    const auto media = KXGetDBFileUsingKey(key);
    return media ? mergeMedia(copy, *media) : -1;
}

// Looks for a key in the job, then in its loaded page set-up, in the kept one if that is the same
// page set-up, and last in the store. A loaded page set-up without a ticket key ends the search.
// Having no key at all is a success that leaves the job without a ticket.
int loadJobticketIntoKXJOB(KXJOB& job)
{
    if (job.jobticket) return 0;
    KXKEYTO<TYPE_JOBTICKET> key = job.jobticket_key;
    if (!key.isSet() && job.pagesetup) key = job.pagesetup->jobticket_key;
    else if (!key.isSet() && job.kept_pagesetup && job.kept_pagesetup->pagesetup.key == job.pagesetup_key)
        key = job.kept_pagesetup->pagesetup.jobticket_key;
    // A job for a pool gets its ticket once it has been given to a member.
    else if (!key.isSet()) key = storedPagesetup(job.pagesetup_key).jobticket_key;
    if (!key.isSet()) return 0;
    auto ticket = getJobticketUsingKey(key);
    if (!ticket) return -1;
    job.jobticket = std::move(*ticket);
    return 0;
}

// An unset key gives the default ticket, while a key whose record is not found gives nothing.
// Callers treat only the latter as an error.
std::optional<JOBTICKET> getJobticketUsingKey(KXKEYTO<TYPE_JOBTICKET> key)
{
    return key.isSet() ? KXGetDBFileUsingKey(key) : createDefaultJobticket();
}

JOBTICKET createDefaultJobticket() { return {.flags = JOBTICKET_DEFAULT}; }

// The ticket's flags are not taken from the page set-up, as copyFields leaves them out.
JOBTICKET createJobticketFromPagesetup(const PAGESETUP& pagesetup)
{
    JOBTICKET ticket;
    copyFields(pagesetup, ticket);
    copyTicketOptions(pagesetup, ticket);
    return ticket;
}

MEDIASETUP createMediaFromPagesetup(const PAGESETUP& pagesetup)
{
    MEDIASETUP media;
    copyFields(pagesetup, media);
    // The driver name comes from the printer's record; extractPrinterConfigFromPrinterid compares
    // it when it looks for a media set-up by driver.
    if (const auto printer = KXGetDBFileUsingKey(pagesetup.printer_key))
        media.driver_file_name = printer->driver_file_name;
    return media;
}

// The result is already marked as merged, so the media load functions leave it as it is.
PAGESETUP createPagesetupFromMedia(const MEDIASETUP& media)
{
    PAGESETUP pagesetup;
    mergeMedia(pagesetup, media);
    return pagesetup;
}

// Sets the fields shared with a ticket, and the option bits under the ticket masks, to the values
// of a fresh ticket.
void unloadJobticketFromPagesetup(PAGESETUP& pagesetup)
{
    const JOBTICKET empty;
    copyFields(empty, pagesetup);
    copyTicketOptions(empty, pagesetup);
}

// The key may name a pool, whose first member then decides. An unknown page set-up gives the
// number of copies of a default one.
unsigned KXGetCopiesForPagesetup(KXKEY_ELEMENT key)
{
    if (const auto pool = KXGetDBFileUsingKey(KXKEYTO<TYPE_PAGESETUPPOOL>(key)); pool && !pool->members.empty())
        key = pool->members.front().key;
    return storedPagesetup(key).copies;
}
unsigned KXGetJobFlagsForPagesetup(KXKEY_ELEMENT key) { return storedPagesetup(key).job_flags; }
unsigned KXGetJobFlags2ForPagesetup(KXKEY_ELEMENT key) { return storedPagesetup(key).job_flags2; }

// Calls decode at most once and returns its result. The first choice is the media set-up of a page
// set-up that prints on this printer: if the first such page set-up has none and the second has
// one, the second is used. Meanwhile the driver name is noted for the search below.
int extractPrinterConfigFromPrinterid(int printer_id, const std::function<int(KXKEYTO<TYPE_USERGUI>)>& decode)
{
    if (printer_id <= 0) return -1;
    std::string driver_file_name;
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUP)) {
        const auto ref = findPagesetupRef(item.key);
        if (!ref || ref->printer_id != printer_id) continue;
        if (driver_file_name.empty()) driver_file_name = ref->driver_file_name;
        const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(item.id);
        const auto media = pagesetup ? KXGetDBFileUsingKey(pagesetup->media_key) : std::nullopt;
        if (media) return decode(media->driver_options_key);
    }
    if (driver_file_name.empty()) return -1;  // no page set-up prints there
    // Fallback: a media set-up made for the same driver, even if no page set-up of this printer
    // uses it. Those without a key for driver options are passed over.
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_MEDIASETUP)) {
        const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(item.id);
        if (media && media->driver_file_name == driver_file_name && media->driver_options_key.isSet())
            return decode(media->driver_options_key);
    }
    return -1;
}
