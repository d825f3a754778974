#pragma once
// The commands of the client protocol: number, right needed, handler. The dispatcher looks up, checks the right and
// answers.

#include "kxlib/net/commands.h"
#include "kxlib/net/connection.h"
#include "kxlib/net/packet.h"
#include "programs/ovserver/clients/client_list.h"

#include <memory>
#include <optional>
#include <span>

struct REQUEST {
    std::shared_ptr<CMDCONNECTION> connection;
    KXPACKET packet;
    const ABORTFLAG& abort;
    KXCONNECTION& line;  // answers for what a handler holds for the client
    LOGIN login = {};
    DBREQUEST db = {};                       // the first one of the packet; its class is that of the stored item
    std::optional<DBASEFILEINFO> info = {};  // of that item; a client never gets here with one that it doesn't see
    std::shared_ptr<const KXJOB> job = {};   // the one that a command with the right JOB_READ is about
    bool broken = false;                     // its document stopped coming, so nothing further can be read

    // The first item of that type, or null.
    template <unsigned Type> const ItemOf<Type>* item() const
    {
        for (const PACKETITEM& item : packet.items)
            if (const ItemOf<Type>* const found = item.get<Type>()) return found;
        return nullptr;
    }
    int id() const { return connection->client.id; }
};

struct REPLY {
    unsigned code = KXLP_REPLY_OK;
    std::vector<PACKETITEM> items = {};
    std::shared_ptr<const PACKETITEM> stored = {};  // stands before them; it may be large, and is sent without a copy
};
REPLY refused(int error = KXLP_ERR_FAILED);
template <unsigned Type> REPLY data(ItemOf<Type> item)
{
    return {KXLP_REPLY_DATA, {PACKETITEM::make<Type>(std::move(item))}};
}
// A row of records of a type that isn't stored as a list: one item after the other.
template <unsigned Type> REPLY dataList(std::vector<ItemOf<Type>> items)
{
    REPLY reply{KXLP_REPLY_DATA};
    for (ItemOf<Type>& item : items) reply.items.push_back(PACKETITEM::make<Type>(std::move(item)));
    return reply;
}

enum COMMANDRIGHT {
    ANYBODY,
    LOGGED_IN,
    SUPERUSER,
    ITEM_RULE,  // isDatabaseOperationPermittedByConnectionid
    ITEM_READ,
    ITEM_WRITE,
    ITEM_RUN,        // on the stored item that the DBREQUEST names; the handler finds one
    JOB_READ,        // on the job that the JOBREQUEST names; the handler finds one
    HANDLER_DECIDES  // logged in; the rest for each thing that the request names
};
enum COMMANDREASONS { NO_REASONS, WITH_REASONS };
struct COMMAND {
    unsigned number;
    COMMANDRIGHT right;
    REPLY (*run)(REQUEST& request);
    // WITH_REASONS: a refusal carries, behind its code, the errors that were logged on the way. Only the plug-in knows
    // what it lacks.
    COMMANDREASONS reasons = NO_REASONS;
};
std::span<const COMMAND> sessionCommands();
std::span<const COMMAND> itemCommands();
std::span<const COMMAND> jobCommands();
std::span<const COMMAND> pluginCommands();
std::span<const COMMAND> pollingCommands();
std::span<const COMMAND> printerCommands();
std::span<const COMMAND> historyCommands();
std::span<const COMMAND> upkeepCommands();

void dropHiddenSetups(const REQUEST& request, KXJOB& job);  // those that the client may not read

// Removes what a client has added for trial and not kept, the last one first.
void removeTriedItems(CMDCONNECTION& connection);

REPLY answerRequest(REQUEST& request);
