#pragma once
// A CPCA2 connection with one printer. One thread uses it at a time. Functions that return an int give 0 or -1.

#include "kxlib/files/unique_fd.h"
#include "kxlib/threads/abort.h"
#include "libs/libkx_canon/cpca2/packets.h"

#include <deque>
#include <memory>
#include <string>

namespace canon {

constexpr unsigned CPCA2_ADMIN_PORT = 47545;
constexpr int CPCA2_NO_REPLY = -2;

struct CPCA2INFO {
    ~CPCA2INFO();  // switches spectro mode off if this connection has switched it on
    bool aborted() const { return abort && *abort; }

    std::string host;
    const ABORTFLAG* abort = nullptr;  // ends every wait
    std::chrono::milliseconds answerTime{5000};
    UniqueFd adminSocket;    // datagrams
    UniqueFd spectroSocket;  // the stream that takes jobs while spectro mode is on
    unsigned spectroPort = 50001, measurePort = 9007;

    // A command is built here, and its reply replaces it: each packet's header, then its parameters.
    KXMEMBUF buffer;
    std::deque<unsigned> earlierCommands;  // packet numbers of the last ones, whose replies may still arrive

    // What the last canonGetPrinterStatus learnt.
    unsigned printerState = 0, printerReason = 0, printerSubstate = 0, statusCode1 = 0, statusCode2 = 0;
    // What the last canonCurrentJobStatus or canonJobStatus learnt.
    unsigned currentJobId = 0, jobState = 0, jobReason = 0, jobStatusCode = 0;
};

// These give null if there is no such printer on the network. They send nothing yet.
std::unique_ptr<CPCA2INFO> canonCPCA2Init(const std::string& host, const ABORTFLAG* abort = nullptr);
// The second one also logs the failure, for a user who waits for the printer.
std::unique_ptr<CPCA2INFO> canonCPCA2InitFromPrinterid(int printer_id, const ABORTFLAG* abort);

// Sends the packets in the buffer. If the first one wants a reply, that replaces them; a datagram that isn't answered
// is sent again three times. The result can also be CPCA2_NO_REPLY.
int runCPCA2Command(CPCA2INFO& connection, int socket, KXMEMBUF& buffer);
// The same for the connection's own buffer on the administration port.
int runCPCA2Command(CPCA2INFO& connection);

// Sends up to three echoes, until one is answered.
int canonWakeupPrinter(CPCA2INFO& connection);
// Wakes the printer and runs the buffer's packets, on a connection of its own. An abort of the calling task ends it.
int sendMemBufToCanonAdminPort(int printer_id, KXMEMBUF& buffer);

// Opens a stream to another port of the same printer.
UniqueFd connectStream(const CPCA2INFO& connection, unsigned port);

}  // namespace canon
