// Book filters: a plug-in compares a remote source with the list of books that the server keeps for it.
#include "programs/ovserver/polling/polling.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/remote.h"
#include "kxlib/plugins/book_filter.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/broadcast.h"
#include "shared/render/hosts/plugin_entry.h"

#include <ctime>
#include <mutex>

namespace {

std::vector<POLLEDSOURCE> polledBooks()
{
    std::vector<POLLEDSOURCE> sources;
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(TYPE_BOOKFILTER)) {
        const auto filter = KXPeekDBFile<TYPE_BOOKFILTER>(info.id);
        if (!filter) KXLOG(LOG_LEVEL_ERROR, "Unable to get Book config for %s", info.name.c_str());
        else if (filter->flags & BOOKFILTER_ENABLED && !filter->plugin_file_name.empty())
            sources.push_back({info.id, info.name, filter->last_poll, pollInterval(filter->poll_interval),
                               (filter->flags & BOOKFILTER_EXTRA_POLLS) != 0});
    }
    return sources;
}

// A filter's first poll notes the key of its new list in it while a client's change is noted there, too. Each reads the
// filter and stores it again under this lock, or the other's note would be lost.
std::mutex storing;

// The book filter's stored list; a new one when there is none. A change of the filter by a client meanwhile is kept.
std::optional<std::vector<BOOK>> bookListOf(const DBASEFILEINFO& info, BOOKFILTER& filter)
{
    if (auto list = KXGetDBFileUsingKey(filter.booklist_key)) return list;
    const std::optional<DBASEFILEINFO> created = KXPutNewDBFile<TYPE_BOOK>(info.name, {});
    if (!created) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to create new booklist for %s. Giving up", info.name.c_str());
        return std::nullopt;
    }
    if (info.flags & DBFILE_J4) KXSetJ4DBFile(created->id, true);
    filter.booklist_key = created->key;
    filter.last_poll = 0;
    const std::lock_guard lock(storing);
    std::optional<BOOKFILTER> stored = KXGetDBFileUsingId<TYPE_BOOKFILTER>(info.id);
    if (stored) {
        stored->booklist_key = created->key;
        stored->last_poll = 0;
        if (KXPutDBFileUsingId<TYPE_BOOKFILTER>(info.id, *stored) == 0) return std::vector<BOOK>();
    }
    KXLOG(LOG_LEVEL_ERROR, "Unable to save key for bookfilter %s", info.name.c_str());
    return std::nullopt;
}

PLUGIN openPlugin(const BOOKFILTER& filter)  // or null
{
    return PLUGIN(KXDllOpen(bookfilters, filter.plugin_file_name));
}

std::unique_ptr<REMOTESESSION> openSession(const BOOKFILTER& filter)
{
    std::unique_ptr<REMOTESESSION> session;
    if (!filter.remotefs_file_name.empty()) {
        session = FtpRemotefsOpen(filter.address, filter.remotefs_file_name);
        if (!session) KXLOG(LOG_LEVEL_ERROR, "Failed To open ssh Connection to IP: %s", filter.address.c_str());
    } else if (filter.flags & BOOKFILTER_AGENT) {
        session = FtpAgentOpen(filter.agent_host);
        if (!session) KXLOG(LOG_LEVEL_ERROR, "Failed To Open agent Connection IP: %s", filter.agent_host.c_str());
    } else {
        session = FtpOpen(filter.address, filter.user_name, filter.password);
        if (!session)
            KXLOG(LOG_LEVEL_ERROR, "Failed To Open Ftp Connection IP: %s username: %s", filter.address.c_str(),
                  filter.user_name.empty() ? "<NULL>" : filter.user_name.c_str());
    }
    if (session) session->setNice(filter.nice);
    return session;
}

