#pragma once
// What this machine tells others of itself.

#include "kxlib/items/server.h"
#include "kxlib/threads/abort.h"

#include <atomic>
#include <cstdint>
#include <string>

extern std::atomic<std::uint64_t> broadcastid;  // of this run, in every answer; logins need it
void drawBroadcastId();

std::string getHostname();  // "Unknown" when it can't be read
PRODUCTINFO KXGetProductInfo();
std::string exactVersion();  // with `built_from`: a render node's must be that of its server

// Answers discovery datagrams on a UDP port until it is aborted. A render slave changes its product name.
void BroadcastThread(unsigned port, ABORTFLAG& abort, PRODUCTINFO (*describe)() = KXGetProductInfo);
