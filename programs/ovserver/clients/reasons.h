#pragma once

#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/complaints.h"

// A refusal carries, behind its code, the errors that were logged on the way: only the plug-in knows what it lacks.
template <REPLY (*Run)(REQUEST&)> REPLY withReasons(REQUEST& request)
{
    const COMPLAINTS complaints;
    REPLY reply = Run(request);
    if (reply.code == KXLP_REPLY_ERROR)
        for (const LOGMESSAGE& error : complaints.messages)
            reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(error));
    return reply;
}
