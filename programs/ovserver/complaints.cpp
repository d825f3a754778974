/*
 * Gathers what a thread logs up to a level, one message for each text, and keeps from the log the
 * messages whose text is already known.
 */
#include "programs/ovserver/complaints.h"

#include <algorithm>

static bool holds(const std::vector<LOGMESSAGE>& messages, const LOGMESSAGE& message)
{
    return std::ranges::count(messages, message.text, &LOGMESSAGE::text) > 0;
}

COMPLAINTS::COMPLAINTS(int highest_level, std::vector<LOGMESSAGE> known)
    : collector_([this, highest_level, known = std::move(known)](const LOGMESSAGE& message) {
          if (message.level <= highest_level && !holds(messages, message)) messages.push_back(message);
          return !holds(known, message);
      })
{
}
