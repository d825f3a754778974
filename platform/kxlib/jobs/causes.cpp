/*
 * Keeps the latest failure cause of each job in a map under a mutex; taking a cause removes it, so
 * a later failure starts without one.
 */
#include "kxlib/jobs/causes.h"

#include "kxlib/log/log.h"

#include <cerrno>
#include <map>
#include <mutex>

namespace {

std::mutex mutex;
std::map<unsigned, KXFAILURECAUSE> causes;  // by job

}  // namespace

void KXNoteFailureCause(KXFAILURECAUSE cause)
{
    const std::lock_guard lock(mutex);
    // A thread that works for no job (0) notes nothing.
    if (const unsigned job = KXLOGJOB::current()) causes[job] = cause;
}

void KXNoteWriteError(int error)
{
    if (error == ENOSPC || error == EDQUOT) KXNoteFailureCause(FAILURE_NO_ROOM);
}

KXFAILURECAUSE KXTakeFailureCause(unsigned job_id)
{
    const std::lock_guard lock(mutex);
    const auto found = causes.extract(job_id);
    return found ? found.mapped() : FAILURE_OF_ITS_OWN;
}
