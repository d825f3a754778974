/*
 * Turns events of jobs, media and printers into mails and sends them from a thread of its own. A
 * notify function words the message and finds the event, tellUsers picks the users who get it, and
 * addNotification puts one mail for each into a shared list. NotificationThread empties that list
 * under its mutex, sends without holding it, and keeps what failed for the moment in a list that
 * no other thread sees. Mails live in memory alone, so a restart loses them. The flag
 * server_shutting_down has to be set before KXStopNotification is called.
 */
#include "programs/ovserver/notifications/notify.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/net/mail.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/pool.h"
#include "libs/libovserver/notification_mail.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"
#include "shared/daemon/discovery.h"
#include "shared/render/job/process.h"

#include <algorithm>

namespace {

using CLOCK = std::chrono::steady_clock;

struct NOTIFICATION {
    std::string recipient, subject, body;
    int tries = 0;
    // The clock's epoch, which has passed, so a new mail is due at once.
    CLOCK::time_point next_try{};
};
// The mutex guards the list and is held just to add or to take mails. The event tells the thread
// that there is something to look at.
struct NOTIFICATIONINFO {
    std::mutex mutex;
    std::vector<NOTIFICATION> mails;
    KXEVENT changed;
};
NOTIFICATIONINFO notificationinfo;

// Many mail servers refuse a stranger's first mail, and take it when it comes again some minutes later. Others are away
// for a while.
constexpr std::chrono::minutes first_pause(10);  // and each further one is ten minutes longer
constexpr int most_tries = 12;                   // half a day
constexpr std::size_t most_waiting = 100;        // the latest

// Ends on server_shutting_down and not on the flag that the pool passes. Woken without that flag
// set, it finds nothing new and goes back to waiting.
void NotificationThread(ABORTFLAG&)
{
    std::vector<NOTIFICATION> waiting;  // for their next try
    while (!server_shutting_down) {
        // Mails that have waited come first and new ones behind them, so the oldest stay at the
        // front, where the limit below cuts.
        std::vector<NOTIFICATION> mails = std::exchange(waiting, {});
        {
            // Just the move is done under the lock. A slow mail server would otherwise hold up
            // everyone who has a mail to add.
            const std::lock_guard lock(notificationinfo.mutex);
            std::ranges::move(notificationinfo.mails, std::back_inserter(mails));
            notificationinfo.mails.clear();
        }
        // Read anew in each round that has mails, so a changed mail server counts from the next
        // round on. Settings that can't be read leave the server empty, which drops the mails.
        const SYSTEMSETTINGS settings =
            mails.empty() ? SYSTEMSETTINGS() : KXGetSystemSettings().value_or(SYSTEMSETTINGS());
        const std::string& server = settings.mail_server;
        const std::string sender = notificationSender(settings);
        for (NOTIFICATION& mail : mails) {
            // What is left of the round is dropped here, mails that waited for a further try
            // included, since they were taken out of the waiting list above.
            if (server_shutting_down || server.empty()) break;
            if (CLOCK::now() >= mail.next_try) {
                const int result =
                    mailSend(server, sender, mail.recipient, mail.subject, mail.body, &server_shutting_down);
                // Just -1 leads to another try; any other result is the end of the mail. The
                // twelfth failure ends it too.
                if (result != -1 || ++mail.tries == most_tries) continue;
                // The pause grows with the failures: 10 minutes after the first, 20 after the
                // second, 110 after the eleventh. Together that is 660 minutes, or eleven hours,
                // between the first try and the last.
                mail.next_try = CLOCK::now() + deviceTime(mail.tries * first_pause);
            }
            waiting.push_back(std::move(mail));
        }
        // With 130 waiting, the first 30 go and the latest 100 stay.
        if (waiting.size() > most_waiting) waiting.erase(waiting.begin(), waiting.end() - most_waiting);
        constexpr auto for_ever = std::chrono::milliseconds::max();
        // While something waits, the thread looks once a minute, so a further try may come up to a
        // minute late. With nothing waiting it sleeps until someone posts.
        notificationinfo.changed.wait(waiting.empty() ? for_ever : deviceTime(std::chrono::minutes(1)));
    }
}

void addNotification(const std::string& recipient, const std::string& subject, const std::string& body)
{
    if (server_shutting_down) return;
    {
        const std::lock_guard lock(notificationinfo.mutex);
        notificationinfo.mails.push_back({recipient, subject, body});
    }
    // Posted after the lock is released, so the woken thread doesn't run straight into a held
    // mutex.
    notificationinfo.changed.post();
}

// Anybody can have jobs printed or fail where nobody logs in, as many as he likes.
enum BUDGET { OF_USERS, OF_STRANGERS };

BUDGET budgetFor(const KXJOB& job) { return job.flags2 & JOB2_WITHOUT_LOGIN ? OF_STRANGERS : OF_USERS; }

using OWNERS = std::vector<std::optional<OWNERSHIP>>;

// One mail for each user who asked for the event and holds that right on anything that the message is about.
void tellUsers(int event, const OWNERS& owners, unsigned right, const std::string& subject, std::string body,
               BUDGET budget = OF_USERS)
{
    // Footer and signature are added once, before the loop, because all users get the same text.
    body += notification_footer;
    if (const std::optional<OEMINFO> product = KXGetOEMInfo())
        body += "\nRegards,\n\n" + product->product + ' ' + KXGetProductInfo().version + '\n';
    const auto users = KXPeekDBFile<TYPE_USERACCOUNT>(KXGetFirstDBFileId(TYPE_USERACCOUNT));
    if (!users) return;
    for (const USERACCOUNT& user : *users) {
        // One owner on whom the user has the right is enough, and several still make one mail,
        // since the loop goes over users and not over owners.
        const auto isPermitted = [&](const auto& owner) {
            return isOperationPermitted(owner, user.uid, user.gid, right);
        };
        if (user.email.empty() || std::ranges::find(user.events, event) == user.events.end() ||
            std::ranges::none_of(owners, isPermitted))
            continue;
        // Asked last and just for jobs of strangers: it is asked once for each mail that would go
        // out, so users who don't want the mail and jobs of logged-in users don't come this far.
        if (budget == OF_STRANGERS && !mayMailOfStrangersJob())
            KXLOG(LOG_LEVEL_WARNING, "Too many jobs of inputs without a login: no mail tells %s that %s",
                  user.name.c_str(), subject.c_str());
        else addNotification(user.email, subject, body);
    }
}

// No name, no line: a mail never shows a label with nothing behind it.
std::string line(const char* what, const std::string& name)
{
    return name.empty() ? "" : std::string(what) + ": " + name + '\n';
}

// A sheet refers to the jobs that lie on it by their ids. Entries with files of their own are no
// such references, and jobs that can't be found any more are left out, so the result may be
// shorter than the sheet's list.
std::vector<std::shared_ptr<const KXJOB>> pagesOnSheet(const KXJOB& job, RIPJOBPAGETYPE type = PAGE_NEST)
{
    std::vector<std::shared_ptr<const KXJOB>> pages;
    for (const RIPJOBPAGE& entry : job.output_pages) {
        const bool is_on_sheet = entry.type == type && entry.files.empty();
        if (auto page = is_on_sheet ? KXJobFindByJobIDReadonly(entry.page_number) : nullptr)
            pages.push_back(std::move(page));
    }
    return pages;
}

std::string describe(const KXJOB& job)
{
    // Without a page set-up there are no names to tell, and the mail does without this whole part.
    if (!job.pagesetup_key.isSet()) return {};
    const JOBNAMES names = namesForJob(job);
    std::string pages;
    for (const auto& page : pagesOnSheet(job)) pages += (pages.empty() ? "" : ", ") + page->name;
    return '\n' + line("Media", names.media) + line("Pagesetup", names.pagesetup) + line("Output", names.output) +
           line("Pages", pages);
}

// Empty for no messages, which notifyJobDone uses to leave out the heading as well.
std::string linesOf(const std::vector<LOGMESSAGE>& messages)
{
    std::string lines;
    for (const LOGMESSAGE& message : messages)
        lines += KX_ctime(message.time) + ' ' + message.module + " [" + message.routine + "] " + message.text + '\n';
    return lines;
}

// With those of the pages on a sheet or of a two-sided document, which often share one.
std::vector<LOGMESSAGE> warningsOf(const KXJOB& job)
{
    // The job's own messages stay as they are. One from a page is added if its text isn't there
    // yet; time and module don't count, so the same warning from both sides of a letter appears
    // once.
    std::vector<LOGMESSAGE> warnings = job.log;
    for (const RIPJOBPAGETYPE type : {PAGE_NEST, PAGE_DUPLEX})
        for (const auto& page : pagesOnSheet(job, type))
            for (const LOGMESSAGE& warning : page->log)
                if (std::ranges::count(warnings, warning.text, &LOGMESSAGE::text) == 0) warnings.push_back(warning);
    return warnings;
}

// A sheet belongs to the owner of its first page. Those of the others are told, too.
void tellOfJob(int event, const KXJOB& job, const std::string& subject, const std::string& body)
{
    // The sheet's own owner is always in the list, so a job without pages below it is told of as
    // well. Owners of the two sides of a document aren't added, since just PAGE_NEST entries are
    // looked up.
    OWNERS owners{job.ownership};
    for (const auto& page : pagesOnSheet(job)) owners.push_back(page->ownership);
    tellUsers(event, owners, PERMISSION_WRITE, subject, body, budgetFor(job));
}

// The words in the second column have to fit behind both "has failed" in the subject and "has
// failed while" in the body. A job in a queue that isn't listed here tells nobody. Joining pages
// has no event of its own and counts as printing.
constexpr struct {
    KXQUEUE queue;
    const char* doing;
    int event;
} failures[] = {{QUEUE_SPOOL, "spooling", NOTIFY_JOB_SPOOL_FAILED},
                {QUEUE_IMAGE, "imaging", NOTIFY_JOB_IMAGE_FAILED},
                {QUEUE_NEST, "joining pages", NOTIFY_JOB_PRINT_FAILED},
                {QUEUE_DUPLEX, "joining pages", NOTIFY_JOB_PRINT_FAILED},
                {QUEUE_PRINT, "printing", NOTIFY_JOB_PRINT_FAILED},
                {QUEUE_AUTODETECT, "autodetecting", NOTIFY_JOB_AUTODETECT_FAILED},
                {QUEUE_RENDER, "rendering", NOTIFY_JOB_RENDER_FAILED},
                {QUEUE_ASSET, "asset", NOTIFY_JOB_ASSET_FAILED}};

// The order matters: the first match is taken, so the highest has to come first. A copy that takes
// the use from 40 to 96 percent passes four of these, and the users are told of 95 alone.
constexpr struct {
    double used;
    int event;
} media_thresholds[] = {{100, NOTIFY_MEDIA_NONE},
                        {95, NOTIFY_MEDIA_5},
                        {90, NOTIFY_MEDIA_10},
                        {75, NOTIFY_MEDIA_25},
                        {50, NOTIFY_MEDIA_50}};

}  // namespace

