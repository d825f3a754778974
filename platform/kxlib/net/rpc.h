#pragma once

#include "kxlib/items/packet.h"
#include "kxlib/net/socket.h"
#include "kxlib/threads/abort.h"

#include <chrono>
#include <memory>
#include <mutex>
#include <string>

struct RPCHEADER { unsigned datatype = 0, length = 0; };   // RPC_CALL 7, RPC_ANSWER 8, RPC_FILE 9

class KXRPC {
public:
    static std::unique_ptr<KXRPC> connect(const std::string& host, unsigned port, std::chrono::seconds atMost = std::chrono::seconds{5});
    KXRPC(KXPEER peer, ABORTFLAG& abort);              // accepted connection

    int  ReadHeader(RPCHEADER& header);                // next call; waits for ever; -1 closed or aborted
    int  ReadULong(unsigned&);  int ReadLong(int&);  int ReadKXKEY(KXKEY_ELEMENT&);
    int  ReadString(std::string&);                    // at most 1023 bytes
    int  ReadPacketable(PACKETITEM& item);             // an item that holds nothing is possible
    int  GetFile(const std::string& to);               // whole file or none

    int  WriteCall(unsigned procedure);                // begins a call
    int  WriteRPC(unsigned word);                      // begins an answer: RPC_OK 1, RPC_ERROR 2
    int  WriteULong(unsigned);  int WriteLong(int);  int WriteKXKEY(KXKEY_ELEMENT);
    int  WriteString(const std::string&);             // cut at 1023 bytes, between characters
    int  WritePacketable(const PACKETITEM& item);
    int  WriteFlush();
    int  WriteFile(const std::string& from);           // flushes first

    std::mutex& call();                                // held from a call to the end of its answer
    void setTimeout(std::chrono::seconds);             // for each read after a header; 120 at first
    void Abort();                                      // any thread: reads and writes end
    bool alive() const;
    const KXPEER& peer() const;
    int  attached_id = 0;                              // command connection, 0 = none
};
