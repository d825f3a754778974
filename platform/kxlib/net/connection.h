#pragma once
// A connection, and all that its peer may hold in this process: its place among the others, its bytes and their limit
// are one object. Whoever serves a port gets one, and receives and answers through it.

#include "kxlib/net/socket.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

// Ports that take documents keep places of their own, so that nobody stops the printing by filling the others.
enum class KXPORTUSE { DOCUMENTS, SERVICES };

// It is received, answered and held for by one thread at a time. Any other may end it.
class KXCONNECTION {
public:
    explicit KXCONNECTION(KXPEER peer);  // without a place: this process has made it
    // For one that was accepted on a port. While there is no place, the slowest one gives way that waits for its peer:
    // one of a sender, and of a network, that have no fewer places than the new one's. So neither many connections nor
    // many addresses keep others out. Null: none waits, and the new one has been reset.
    static std::shared_ptr<KXCONNECTION> admit(KXPEER peer, unsigned port, KXPORTUSE use);
    KXCONNECTION(const KXCONNECTION&) = delete;
    ~KXCONNECTION();  // closes the socket

    const KXPEER& peer() const { return peer_; }
    std::string ownAddress() const;  // at which the peer has reached this machine

    // As KX_recv, KX_recvAll and KX_send. A connection that has given way fails, it doesn't end in order.
    int receive(void* to, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG& abort);
    int receiveAll(void* to, std::size_t size, std::chrono::milliseconds atMost, const ABORTFLAG& abort);
    int send(const void* data, std::size_t size, const ABORTFLAG& abort) const;  // waits 90 seconds at most

    // So many bytes more than a block or two are held for the peer: a request, what is made of it, an answer. False: no
    // room came within five seconds. A little is free, so small requests go on while others have used up the budget.
    bool hold(std::size_t bytes);
    void keep(std::size_t bytes);  // no more than that are held from here on
    void letGo() { keep(0); }

    // Its close is a reset, so that a sender doesn't take its document for delivered.
    void resetAtClose() const;
    // After a last answer. A socket that is closed with bytes unread is reset, and the peer may lose that answer; so
    // what it still sends is read and thrown away, for two seconds at most.
    void discardRest(const ABORTFLAG& abort);
    void end() const;  // every wait on it ends

    // So many bytes have come from the peer. False: its request takes too long.
    bool heard(std::size_t bytes);

    // While one lives, a request arrives that is no document. From its first byte on it has ten minutes for all of it,
    // and then fails, however steadily it trickles in.
    class ARRIVINGREQUEST {
    public:
        explicit ARRIVINGREQUEST(KXCONNECTION& connection);
        ~ARRIVINGREQUEST();

    private:
        KXCONNECTION& connection_;
    };

    // While one lives, the peer is waited for, and may have to give way to others. They may be nested.
    class SILENCE {
    public:
        explicit SILENCE(KXCONNECTION& connection);
        ~SILENCE();

    private:
        KXCONNECTION& connection_;
    };

private:
    friend struct PLACES;
    KXPEER peer_;
    const std::string sender_, network_;  // as budgets know them
    KXPORTUSE use_ = KXPORTUSE::SERVICES;
    bool has_place_ = false;
    const std::chrono::steady_clock::time_point accepted_ = std::chrono::steady_clock::now();
    std::atomic<std::uint64_t> heard_ = 0;  // bytes
    std::atomic<int> silences_ = 0;
    std::atomic<bool> gave_way_ = false;
    bool is_request_ = false;
    std::optional<std::chrono::steady_clock::time_point> request_end_;  // once its first byte has come
    std::size_t held_ = 0, counted_ = 0;
};
