#pragma once

#include <string>

// 0, or -1. Waits 30 seconds at most.
int mailSend(const std::string& server, const std::string& sender, const std::string& recipient, const std::string& subject,
             const std::string& body);