int KXInitialiseNotification() { return threadpoolExecute(NotificationThread) ? 0 : -1; }

void KXStopNotification() { notificationinfo.changed.post(); }

// An event that a table above or a function below uses has to be listed here too, or no user could
// choose it.
std::vector<NOTIFYEVENT> notificationEvents()
{
    return {{NOTIFY_JOB_SPOOL_FAILED, "Job Spooling Failed", "A job has failed to spool."},
            {NOTIFY_JOB_AUTODETECT_FAILED, "Job Autodetection Failed",
             "The kind of data contained in a job could not be determined."},
            {NOTIFY_JOB_IMAGE_FAILED, "Job Imaging Failed", "A job has failed to image."},
            {NOTIFY_JOB_RENDER_FAILED, "Job Rendering Failed", "A job has failed to render."},
            {NOTIFY_JOB_PRINT_FAILED, "Job Printing Failed", "A job has failed to print."},
            {NOTIFY_SERVER_CRASH, "Server Crash", "The server crashed unexpectedly."},
            {NOTIFY_MEDIA_50, "50% Media Remaining", "There is 50% media remaining."},
            {NOTIFY_MEDIA_25, "25% Media Remaining", "There is 25% media remaining."},
            {NOTIFY_MEDIA_10, "10% Media Remaining", "There is 10% media remaining."},
            {NOTIFY_MEDIA_5, "5% Media Remaining", "There is 5% media remaining."},
            {NOTIFY_MEDIA_NONE, "No Media Remaining", "There is no media remaining."},
            {NOTIFY_JOB_ASSET_FAILED, "Job Asset Processing Failed", "An asset job has failed to process."},
            {NOTIFY_CALCHECK_FAILED, "Automatic Calcheck Failed",
             "Automatic Calcheck of printer using the built-in spectrophotometer has failed."},
            {NOTIFY_UPDATES_AVAILABLE, "Software Updates Available",
             "There are software updates available for the server."},
            {NOTIFY_JOB_PRINTED, "Job Printing Completed", "A job has finished printing."}};
}

