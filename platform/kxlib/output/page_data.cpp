/*
 * Keeps what a server has sent with each job and answers pages from it, or from this installation
 * where nothing was sent. KXSetPageData and KXSharePageData change the map under the mutex. The
 * readers look up the calling thread's job and get a shared pointer, so an entry can be erased
 * while a page still reads it.
 */
#include "kxlib/output/page_data.h"

#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

namespace {

std::mutex mutex;
// Made with new and not deleted, so threads that still run while the program exits find the map
// intact.
std::map<unsigned, std::shared_ptr<const PAGEDATA>>& data_of_jobs =
    *new std::map<unsigned, std::shared_ptr<const PAGEDATA>>;
std::atomic<bool> some_have_data = false;  // never on a server, where threads ask for every few lines

bool isOrLiesIn(const std::string& path, const std::string& directory)
{
    // The character after the directory must be a slash: "etc" covers "etc" and "etc/kx.conf", but
    // not "etcetera".
    return path.starts_with(directory) && (path.size() == directory.size() || path[directory.size()] == '/');
}

}  // namespace

std::shared_ptr<const PAGEDATA> KXPageData()
{
    if (!some_have_data) return nullptr;
    const std::lock_guard lock(mutex);
    const auto found = data_of_jobs.find(KXLOGJOB::current());
    return found == data_of_jobs.end() ? nullptr : found->second;
}

std::string KXPageDataPath(const std::string& path)
{
    const std::shared_ptr<const PAGEDATA> data = KXPageData();
    const bool was_sent =
        data && std::ranges::any_of(data->sent, [&](const std::string& sent) { return isOrLiesIn(path, sent); });
    return was_sent ? data->directory + '/' + path : path;
}

MAKERVALUES KXMakerValues()
{
    const std::shared_ptr<const PAGEDATA> data = KXPageData();
    return data ? data->makers : *KXGetVariables();
}

void KXSetPageData(unsigned job_id, std::shared_ptr<const PAGEDATA> data)
{
    const std::lock_guard lock(mutex);
    if (data) data_of_jobs[job_id] = std::move(data);
    else data_of_jobs.erase(job_id);
    // Set before the lock is released, so the flag and the map change together for other writers.
    some_have_data = !data_of_jobs.empty();
}

void KXSharePageData(unsigned job_id, unsigned made_job_id)
{
    const std::lock_guard lock(mutex);
    // Both jobs then hold the same object, but each entry is erased by its own id. The flag needs
    // no change, because an entry that is found means it is already true.
    if (const auto found = data_of_jobs.find(job_id); found != data_of_jobs.end())
        data_of_jobs[made_job_id] = std::shared_ptr(found->second);
}
