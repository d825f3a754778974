#pragma once
// The channel between daemons, nodes and tools. A connection belongs to one thread at a time; who shares one holds
// `call()` from a call to the end of its answer.
//
// All that is written up to a flush is one frame, and reading begins the next frame when none is open. A read past a
// frame's end fails. Functions answer 0 or -1; -1 of a read or write that the network failed ends the connection.

#include "kxlib/files/membuf.h"
#include "kxlib/items/packet.h"
#include "kxlib/net/connection.h"
#include "kxlib/threads/abort.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

class KXARRIVAL;  // kxlib/net/budget.h

enum : unsigned { RPC_CALL = 7, RPC_ANSWER = 8, RPC_FILE = 9 };  // data types of frames
enum : unsigned { RPC_OK = 1, RPC_ERROR = 2 };                   // words that begin an answer
struct RPCHEADER {
    unsigned datatype = 0, length = 0;
};

class KXRPC {
public:
    static std::unique_ptr<KXRPC> connect(const std::string& host, unsigned port,
                                          std::chrono::seconds atMost = std::chrono::seconds{5});
    KXRPC(std::shared_ptr<KXCONNECTION> connection, const ABORTFLAG& abort);
    KXRPC(KXPEER peer, const ABORTFLAG& abort) : KXRPC(std::make_shared<KXCONNECTION>(std::move(peer)), abort) {}
    KXRPC(const KXRPC&) = delete;
    ~KXRPC();

    int ReadHeader(RPCHEADER& header);  // next frame, past what is unread; waits for ever. -1 closed or aborted
    int ReadULong(unsigned& value);
    int ReadLong(int& value);
    int ReadKXKEY(KXKEY_ELEMENT& key);
    int ReadString(std::string& text);     // at most 1023 bytes
    int ReadPacketable(PACKETITEM& item);  // an item that holds nothing is possible
    // Whole file or none. While alive() the sender couldn't read it. A stranger's has an arrival, which asks his
    // budget.
    int GetFile(const std::string& to, KXARRIVAL* arrival = nullptr);

    int WriteCall(unsigned procedure);  // begins a call
    int WriteRPC(unsigned word);        // begins an answer: RPC_OK, RPC_ERROR
    int WriteULong(unsigned value);
    int WriteLong(int value);
    int WriteKXKEY(KXKEY_ELEMENT key);
    int WriteString(const std::string& text);  // cut at 1023 bytes, between characters
    int WritePacketable(const PACKETITEM& item);
    int WriteFlush();
    // flushes first. -1 also when the file can't be read. Needs SIGPIPE ignored
    int WriteFile(const std::string& from);

    std::mutex& call() { return call_; }
    void setTimeout(std::chrono::seconds atMost) { timeout_ = atMost; }  // for each read after a header; 120 at first
    // From here on a machine that has been silent for five seconds has gone, whatever is waited for. One that is only
    // busy hasn't.
    void watchPeer();
    void Abort();  // any thread: reads and writes end
    bool alive() const { return alive_; }
    const KXPEER& peer() const { return connection_->peer(); }
    // The file goes with the connection.
    void ownFile(std::string path, std::shared_ptr<KXARRIVAL> arrival) { files_.emplace_back(path, arrival); }
    int attached_id = 0;  // command connection, 0 = none

private:
    int end();
    template <class Move> int transfer(std::uint64_t size, short event, std::chrono::milliseconds atMost, Move move);
    int receive(void* to, std::size_t size, std::chrono::milliseconds atMost);
    int receiveInto(int file, std::uint64_t size);
    int readFrame(std::chrono::milliseconds atMost);
    bool open();                        // a frame to read from
    int written(std::size_t size = 0);  // answers for what has just been added to the frame
    int sendFrame(unsigned datatype, const KXMEMBUF& content);

    const std::shared_ptr<KXCONNECTION> connection_;  // answers for `in_` and `out_`
    const int socket_ = connection_->peer().socket;
    std::vector<std::pair<std::string, std::shared_ptr<KXARRIVAL>>> files_;
    const ABORTFLAG& abort_;
    std::atomic<bool> alive_ = true;
    std::chrono::milliseconds timeout_ = std::chrono::seconds{120};
    bool watched_ = false;
    std::mutex call_;
    RPCHEADER header_;  // of the open frame
    KXMEMBUF in_, out_;
    bool open_ = false;
    unsigned out_type_ = RPC_CALL;
};