void KXPollBookfilter(const SYSTEMSETTINGS& settings, DBASEFILEINFO info, BOOKFILTER filter, unsigned flags)
{
    const std::int64_t start = std::time(nullptr);
    if (info.name.empty()) info.name = "NO NAME";
    const bool logs = filter.flags & BOOKFILTER_LOG_POLLS;
    if (logs)
        KXLOG(LOG_LEVEL_JOB, "Starting %s poll of bookfilter %s", flags & POLL_MANUAL ? "manual" : "automatic",
              info.name.c_str());
    std::optional<std::vector<BOOK>> current = bookListOf(info, filter);
    const std::unique_ptr<REMOTESESSION> session = current ? openSession(filter) : nullptr;
    if (!session) return;

    bool status_changed = false;
    std::vector<BOOK> books;
    const std::string path = bookfilters.directory + '/' + filter.plugin_file_name;
    {
        const PLUGIN plugin = openPlugin(filter);
        if (!plugin) return KXLOG(LOG_LEVEL_ERROR, "Could not load DLL %s", path.c_str());
        const auto poll = KXDllSymbol<decltype(BookfilterPoll)>(plugin.get(), "BookfilterPoll");
        if (!poll) return KXLOG(LOG_LEVEL_ERROR, "Could not resolve BookfilterPoll for %s", path.c_str());
        books = poll(settings, *session, filter, *current, info, flags, status_changed);
    }
    if (status_changed) KXLOG(LOG_LEVEL_JOB, "Book: %s JOB Status Changed", info.name.c_str());

    std::optional<BOOKFILTER> stored = KXGetDBFileUsingId<TYPE_BOOKFILTER>(info.id);
    if (!stored) {  // deleted meanwhile, perhaps before its list was made
        KXDeleteDBFileUsingKey(filter.booklist_key, TYPE_BOOK);
        return KXLOG(LOG_LEVEL_ERROR, "Unable to load bookfilter %s to save polltime", info.name.c_str());
    }
    // changed meanwhile: these are the former source's books
    if (!(*stored == filter)) return bookPoller().addRequest(info.id, 0);
    if (KXPutDBFileUsingKey<TYPE_BOOK>(filter.booklist_key, books) != 0)
        KXLOG(LOG_LEVEL_ERROR, "Could not store booklist for %s", info.name.c_str());
    stored->last_poll = std::time(nullptr);
    if (KXPutDBFileUsingId<TYPE_BOOKFILTER>(info.id, *stored) != 0)
        KXLOG(LOG_LEVEL_ERROR, "Unable to save polltime for bookfilter %s", info.name.c_str());
    if (logs)
        KXLOG(LOG_LEVEL_JOB, "Finished poll of Book %s elapsed time: %s", info.name.c_str(),
              ElapsedTime(std::time(nullptr) - start).c_str());
    if (status_changed) CmdBroadcastChange(KXLP_CHANGE_BOOKLISTS);
}

void pollBook(int id, unsigned flags)
{
    const std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(id);
    if (!settings) return KXLOG(LOG_LEVEL_ERROR, "Failed To open System Config File");
    if (!info) return KXLOG(LOG_LEVEL_ERROR, "Could Not Find bookfilter With ID: %d", id);
    const std::optional<BOOKFILTER> filter = KXGetDBFileUsingId<TYPE_BOOKFILTER>(id);
    if (!filter) return KXLOG(LOG_LEVEL_ERROR, "Unable to get Book config for %s aborting poll", info->name.c_str());
    if (filter->flags & BOOKFILTER_ENABLED && !filter->plugin_file_name.empty() &&
        isPollDue(filter->last_poll, filter->poll_interval, flags))
        KXPollBookfilter(*settings, *info, *filter, flags);
}

}  // namespace

POLLER& bookPoller()
{
    static POLLER* const poller = new POLLER({"book", "Book", true, polledBooks, pollBook});
    return *poller;
}

std::optional<std::string> testBookfilter(const BOOKFILTER& filter)
{
    const PLUGIN plugin = openPlugin(filter);
    const auto test = plugin ? KXDllSymbol<decltype(BookfilterTestPoll)>(plugin.get(), "BookfilterTestPoll") : nullptr;
    if (!test) return std::nullopt;
    const std::unique_ptr<REMOTESESSION> session = openSession(filter);
    if (!session) return "The source can't be reached";
    std::string message;
    if (test(KXGetSystemSettings().value_or(SYSTEMSETTINGS()), *session, filter, message) == 0) return "";
    return message.empty() ? "The source can't be polled" : message;
}

void BookfilterInvalidateJobQueueAndCache(int id, bool deleted)
{
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(id);
    if (!info) return KXLOG(LOG_LEVEL_ERROR, "Cannot find bookfilter id = %d", id);
    const std::lock_guard lock(storing);
    std::optional<BOOKFILTER> filter = KXGetDBFileUsingId<TYPE_BOOKFILTER>(id);
    if (!filter) return KXLOG(LOG_LEVEL_ERROR, "Cannot load bookfilter id = %d", id);
    if (filter->booklist_key.isSet()) {
        const int result = deleted ? KXDeleteDBFileUsingKey(filter->booklist_key, TYPE_BOOK)
                                   : KXPutDBFileUsingKey<TYPE_BOOK>(filter->booklist_key, {});
        if (result != 0)
            KXLOG(LOG_LEVEL_WARNING, "Warning: failed to %s jobqueue for bookfilter %s", deleted ? "delete" : "clear",
                  info->name.c_str());
    }
    filter->last_poll = 0;  // not of one that is about to go: its poll would make a new list
    if (!deleted && KXPutDBFileUsingId<TYPE_BOOKFILTER>(id, *filter) != 0)
        KXLOG(LOG_LEVEL_ERROR, "Failed to save bookfilter %s", info->name.c_str());
    CmdBroadcastChange(KXLP_CHANGE_BOOKLISTS);
}
