/*
 * Takes a client's request from its command number to the reply. answerRequest finds the command,
 * reads the login, looks up the item that the request names and lets objection test the right;
 * only then does the handler run. On the way the request is filled with login, item and job, and
 * handlers rely on that. A handler's reply counts only once the store has been synced, and some
 * commands add the errors logged meanwhile to a refusal. Apart from this path, a job can be
 * stripped of the set-ups that a client may not read.
 */
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/store/sync.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/complaints.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"

#include <algorithm>
#include <array>
#include <new>

REPLY refused(int error) { return {KXLP_REPLY_ERROR, {PACKETITEM::make<TYPE_INTVALUE>({error})}}; }

static const COMMAND* findCommand(unsigned number)
{
    static const auto table = [] {
        // Starts with null pointers, so a number without a command is found as unknown. Filling it
        // checks no bounds: a new command needs a number below 184, or the array has to grow. If
        // two commands share a number, the later one wins.
        std::array<const COMMAND*, 184> rows{};
        for (const auto& commands : {sessionCommands(), itemCommands(), jobCommands(), pluginCommands(),
                                     pollingCommands(), printerCommands(), historyCommands(), upkeepCommands()})
            for (const COMMAND& command : commands) rows[command.number] = &command;
        return rows;
    }();
    // The number comes straight from the packet, so it is compared with the size before it is used
    // as an index.
    return number < table.size() ? table[number] : nullptr;
}

// Changes the job in place. Even for those who may do everything, the kept page set-up is dropped.
void dropHiddenSetups(const REQUEST& request, KXJOB& job)
{
    job.kept_pagesetup.reset();  // with its logo, which is large
    if (mayDoAll(request.login)) return;
    // Who might read a set-up that has been removed is no longer known.
    const auto readable = [&](KXKEY_ELEMENT key) {
        // A key that isn't set hides nothing and counts as readable.
        return !key.isSet() || (KXDBFindIdFromKey(key) > 0 && mayUseKeys(request.login, {key}));
    };
    const KXKEY_ELEMENT media = mediaKeyOfJob(job);
    // The job's own ticket goes before the one in its page set-up. The key has to be read now, as
    // the page set-up may be dropped below.
    const KXKEY_ELEMENT ticket =
        job.jobticket_key.isSet() || !job.pagesetup ? job.jobticket_key : job.pagesetup->jobticket_key;
    if (!readable(media)) job.media.reset();
    // If only the ticket is unreadable, the ticket and the page set-up go, and the media set-up
    // stays.
    if (!readable(ticket)) job.jobticket.reset();
    // it has taken both in
    if (!readable(job.pagesetup_key) || !readable(media) || !readable(ticket)) job.pagesetup.reset();
}

// 0, or the error that the request is answered with.
static int objection(const COMMAND& command, REQUEST& request)
{
    const auto unless = [](bool permitted) { return permitted ? 0 : int{KXLP_ERR_PERMISSION}; };
    const auto onItem = [&](unsigned wanted) {
        // Whoever may do everything is told that the item isn't there; others get the error for a
        // missing right.
        if (!request.info) return mayDoAll(request.login) ? int{KXLP_ERR_FAILED} : int{KXLP_ERR_PERMISSION};
        // Class 0 in the request means that it doesn't say which class it expects.
        const bool of_its_class =
            request.db.storage_class == 0 || request.db.storage_class == request.info->storage_class;
        return unless(of_its_class && mayDoWithItem(request.login, *request.info, wanted));
    };
    switch (command.right) {
    case ANYBODY: return 0;
    case HANDLER_DECIDES:
    case LOGGED_IN: return unless(isAdmitted(request.login));
    case SUPERUSER: return unless(mayDoAll(request.login));
    case ITEM_RULE: return unless(isDatabaseOperationPermittedByConnectionid(command.number, request.db, request.id()));
    case ITEM_READ: return onItem(PERMISSION_READ);
    case ITEM_WRITE: return onItem(PERMISSION_WRITE);
    case ITEM_RUN: return onItem(PERMISSION_EXECUTE);
    case JOB_READ: {
        const JOBREQUEST* const asked = request.item<TYPE_JOBREQUEST>();
        if (!asked) return KXLP_ERR_BAD_PACKET;
        // The job found here stays in the request, so the handler works with the same one that the
        // right was checked for.
        request.job = KXJobFindByJobIDReadonly(asked->job_id);
        if (request.job) return unless(mayDoWithJob(request.login, *request.job, PERMISSION_READ));
        return isAdmitted(request.login) ? KXLP_ERR_FAILED : KXLP_ERR_PERMISSION;
    }
    }
    // Reached only by a right that has no case above; a new one is thus refused until it gets its
    // own.
    return KXLP_ERR_PERMISSION;
}

static void findNamedItem(REQUEST& request)
{
    DBREQUEST& db = request.db;
    // The key counts only without a positive id. The id found is written back, because handlers go
    // by request.db.id.
    if (db.id < 1 && db.key.isSet()) db.id = KXDBFindIdFromKey(db.key, db.storage_class);
    if (db.id > 0) request.info = KXGetDBFINFO(db.id);
}

// Whoever gets an answer relies on it, also after a power cut.
static REPLY run(const COMMAND& command, REQUEST& request)
{
    REPLY reply = command.run(request);
    // If syncing fails, the handler's reply is thrown away and the client gets a refusal, even
    // though the handler has done its work.
    return KXSyncOwnItems() == 0 ? std::move(reply) : refused();
}

// A client that waits for a printer's papers asks every second, so what the refusal before has told isn't logged again.
static REPLY runWithReasons(const COMMAND& command, REQUEST& request)
{
    std::vector<LOGMESSAGE>& told = request.connection->last_reasons;
    COMPLAINTS complaints(LOG_LEVEL_ERROR, told);
    REPLY reply = run(command, request);
    if (reply.code != KXLP_REPLY_ERROR) return reply;
    // The messages are copied into the reply first, since the next line moves them to the
    // connection for comparison with the next refusal.
    for (const LOGMESSAGE& error : complaints.messages) reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(error));
    told = std::move(complaints.messages);
    return reply;
}

REPLY answerRequest(REQUEST& request)
{
    const COMMAND* const command = findCommand(request.packet.command);
    if (!command) return refused(KXLP_ERR_UNKNOWN_COMMAND);
    // Read anew for each request, so that a login made by an earlier one counts from then on.
    request.login = lockedLoginOf(*request.connection);
    if (const DBREQUEST* const db = request.item<TYPE_DBREQUEST>()) request.db = *db;
    if (command->right != ANYBODY) findNamedItem(request);  // the id of a login is a user's
    // A hidden item is refused before the command's right is looked at, whichever right that is.
    if (request.info && !seesItem(request.login, *request.info)) return refused();
    // An exception from a check or a handler ends in the log and a refusal. std::bad_alloc is
    // itself a std::exception, so it has to be caught first to get its own message.
    try {
        const int error = objection(*command, request);
        if (error) return refused(error);
        return command->reasons == WITH_REASONS ? runWithReasons(*command, request) : run(*command, request);
    } catch (const std::bad_alloc&) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate memory");
    } catch (const std::exception& error) {
        KXLOG(LOG_LEVEL_ERROR, "Command %u of a client failed: %s", command->number, error.what());
    }
    return refused();
}
