#pragma once
// Follows one network printer on a task of its own: it is asked at once, and then every 60 seconds, every 30 while a
// job is delivered or it has an error, and every 120 while it can't be reached. What is asked, and how, is the poller's
// matter. That a printer has fallen silent, has returned, or doesn't give its papers is told here, once and with its
// name.

#include "kxlib/files/unique_fd.h"
#include "kxlib/plugins/output_driver.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/pool.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>

struct LOGMESSAGE;

enum class POLLRESULT {
    ANSWERED,     // the next poll comes in 30 or 60 seconds
    SILENT,       // nothing that could be read has come; the next poll comes as after an answer
    NO_STATUS,    // likewise, but the printer is there, and may give its papers all the same
    REFUSED,      // in 60 seconds, also during a job
    UNREACHABLE,  // in 120 seconds
    NOT_READY     // in 120 seconds: the server lacks something that it needs to ask, which tells nothing of the printer
};

enum class UPKEEP { NOTHING_DUE, DONE, FAILED };
using GOESON = std::function<bool()>;

// A poller's work that rests for a while after it was done.
class CHORE {
public:
    bool due() const { return std::chrono::steady_clock::now() >= next_; }
    void restFor(std::chrono::seconds period) { next_ = std::chrono::steady_clock::now() + deviceTime(period); }

private:
    std::chrono::steady_clock::time_point next_;
};

// A maker's way of asking one printer. When nobody is there, the next poll gets a new poller: who answers then may be
// another printer, perhaps at another address.
//
// All calls come from the monitor's task, and every wait in them takes `stop`. What they throw is logged and ends only
// the call. What they log is written once, however often it is repeated, and not at all when the printer is silent.
class PRINTERPOLLER {
public:
    virtual ~PRINTERPOLLER() = default;

    // Renews the status, which the monitor keeps from poll to poll and passes on after an answer.
    virtual POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) = 0;

    // Fetches the papers, calibration data and so on that are due. It is called after each poll that was answered;
    // after one without a status only if the printer has never told its identity.
    virtual UPKEEP upkeep(const ABORTFLAG&) { return UPKEEP::NOTHING_DUE; }

    // The printer's model or serial number, which poll() sets; empty if the printer hasn't told it. A change means that
    // another printer has taken the address. The monitor then begins with a new poller and an empty status at once.
    std::string identity;

    // Upkeep that may last calls this between its steps, so that the status stays true: the monitor polls if it is time
    // to. The upkeep ends when the answer is false: the printer is silent, another one has its address, or the monitor
    // stops.
    GOESON poll_meanwhile = [] { return true; };
};
using POLLERMAKER = std::function<std::unique_ptr<PRINTERPOLLER>(const std::string& address)>;

// How far a monitor has got with its printer, which is asked for its status first and then for papers and the like.
struct FIRSTVISIT {
    enum STATE {
        IN_VAIN,  // so far: the printer hasn't answered, or the papers can't be fetched
        GOES_ON,
        COMPLETE
    } state = IN_VAIN;
    std::chrono::steady_clock::time_point since;  // that state, the last step on the way, or the wait for it
};

class STATUSMONITOR {
public:
    // The result is null, without a message, for a printer that isn't on the network.
    static std::unique_ptr<STATUSMONITOR> start(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                POLLERMAKER make_poller);
    ~STATUSMONITOR();  // ends any wait at once

    // Any thread may call these. The new period holds from the next poll on. Jobs that begin before the printer's
    // address is known are ignored.
    void jobStart(unsigned job_id);
    void jobEnd(unsigned job_id);

    // The monitors of the printer at that address ask it at once, and then fetch what is due.
    static void askNow(const std::string& address);

    // For whoever waits for a new printer. While the visit isn't complete, each call ends the pause between two polls.
    // There is no result for a printer without a monitor.
    static std::optional<FIRSTVISIT> hurry(int printer_id);

private:
    using MESSAGES = std::vector<LOGMESSAGE>;
    using WRITTEN = std::map<std::string, unsigned>;  // texts, and how many times in a row they haven't come since
    enum SILENCE { ANSWERS, GIVES_NO_STATUS, DOESNT_ANSWER };  // the second one takes print data all the same

    STATUSMONITOR(int printer_id, PRINTERSTATUSCALLBACK callback, POLLERMAKER make_poller);
    void run(const ABORTFLAG& stop);
    POLLRESULT poll(const ABORTFLAG& stop);
    POLLRESULT ask(const ABORTFLAG& stop);
    void noteAnswer();
    void noteSilence(std::int64_t since, const MESSAGES& messages, const ABORTFLAG& stop);
    void keepUp(const ABORTFLAG& stop);
    void noteVisit(FIRSTVISIT::STATE state);
    void passOn(PRINTERSTATUS status);
    std::string printerName() const;
    void writeNews(const MESSAGES& messages, WRITTEN& written) const;

    const int printer_id_;
    const PRINTERSTATUSCALLBACK callback_;
    const POLLERMAKER make_poller_;

    // These are the task's own.
    std::shared_ptr<PRINTERPOLLER> poller_;  // null while nobody is there
    std::chrono::steady_clock::time_point next_poll_;
    PRINTERSTATUS status_;
    std::string identity_;           // of the printer that told it last
    unsigned unanswered_ = 0;        // polls, one after the other
    std::int64_t silent_since_ = 0;  // when the first of them began
    SILENCE silence_ = ANSWERS;      // as it was told
    bool upkeep_failed_ = false;
    WRITTEN told_by_polls_, told_by_upkeep_;

    // These are guarded by the lock of the list of monitors.
    std::string address_;  // that it asks
    FIRSTVISIT first_visit_;
    bool visit_has_failed_ = false;  // since somebody waits for it
    std::chrono::steady_clock::time_point last_hurry_;
    const UniqueFd wake_;  // an event that ends the pause between two polls
    std::atomic<bool> pauses_ = false;

    std::atomic<bool> found_ = false;
    std::atomic<int> job_id_ = 0;
    std::atomic<bool> has_error_ = false;  // as it was told last
    std::atomic<bool> job_ended_ = false;  // since the last look at whether the printer takes print data
    std::optional<KXTASK> task_;
};
