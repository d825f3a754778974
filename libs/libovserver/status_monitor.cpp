// Watches one network printer per monitor: a thread-pool task polls it, passes its status to a
// callback, and after an answer lets the poller do its upkeep. run() goes round through poll(),
// keepUp() and a pause that the wake descriptor can cut short. Other threads reach a monitor
// through its job calls or a process-wide set, whose mutex also guards the address and the first
// visit. A printer counts as silent after two unanswered polls, and only changes of that are
// logged.
#define KX_LOG_SOURCE "status"
#include "libs/libovserver/status_monitor.h"

#include "kxlib/log/filter.h"
#include "kxlib/output/printerstatus.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/store/store.h"
#include "libs/libovserver/network.h"

#include <algorithm>
#include <ctime>
#include <mutex>
#include <set>
#include <sys/eventfd.h>

using namespace std::chrono_literals;

namespace {

// One answer may be lost on its way, so a printer counts as silent only after the second.
constexpr unsigned unanswered_polls_of_a_silent_printer = 2;

// A job in work or an error halves 60 seconds to 30, though not after a refusal. A printer that
// can't be reached or isn't ready is left alone for 120.
std::chrono::seconds periodAfter(POLLRESULT result, bool changes_soon)
{
    switch (result) {
    case POLLRESULT::ANSWERED:
    case POLLRESULT::SILENT:
    case POLLRESULT::NO_STATUS: return changes_soon ? 30s : 60s;
    case POLLRESULT::REFUSED: return 60s;
    case POLLRESULT::UNREACHABLE:
    case POLLRESULT::NOT_READY: break;
    }
    return 120s;
}

// A message that comes and goes is written again only after so many times without it.
constexpr unsigned times_until_forgotten = 60;

// The pointers are valid while the mutex is held, because a monitor takes itself out under it
// before it is destroyed.
struct MONITORS {
    std::mutex mutex;
    std::set<STATUSMONITOR*> all;
};
MONITORS& monitors()
{
    static MONITORS monitors;
    return monitors;
}

// ": " and what went wrong first, if anything is known.
std::string reasonIn(const std::vector<LOGMESSAGE>& messages)
{
    const auto error = std::ranges::find_if(messages, [](const LOGMESSAGE& m) { return m.level <= LOG_LEVEL_WARNING; });
    return error == messages.end() ? "" : ": " + error->text;
}

}  // namespace

STATUSMONITOR::STATUSMONITOR(int printer_id, PRINTERSTATUSCALLBACK callback, POLLERMAKER make_poller)
    : printer_id_(printer_id), callback_(callback), make_poller_(std::move(make_poller)),
      wake_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
    const std::lock_guard lock(monitors().mutex);
    monitors().all.insert(this);
}

std::unique_ptr<STATUSMONITOR> STATUSMONITOR::start(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                    POLLERMAKER make_poller)
{
    if (!isNetworkDestinationFromPrinterid(printer_id)) return nullptr;
    std::unique_ptr<STATUSMONITOR> monitor(new STATUSMONITOR(printer_id, callback, std::move(make_poller)));
    // The task has a plain pointer, so the destructor must wait for it. If no task can be had, the
    // monitor is destroyed on return and takes itself out of the set.
    monitor->task_ = threadpoolExecute([self = monitor.get()](ABORTFLAG& stop) { self->run(stop); });
    if (!monitor->task_) return nullptr;
    return monitor;
}

// Leaves the set first, so askNow() and hurry() can't reach it any more. The mutex has to be free
// before join(), because the task takes it in ask() and noteVisit() and could otherwise never end.
STATUSMONITOR::~STATUSMONITOR()
{
    {
        const std::lock_guard lock(monitors().mutex);
        monitors().all.erase(this);
    }
    if (!task_) return;
    task_->abort();
    task_->join();
}

void STATUSMONITOR::jobStart(unsigned job_id)
{
    if (found_) job_id_ = static_cast<int>(job_id);
}

void STATUSMONITOR::jobEnd(unsigned)
{
    job_id_ = 0;
    // Lets noteSilence() try once more whether a printer without status takes data.
    job_ended_ = true;
    if (has_error_) ::eventfd_write(wake_.get(), 1);  // it may be over, and jobs wait to hear of it
}

void STATUSMONITOR::askNow(const std::string& address)
{
    const std::lock_guard lock(monitors().mutex);
    for (const STATUSMONITOR* monitor : monitors().all)
        if (monitor->address_ == address) ::eventfd_write(monitor->wake_.get(), 1);
}

