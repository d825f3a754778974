// What the server remembers of calibration checks, and the events that users are told of.
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/security.h"
#include "programs/ovserver/web/sqldb_calcheck.h"

namespace {

REPLY listNotifyEvents(REQUEST&) { return dataList<TYPE_NOTIFYEVENT>(notificationEvents()); }

// Serves both kinds of history: Select is the member function of History that fetches the rows of
// a date range. A missing range is a bad packet, while a history that can't be opened is a plain
// failure.
template <unsigned Type, class History, auto Select> REPLY listRows(REQUEST& request)
{
    const DATERANGE* const range = request.item<TYPE_DATERANGE>();
    if (!range) return refused(KXLP_ERR_BAD_PACKET);
    History history;
    if (!history.open()) return refused();
    auto rows = (history.*Select)(*range);
    // Rows that the client may not read vanish without notice, so an empty list can also mean that
    // none was permitted.
    std::erase_if(rows, [&](const auto& row) {
        return !isOperationPermitted(row.ownership, request.login.uid, request.login.gid, PERMISSION_READ);
    });
    return dataList<Type>(std::move(rows));
}

// The wanted rows on which the client holds that right; the others go to `refused_rows`.
std::vector<unsigned> permittedRows(const REQUEST& request, SqlDB& history, const std::vector<unsigned>& ids,
                                    unsigned right, std::vector<unsigned>* refused_rows = nullptr)
{
    // Owners are matched to ids by position, so there must be one for each id, in the same order.
    // For ids 4, 7 and 9 with 7 forbidden, the result is 4 and 9, and 7 goes to the refused rows.
    const std::vector<OWNERSHIP> owners = history.getOwnershipsForRowIDs(ids);
    std::vector<unsigned> permitted;
    for (std::size_t i = 0; i < ids.size(); ++i)
        if (isOperationPermitted(owners[i], request.login.uid, request.login.gid, right)) permitted.push_back(ids[i]);
        else if (refused_rows) refused_rows->push_back(ids[i]);
    return permitted;
}

template <class History, auto Get> REPLY getItems(REQUEST& request)
{
    const JOBIDLIST* const rows = request.item<TYPE_JOBIDLIST>();
    if (!rows) return refused(KXLP_ERR_BAD_PACKET);
    History history;
    if (!history.open()) return refused();
    REPLY reply{KXLP_REPLY_DATA, (history.*Get)(permittedRows(request, history, rows->ids, PERMISSION_READ))};
    // The right to a row doesn't cover all page setups inside its job, so those are checked
    // separately. Items of other types pass unchanged.
    for (PACKETITEM& item : reply.items)
        if (KXJOB* const job = item.get<TYPE_KXJOB>()) dropHiddenSetups(request, *job);
    return reply;
}

// Answers with the ids that were not deleted, so an empty list means that all are gone. Deleting
// takes both the write and the execute right.
template <class History> REPLY deleteRows(REQUEST& request)
{
    const JOBIDLIST* const rows = request.item<TYPE_JOBIDLIST>();
    if (!rows) return refused(KXLP_ERR_BAD_PACKET);
    History history;
    if (!history.open()) return refused();
    JOBIDLIST left;
    const std::vector<unsigned> ids =
        permittedRows(request, history, rows->ids, PERMISSION_WRITE | PERMISSION_EXECUTE, &left.ids);
    // If the deletion fails, the whole request counts as left: of 4, 7 and 9 with 7 forbidden,
    // success returns 7 and failure returns all three.
    if (!history.deleteRowsWithRowIDs(ids)) left = *rows;
    return data<TYPE_JOBIDLIST>(std::move(left));
}

}  // namespace

std::span<const COMMAND> historyCommands()
{
    // With HANDLER_DECIDES the dispatcher asks only for a login, so each of these handlers must
    // check the rows itself. Static, because the returned span points into the table.
    static constexpr COMMAND commands[] = {
        {KXLP_LIST_NOTIFY_EVENTS, ANYBODY, listNotifyEvents},
        {KXLP_GET_JOB_CALCHECK_HISTORY, HANDLER_DECIDES,
         listRows<TYPE_JOBCALCHECKROW, JobCalcheckHistoryDB, &JobCalcheckHistoryDB::selectJobCalcheckHistory>},
        {KXLP_GET_MEDIA_CALCHECK_HISTORY, HANDLER_DECIDES,
         listRows<TYPE_MEDIACALCHECKROW, MediaCalcheckHistoryDB, &MediaCalcheckHistoryDB::selectMediaCalcheckHistory>},
        {KXLP_GET_CALCHECK_HISTORY_JOBS, HANDLER_DECIDES,
         getItems<JobCalcheckHistoryDB, &JobCalcheckHistoryDB::getKXJOBsForRowIDs>},
        {KXLP_GET_CALCHECK_HISTORY_MEDIAS, HANDLER_DECIDES,
         getItems<MediaCalcheckHistoryDB, &MediaCalcheckHistoryDB::getMediasForRowIDs>},
        {KXLP_DELETE_JOB_CALCHECK_HISTORY, HANDLER_DECIDES, deleteRows<JobCalcheckHistoryDB>},
        {KXLP_DELETE_MEDIA_CALCHECK_HISTORY, HANDLER_DECIDES, deleteRows<MediaCalcheckHistoryDB>},
    };
    return commands;
}
