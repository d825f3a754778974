// Retires a printer with all that was set up for it alone.
#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/jobs/jobs.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/jobs.h"

#include <algorithm>

// Collects what belongs to the printer, refuses while unfinished jobs need it, and then deletes
// what refers to something before the thing referred to: pools, page set-ups, media, the printer,
// its destination and that one's settings.
int removePrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const DBASEFILEINFO info = findItem(server, TYPE_PRINTER, arguments[0]);
    const PRINTER printer = itemOf<TYPE_PRINTER>(server, info.id);
    std::vector<STORED<TYPE_PAGESETUP>> pagesetups = allOf<TYPE_PAGESETUP>(server);
    // The printer's own page set-ups are moved to the front; `others` is the range of the rest. It
    // points into the vector, so `kept` has to be copied before the erase.
    const auto others =
        std::ranges::partition(pagesetups, [&](const auto& setup) { return setup.item.printer_key == info.key; });
    const std::vector<STORED<TYPE_PAGESETUP>> kept(others.begin(), others.end());
    pagesetups.erase(others.begin(), others.end());
    // Either is enough: the job names the printer itself, or one of the page set-ups that are
    // about to go.
    const auto isForPrinter = [&](const KXJOB& job) {
        const auto names = [&](const auto& setup) { return setup.info.key == job.pagesetup_key; };
        return job.printer_id == info.id || std::ranges::any_of(pagesetups, names);
    };
    // Comes before the first deletion, so a refusal leaves everything as it was.
    if (const std::vector<unsigned> jobs = unfinishedJobs(server, isForPrinter); !jobs.empty())
        throw SERVERERROR(
            "Waiting or failed jobs are for this printer. To cancel them first:\n    bin/kxclient cancel " +
            numbersToType(jobs) + "\nOr let `bin/kxclient move` print them with another page set-up");

    const auto isRemoved = [&](KXKEY_ELEMENT key) {
        return std::ranges::any_of(pagesetups, [&](const auto& setup) { return setup.info.key == key; });
    };
    // A pool that also has a page set-up of another printer stays. The test for empty ones is
    // needed because all_of holds for an empty list.
    for (const auto& pool : allOf<TYPE_PAGESETUPPOOL>(server))
        if (!pool.item.members.empty() && std::ranges::all_of(pool.item.members, isRemoved, &PAGESETUPREF::key))
            removeStored(server, pool.info);
    for (const auto& setup : pagesetups) removeStored(server, setup.info);
    for (const DBASEFILEINFO& media : itemsOf(server, TYPE_MEDIASETUP)) {
        const auto prints = [&](const auto& setup) { return setup.item.media_key == media.key; };
        // Media count as the printer's own by their name or by a removed page set-up, but stay if
        // a kept one prints on them.
        const bool is_own = media.name == info.name || std::ranges::any_of(pagesetups, prints);
        if (is_own && std::ranges::none_of(kept, prints)) removeStored(server, media);
    }
    removeStored(server, info);
    // The printer is gone from this list already, so a match is another printer that still needs
    // the destination.
    for (const auto& other : allOf<TYPE_PRINTER>(server))
        if (other.item.destination_key == printer.destination_key) return 0;
    for (const DBASEFILEINFO& destination : itemsOf(server, TYPE_DESTINATION)) {
        if (destination.key != printer.destination_key) continue;
        // Read before the destination is deleted, as the key can't be looked up afterwards.
        const KXKEY_ELEMENT settings = itemOf<TYPE_DESTINATION>(server, destination.id).settings_key;
        removeStored(server, destination);
        for (const DBASEFILEINFO& stored : itemsOf(server, TYPE_USERGUI))
            if (stored.key == settings) server.ask(KXLP_DELETE_ITEM, one<TYPE_DBREQUEST>({.id = stored.id}));
    }
    return 0;
}