std::optional<FIRSTVISIT> STATUSMONITOR::hurry(int printer_id)
{
    const std::lock_guard lock(monitors().mutex);
    const auto monitor = std::ranges::find(monitors().all, printer_id, &STATUSMONITOR::printer_id_);
    if (monitor == monitors().all.end()) return std::nullopt;
    constexpr auto longest_between_calls = 5s;
    FIRSTVISIT& visit = (*monitor)->first_visit_;
    const auto now = std::chrono::steady_clock::now();
    // Calls at 0, 3 and 6 seconds belong to one wait. The next at 12 seconds begins another, with
    // its own start time and a fresh chance after a failure.
    if (now - std::exchange((*monitor)->last_hurry_, now) > longest_between_calls) {  // somebody begins to wait
        visit.since = now;
        (*monitor)->visit_has_failed_ = false;
    }
    // A wake-up during a poll or upkeep would stay in the counter and cause another poll right
    // after it.
    if ((*monitor)->pauses_ && visit.state != FIRSTVISIT::COMPLETE) ::eventfd_write((*monitor)->wake_.get(), 1);
    return visit;
}

void STATUSMONITOR::run(const ABORTFLAG& stop)
{
    while (!stop) {
        const POLLRESULT result = poll(stop);
        // One that has told its name will do so again. Until then, another printer may have its address.
        const bool is_ours = result == POLLRESULT::ANSWERED || (result == POLLRESULT::NO_STATUS && identity_.empty());
        if (is_ours && !stop) keepUp(stop);
        // Rounded up, so 0.4 ms left make a pause of 1 ms. Upkeep may run past the next poll; the
        // negative rest then becomes 0.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(next_poll_ - std::chrono::steady_clock::now());
        pollfd woken{wake_.get(), POLLIN, 0};
        eventfd_t times;
        pauses_ = true;
        const bool is_woken = KXPoll({&woken, 1}, std::max(left, 0ms), &stop) > 0;
        pauses_ = false;
        if (is_woken) ::eventfd_read(wake_.get(), &times);
    }
}

POLLRESULT STATUSMONITOR::poll(const ABORTFLAG& stop)
{
    const std::int64_t begun = std::time(nullptr);
    MESSAGES messages;
    POLLRESULT result;
    {
        const KXLOGFILTER keep([&](const LOGMESSAGE& message) {
            messages.push_back(message);
            return false;
        });
        result = guarded(POLLRESULT::NOT_READY, [&] {
            const std::string before = identity_;
            const POLLRESULT answer = ask(stop);
            // Another printer may have taken over the address. If the name was A before and is B
            // now, status and messages of the two would mix, so a new poller asks again. A first
            // name is no change.
            if (before.empty() || identity_ == before) return answer;
            poller_.reset();
            messages.clear();
            return ask(stop);
        });
    }
    next_poll_ = std::chrono::steady_clock::now() + deviceTime(periodAfter(result, job_id_ > 0 || has_error_));
    // An aborted poll says nothing about the printer, so it mustn't count as silence.
    if (stop) return result;
    const KXLOGFILTER write_all([](const LOGMESSAGE&) { return true; });  // also during upkeep, which has a filter
    if (result == POLLRESULT::ANSWERED) noteAnswer();
    if (result == POLLRESULT::ANSWERED || result == POLLRESULT::NOT_READY) {
        writeNews(messages, told_by_polls_);
    } else {
        // The next poll then makes a new poller with a blank status. After NO_STATUS it stays, as
        // keepUp() may need it.
        if (result != POLLRESULT::NO_STATUS) poller_.reset();
        noteSilence(begun, messages, stop);
    }
    return result;
}

POLLRESULT STATUSMONITOR::ask(const ABORTFLAG& stop)
{
    std::string address = address_;
    // A lookup may block, so while a poller gets answers the known address is kept.
    if ((!poller_ || unanswered_ > 0) && extractTCPIPAddressFromPrinterid(printer_id_, address) != 0)
        return POLLRESULT::UNREACHABLE;
    if (!poller_ || address != address_) {
        {
            const std::lock_guard lock(monitors().mutex);
            address_ = address;
        }
        found_ = true;
        status_ = {.printer_id = printer_id_};
        poller_ = make_poller_(address);
    }
    const POLLRESULT result = poller_->poll(status_, stop);
    if (!poller_->identity.empty()) identity_ = poller_->identity;
    return result;
}

void STATUSMONITOR::noteAnswer()
{
    if (std::exchange(silence_, ANSWERS) != ANSWERS)
        KXLOG(LOG_LEVEL_SERVER, "The printer %s answers again", printerName().c_str());
    unanswered_ = 0;
    if (first_visit_.state == FIRSTVISIT::IN_VAIN) noteVisit(FIRSTVISIT::GOES_ON);
    if (status_ != PRINTERSTATUS{.printer_id = printer_id_}) passOn(status_);
}

