// Remote sources: visit one now, or hold all visits back.
#include "kxlib/items/input.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/polling/polling.h"

namespace {

REPLY pollNow(REQUEST& request, unsigned storage_class, POLLER& poller)
{
    // ITEM_RUN refuses a request without a found item, so request.info can be dereferenced here.
    // That right lets an item of whatever class pass when the request names class 0, hence the
    // comparison: a book filter's id sent to pollInput ends here.
    if (request.info->storage_class != storage_class) return refused();
    // The empty reply says that the visit has been asked for, not what it brings.
    poller.addRequest(request.db.id, POLL_MANUAL);
    return {};
}
REPLY pollInput(REQUEST& request) { return pollNow(request, TYPE_INPUTFILTER, inputPoller()); }
REPLY pollBook(REQUEST& request) { return pollNow(request, TYPE_BOOKFILTER, bookPoller()); }

REPLY testBook(REQUEST& request)
{
    const auto filter = KXPeekDBFile<TYPE_BOOKFILTER>(request.db.id);
    const std::optional<std::string> wrong = filter ? testBookfilter(*filter) : std::nullopt;
    return wrong ? data<TYPE_PATHENTRY>({*wrong}) : refused();
}

REPLY lockPolling(REQUEST& request)
{
    // A value other than 0 locks in the name of the asking connection, 0 unlocks. KXInputsReleased
    // follows only when unlock reports true.
    if (request.db.value) inputPoller().lock(request.id());
    else if (inputPoller().unlock()) KXInputsReleased();
    return {};
}
REPLY lockBookPolling(REQUEST& request)
{
    if (request.db.value) bookPoller().lock(request.id());
    else bookPoller().unlock();
    return {};
}

}  // namespace

std::span<const COMMAND> pollingCommands()
{
    static constexpr COMMAND commands[] = {
        {KXLP_TEST_BOOKFILTER, ITEM_RUN, testBook},
        {KXLP_POLL_INPUT, ITEM_RUN, pollInput},
        {KXLP_POLL_BOOKFILTER, ITEM_RUN, pollBook},
        {KXLP_LOCK_POLLING, SUPERUSER, lockPolling},
        {KXLP_LOCK_BOOKFILTER_POLLING, SUPERUSER, lockBookPolling},
    };
    return commands;
}
