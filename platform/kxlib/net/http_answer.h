#pragma once
// Reads a printer's HTTP answers from a connected socket, one after the other. Memory grows only with what has arrived.

#include "kxlib/threads/abort.h"

#include <chrono>
#include <string>

constexpr std::size_t HTTP_LARGEST_STATUS = 16 << 20;    // bytes of a status document
constexpr std::size_t HTTP_LARGEST_RESOURCE = 64 << 20;  // bytes of a profile or a record

struct HTTPLIMITS {
    // Each receive waits until the deadline, and `least_wait` even when that has passed.
    std::chrono::steady_clock::time_point deadline;
    std::chrono::milliseconds least_wait{1000};
    std::size_t largest_body = HTTP_LARGEST_STATUS;
    // An answer without a length has no body, or, with this, all that comes until the peer closes or falls silent.
    bool body_without_length = false;
    const ABORTFLAG* abort = nullptr;
};

struct HTTPANSWER {
    enum OUTCOME { COMPLETE, CONNECTION_LOST, MALFORMED };  // a time-out and an abort count as a lost connection
    OUTCOME outcome = COMPLETE;
    std::string problem;  // for the caller's log; empty when the peer closed the connection before a header's end
    int status = 0;       // 0 until the header is complete
    bool close = false;   // the peer sent "Connection: close"
    std::string body;
};

// One reader belongs to one connection, since it keeps the bytes of the next answer that came with the last one.
// After an answer that isn't complete, the connection is of no further use.
class HTTPREADER {
public:
    HTTPANSWER read(int socket, const HTTPLIMITS& limits);

private:
    std::string received_;
};