void notifyJobFailed(const KXJOB& job)
{
    // The queue is what tells the step that failed, so this has to be called while the job is
    // still in it.
    const auto failure = std::ranges::find(failures, job.queue, [](const auto& one) { return one.queue; });
    if (!notification_mode_enabled || failure == std::end(failures)) return;
    const std::string doing = failure->doing;
    // A job that waits for paper hasn't failed but uses the event of its queue. The mail then says
    // what it waits for, as in "Plan waits: only 914 mm fit."
    const bool waits = job.status == JOBSTATUS_WAITING_MEDIA;
    std::string body =
        job.name + (waits ? " waits: " + job.waits_for : " has failed while " + doing) + ".\n" + describe(job);
    if (!job.log.empty()) body += "\nThe following errors were generated while processing the job\n" + linesOf(job.log);
    tellOfJob(failure->event, job, job.name + (waits ? " doesn't fit on its paper" : " has failed " + doing), body);
}

void notifyJobDone(const KXJOB& job)
{
    if (!notification_mode_enabled || (job.queue != QUEUE_PRINT && job.queue != QUEUE_DONE)) return;
    std::string body = job.name + " has finished printing.\n" + describe(job);
    if (const std::string warnings = linesOf(warningsOf(job)); !warnings.empty())
        body += "\nThe following warnings were generated while processing the job\n" + warnings;
    tellOfJob(NOTIFY_JOB_PRINTED, job, job.name + " has finished printing", body);
}

