#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/security.h"

#include <algorithm>
#include <array>
#include <new>

REPLY refused(int error)
{
    return {KXLP_REPLY_ERROR, {PACKETITEM::make<TYPE_INTVALUE>({error})}};
}

static const COMMAND* findCommand(unsigned number)
{
    static const auto table = [] {
        std::array<const COMMAND*, 184> rows{};
        for (const auto& commands : {sessionCommands(), itemCommands(), jobCommands(), pluginCommands(), pollingCommands(), printerCommands(),
                                     historyCommands(), upkeepCommands()})
            for (const COMMAND& command : commands) rows[command.number] = &command;
        return rows;
    }();
    return number < table.size() ? table[number] : nullptr;
}

bool mayDoWithItem(const REQUEST& request, const DBASEFILEINFO& info, unsigned wanted)
{
    return seesItem(request.login, info) && isOperationPermitted(info.ownership, request.login.uid, request.login.gid, wanted);
}

bool mayDoWithJob(const REQUEST& request, const KXJOB& job, unsigned wanted)
{
    return ((job.flags & JOB_J4) != 0) == request.login.j4 && isOperationPermitted(job.ownership, request.login.uid, request.login.gid, wanted);
}

bool mayUseKeys(const REQUEST& request, std::initializer_list<KXKEY_ELEMENT> keys)
{
    return std::ranges::all_of(keys, [&](KXKEY_ELEMENT key) {
        const std::optional<DBASEFILEINFO> info = key.isSet() ? KXGetDBFINFO(KXDBFindIdFromKey(key)) : std::nullopt;
        return !info || mayDoWithItem(request, *info, PERMISSION_READ);
    });
}

void dropHiddenSetups(const REQUEST& request, KXJOB& job)
{
    if (!secure_mode_enabled || request.login.uid == 0 || request.login.gid == 0) return;
    // Who might read a set-up that has been removed is no longer known.
    const auto readable = [&](KXKEY_ELEMENT key) { return !key.isSet() || (KXDBFindIdFromKey(key) > 0 && mayUseKeys(request, {key})); };
    const KXKEY_ELEMENT media = mediaKeyOfJob(job);
    const KXKEY_ELEMENT ticket = job.jobticket_key.isSet() || !job.pagesetup ? job.jobticket_key : job.pagesetup->jobticket_key;
    if (!readable(media)) job.media.reset();
    if (!readable(ticket)) job.jobticket.reset();
    if (!readable(job.pagesetup_key) || !readable(media) || !readable(ticket)) job.pagesetup.reset();   // it has taken both in
}

static bool mayDo(const COMMAND& command, REQUEST& request)
{
    const auto onItem = [&](unsigned wanted) { return request.info ? mayDoWithItem(request, *request.info, wanted) : !secure_mode_enabled; };
    switch (command.right) {
    case ANYBODY:
    case HANDLER_DECIDES: return true;
    case LOGGED_IN: return !secure_mode_enabled || request.login.uid >= 0;
    case SUPERUSER: return !secure_mode_enabled || request.login.uid == 0 || request.login.gid == 0;
    case ITEM_RULE: return isDatabaseOperationPermittedByConnectionid(command.number, request.db, request.id());
    case ITEM_READ: return onItem(PERMISSION_READ);
    case ITEM_WRITE: return onItem(PERMISSION_WRITE);
    case ITEM_RUN: return onItem(PERMISSION_EXECUTE);
    case JOB_READ: {
        const JOBREQUEST* const asked = request.item<TYPE_JOBREQUEST>();
        const auto job = asked ? KXJobFindByJobIDReadonly(asked->job_id) : nullptr;
        return !job || mayDoWithJob(request, *job, PERMISSION_READ);
    }
    }
    return false;
}

REPLY answerRequest(REQUEST& request)
{
    const COMMAND* const command = findCommand(request.packet.command);
    if (!command) return refused(KXLP_ERR_UNKNOWN_COMMAND);
    if (const DBREQUEST* const db = request.item<TYPE_DBREQUEST>()) request.db = *db;
    if (request.db.id < 1 && request.db.key.isSet()) request.db.id = KXDBFindIdFromKey(request.db.key, request.db.storage_class);
    request.login = loginOfConnection(request.id());
    if (request.db.id > 0) request.info = KXGetDBFINFO(request.db.id);
    if (request.info && !seesItem(request.login, *request.info)) return refused();
    try {
        if (!mayDo(*command, request)) return refused(KXLP_ERR_PERMISSION);
        return command->run(request);
    } catch (const std::bad_alloc&) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate memory");
        return refused();
    }
}