void STATUSMONITOR::noteSilence(std::int64_t since, const MESSAGES& messages, const ABORTFLAG& stop)
{
    // The silence dates from the start of the first unanswered poll. Only the second gets past the
    // next line.
    if (unanswered_++ == 0) silent_since_ = since;
    if (unanswered_ < unanswered_polls_of_a_silent_printer) return;
    // Connections without data would keep a printer from sleeping. Whether it still takes data shows at its next job.
    if (!job_ended_.exchange(false) && silence_ == GIVES_NO_STATUS) return;
    const SILENCE silence = takesPrintData(printer_id_, job_id_ > 0, stop) ? GIVES_NO_STATUS : DOESNT_ANSWER;
    if (stop || silence == silence_) return;
    // Until now it took data, so the silence begins with this poll and not with the first that
    // brought no status.
    if (silence_ == GIVES_NO_STATUS) silent_since_ = since;
    silence_ = silence;
    KXLOG(LOG_LEVEL_WARNING, "The printer %s %s%s", printerName().c_str(),
          silence == GIVES_NO_STATUS ? "gives no status" : "doesn't answer", reasonIn(messages).c_str());
    passOn({.printer_id = printer_id_, .silent_since = silence == GIVES_NO_STATUS ? 0 : silent_since_});
}

void STATUSMONITOR::keepUp(const ABORTFLAG& stop)
{
    const std::shared_ptr<PRINTERPOLLER> poller = poller_;  // polls may replace it
    const std::string printer = identity_;
    // Lets status polls go on while upkeep runs. The answer is false at a stop, after two
    // unanswered polls, or when another printer has the address, as there is no point in going on
    // then.
    poller->poll_meanwhile = [&] {
        noteVisit(FIRSTVISIT::GOES_ON);
        if (std::chrono::steady_clock::now() >= next_poll_) poll(stop);
        return !stop && unanswered_ < unanswered_polls_of_a_silent_printer && identity_ == printer;
    };
    MESSAGES messages;
    UPKEEP result;
    {
        // This may take minutes, so what isn't about a failure is written at once.
        const KXLOGFILTER keep([&](const LOGMESSAGE& message) {
            // After a failure the next try repeats the same steps, so its progress isn't written
            // again.
            if (message.level > LOG_LEVEL_WARNING) return !upkeep_failed_;
            messages.push_back(message);
            return false;
        });
        result = guarded(UPKEEP::FAILED, [&] { return poller->upkeep(stop); });
    }
    // An upkeep that was cut off is neither a success nor a failure, so nothing is noted.
    const bool was_cut_off = stop || !poller_ || identity_ != printer;
    if (was_cut_off) return;
    noteVisit(result == UPKEEP::FAILED ? FIRSTVISIT::IN_VAIN : FIRSTVISIT::COMPLETE);
    if (result == UPKEEP::NOTHING_DUE) return;
    // Only changes are logged: failed, failed, done gives one warning and one message of success.
    const bool failed_before = std::exchange(upkeep_failed_, result == UPKEEP::FAILED);
    if (!upkeep_failed_) writeNews(messages, told_by_upkeep_);
    if (upkeep_failed_ && !failed_before)
        KXLOG(LOG_LEVEL_WARNING, "The papers and calibration data of the printer %s can't be fetched%s",
              printerName().c_str(), reasonIn(messages).c_str());
    if (failed_before && !upkeep_failed_)
        KXLOG(LOG_LEVEL_SERVER, "The papers and calibration data of the printer %s have been fetched",
              printerName().c_str());
}

void STATUSMONITOR::noteVisit(FIRSTVISIT::STATE state)
{
    const std::lock_guard lock(monitors().mutex);
    // COMPLETE is final. IN_VAIN gives way only to COMPLETE, until hurry() begins a new wait and
    // allows the other states again.
    if (first_visit_.state == FIRSTVISIT::COMPLETE) return;
    if (visit_has_failed_ && state != FIRSTVISIT::COMPLETE) return;  // another try repeats the same steps
    first_visit_ = {state, std::chrono::steady_clock::now()};
    visit_has_failed_ = state == FIRSTVISIT::IN_VAIN;
}

void STATUSMONITOR::passOn(PRINTERSTATUS status)
{
    removeControlCharacters(status);
    has_error_ = !status.errors.empty();
    if (has_error_) status.state = PRINTERSTATE_ERROR;  // paper may run out in the middle of a page
    if (callback_) callback_(printer_id_, status);
}

std::string STATUSMONITOR::printerName() const { return KXGetDBFINFO(printer_id_).value_or(DBASEFILEINFO()).name; }

// Writes the messages that haven't come for long.
void STATUSMONITOR::writeNews(const MESSAGES& messages, WRITTEN& written) const
{
    // Each call counts as one time. A message written at call 0 and missing since is dropped at
    // call 61, and written if it comes then. Had it come at call 60, it would only be set back to
    // 0.
    for (auto& [text, times_without] : written) ++times_without;
    std::erase_if(written, [](const auto& text) { return text.second > times_until_forgotten; });
    for (const LOGMESSAGE& message : messages)
        if (written.insert_or_assign(message.text, 0).second)
            LogError(message.module, message.routine, message.level, printerName() + ": " + message.text);
}
