#pragma once
// The time that printers, measuring instruments, render nodes and senders are given. Any thread may call.

#include <chrono>

// The real length of a pause or time limit.
std::chrono::milliseconds deviceTime(std::chrono::milliseconds usual);

// For tests, which can't wait for minutes: from now on a second of this process's pauses lasts so long.
void setDeviceSecond(std::chrono::milliseconds second);
