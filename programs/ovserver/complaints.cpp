#include "programs/ovserver/complaints.h"

#include <algorithm>
#include <thread>

COMPLAINTS::COMPLAINTS(int highest_level)
    : listener_(
          LogErrorAddClient([this, highest_level, thread = std::this_thread::get_id()](const LOGMESSAGE& message) {
              if (std::this_thread::get_id() == thread && message.level <= highest_level &&
                  std::ranges::count(messages, message.text, &LOGMESSAGE::text) == 0)
                  messages.push_back(message);
          }))
{
}

COMPLAINTS::~COMPLAINTS() { LogErrorRemoveClient(listener_); }
