#pragma once
// What one step of a job has to say, and why it has failed. Its errors and warnings are kept apart from the server's
// log, where those of other jobs would push them out. However much a document talks, only the first and the last ones
// stay, and long ones are cut.

#include "kxlib/log/log.h"

#include <memory>
#include <string>

// Where the fault doesn't lie in the page that the step works on. Drivers and input filters answer with plain numbers,
// so whoever finds the cause notes it for the step, and the step's host asks for it.
enum KXFAILURECAUSE {
    FAILURE_OF_ITS_OWN,
    FAILURE_OF_PAGE,      // its document can go on behind it
    FAILURE_OF_DOCUMENT,  // its further pages can't be read either
    FAILURE_NO_ROOM,
    FAILURE_PROGRAM_KILLED,  // from outside, while it worked for the step
    FAILURE_OTHER_FONTS      // the page uses fonts of the system, and those of this machine aren't the server's
};
void KXNoteFailureCause(KXFAILURECAUSE cause);  // the first one counts
// Where a write has failed: its error number, which tells a full disk from the rest. The directory is for files that
// may lie on another disk than the pages.
void KXNoteWriteError(int error, const std::string& directory = {});

// Until it goes, this thread and the tasks that it starts log for that job. All that is logged for the job meanwhile,
// on any thread, is the step's.
class KXSTEPLOG {
public:
    explicit KXSTEPLOG(unsigned job_id);
    ~KXSTEPLOG();
    KXSTEPLOG(const KXSTEPLOG&) = delete;

    // The step goes on with another job, such as the next page of its document. From here on the log is that job's, and
    // empty. For the thread that made the log.
    void goOnWith(unsigned job_id);

    std::vector<LOGMESSAGE> messages() const;  // errors and warnings, the oldest first
    KXFAILURECAUSE cause() const;
    std::string fullDirectory() const;  // with FAILURE_NO_ROOM, if it was noted

    struct STEP;

private:
    const std::unique_ptr<STEP> step_;
    const KXLOGJOB thread_;
};