void notifyMediaUse(KXKEYTO<TYPE_MEDIASETUP> media, double before, double after)
{
    // The lower bound is open and the upper one closed, so copies that follow on each other pass a
    // threshold just once. From 40 to 60 tells of 50, from 60 to 80 of 75, and from 100 to 120 of
    // nothing.
    const auto crossed =
        std::ranges::find_if(media_thresholds, [&](const auto& one) { return before < one.used && after >= one.used; });
    if (!notification_mode_enabled || crossed == std::end(media_thresholds)) return;
    const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(KXDBFindIdFromKey(media, TYPE_MEDIASETUP));
    if (!info) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load requested media");
        return;
    }
    // The half rounds to the nearest whole percent: 77.3 used gives 23.2, which is cut to 23. This
    // text isn't used once the media is out, so a negative share never appears.
    const std::string left =
        "Supplies for media " + info->name + " are at " + std::to_string(static_cast<int>(100.5 - after)) + " percent";
    const bool out = after >= 100;
    tellUsers(crossed->event, {info->ownership}, PERMISSION_READ, out ? "Out of media " + info->name : left,
              out ? "Supplies for media " + info->name +
                        " have been exhausted and you need to order some more if you have not already done so.\n"
                  : left + " and will run out soon.\n");
}

void notifyCalcheckFailed(const KXJOB& job)
{
    if (!notification_mode_enabled) return;
    const JOBNAMES names = namesForJob(job);
    std::string body =
        "Automatic Calcheck has failed and the printer has been taken offline\nHere is some information relating to the event\n\n";
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
    if (page && !page->calcheck_results.empty()) {
        // The line is cut to the buffer if a score should be too long for it.
        char score[80];
        std::snprintf(score, sizeof score, "Score: %.2f\n", page->calcheck_results.front().score);
        body += score;
    }
    if (job.pagesetup_key.isSet())
        body += line("Media", names.media) + line("Output", names.output) + line("Pagesetup", names.pagesetup);
    tellUsers(NOTIFY_CALCHECK_FAILED, {job.ownership}, PERMISSION_WRITE,
              names.output.empty() ? "Automatic Calcheck of a printer has failed"
                                   : "Automatic Calcheck failed on printer " + names.output,
              body + "Use either the Tavrolin Media editor or the Plenvista module for more detailed information\n");
}
