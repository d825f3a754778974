// For tests: an input filter and a book filter that poll the directory "out" of an FTP server. Each file there is a job
// or a book; one whose name ends in ".list" holds the path of the job's document.
#include "kxlib/net/remote.h"
#include "kxlib/plugins/book_filter.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <fstream>

// Both polls list the directory and compare it with what was known before, but they keep that
// knowledge in different places. InputFilterPoll stores its jobs in a database file under the
// filter's joblist_key and appends the entries with new names. BookfilterPoll stores nothing: it
// builds a fresh list and compares it with the caller's.
std::optional<INPUTFILTERINFO> InputFilterGetInfo()
{
    return INPUTFILTERINFO{.display_name = "FTP source", .version = "1"};
}
std::optional<BOOKFILTERINFO> BookfilterGetInfo()
{
    return BOOKFILTERINFO{.display_name = "FTP books", .version = "1"};
}

int InputFilterPoll(const SYSTEMSETTINGS&, const DBASEFILEINFO& info, INPUTFILTER& filter, unsigned& options)
{
    const auto session = FtpOpen(filter.address, filter.user_name, filter.password);
    std::vector<DIRENTRY> entries;
    if (!session || session->list("out", entries) != 0) return -1;
    std::vector<POLLEDJOB> jobs = KXGetDBFileUsingKey(filter.joblist_key).value_or(std::vector<POLLEDJOB>{});
    const std::size_t known = jobs.size();
    for (const DIRENTRY& entry : entries) {
        // The name alone identifies a job, so a file replaced under the same name isn't taken
        // again, even if its size differs.
        if (std::ranges::count(jobs, entry.name, &POLLEDJOB::remote_id)) continue;
        std::string path = "out/" + entry.name;
        // A list that can't be fetched or holds no word ends the poll before anything is stored,
        // so the entries before it are new again next time.
        if (path.ends_with(".list") &&
            (session->get(path, "fetched.list", nullptr) != 0 || !(std::ifstream("fetched.list") >> path)))
            return -1;
        jobs.push_back({.remote_id = entry.name,
                        .name = entry.name,
                        .size = entry.size,
                        .files = {{.path = path, .size = entry.size}}});
    }
    // Jobs are appended and not removed, so an equal count means that nothing new was found.
    if (jobs.size() == known) options |= POLL_UNCHANGED;
    if (filter.joblist_key.isSet()) return KXPutDBFileUsingKey(filter.joblist_key, jobs);
    filter.joblist_key = KXPutNewDBFile<TYPE_POLLEDJOB>(info.name, jobs)->key;
    return 0;
}

std::vector<BOOK> BookfilterPoll(const SYSTEMSETTINGS&, REMOTESESSION& session, const BOOKFILTER&,
                                 std::vector<BOOK>& current, const DBASEFILEINFO&, unsigned, bool& status_changed)
{
    std::vector<DIRENTRY> entries;
    // A failed listing keeps the known books and leaves status_changed as the caller set it.
    if (session.list("out", entries) != 0) return current;
    std::vector<BOOK> books;
    for (const DIRENTRY& entry : entries) books.push_back({.name = entry.name});
    status_changed = books != current;
    return books;
}
