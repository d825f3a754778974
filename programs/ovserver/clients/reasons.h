#pragma once

#include "kxlib/log/filter.h"
#include "kxlib/log/log.h"
#include "programs/ovserver/clients/commands.h"

#include <algorithm>

// A refusal carries, behind its code, the errors that were logged on the way: only the plug-in knows what it lacks. A
// client that waits for a printer's papers asks every second, so what the refusal before has told isn't logged again.
template <REPLY (*Run)(REQUEST&)> REPLY withReasons(REQUEST& request)
{
    std::vector<std::string>& told = request.connection->last_reasons;
    std::vector<LOGMESSAGE> errors;
    REPLY reply;
    {
        const KXLOGFILTER collect([&](const LOGMESSAGE& message) {
            if (message.level > LOG_LEVEL_ERROR) return true;
            if (std::ranges::find(errors, message.text, &LOGMESSAGE::text) == errors.end()) errors.push_back(message);
            return std::ranges::find(told, message.text) == told.end();
        });
        reply = Run(request);
    }
    if (reply.code != KXLP_REPLY_ERROR) return reply;
    told.clear();
    for (LOGMESSAGE& error : errors) {
        told.push_back(error.text);
        reply.items.push_back(PACKETITEM::make<TYPE_LOGMESSAGE>(std::move(error)));
    }
    return reply;
}
