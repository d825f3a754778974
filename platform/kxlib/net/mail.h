#pragma once

#include "kxlib/threads/abort.h"

#include <string>

// One message by SMTP, in UTF-8; the server may end in ":" and a port. 0, or after logging -1, or -2 if it was refused
// for good or may have arrived. Waits 30 seconds at most, after an abort one.
int mailSend(const std::string& server, const std::string& sender, const std::string& recipient,
             const std::string& subject, const std::string& body, const ABORTFLAG* abort = nullptr);
