#pragma once
// A connection over which a test says what no well-behaved program would.

#include "kxlib/net/socket.h"

#include <poll.h>
#include <string>
#include <sys/socket.h>

class TALK {
public:
    explicit TALK(unsigned port, const std::string& host = "127.0.0.1")
        : socket_(KX_connect(host, port, SOCK_STREAM, patience))
    {
    }
    TALK(const TALK&) = delete;
    ~TALK() { close(); }

    bool connected() const { return socket_ >= 0; }
    bool send(std::string_view text) const { return KX_send(socket_, text.data(), text.size(), patience) == 0; }
    void finish() const { ::shutdown(socket_, SHUT_WR); }
    void close() { KX_closesocket(socket_); }

    // One HTTP answer, head and body; empty: the connection has ended without one.
    std::string answer()
    {
        for (std::size_t whole = 0;;) {
            if (const std::size_t body = whole ? buffer_.npos : buffer_.find("\r\n\r\n"); body != buffer_.npos)
                whole = body + 4 + std::stoul(buffer_.substr(buffer_.find("Content-Length: ") + 16, 20));
            if (whole > 0 && buffer_.size() >= whole) {
                std::string answer = buffer_.substr(0, whole);
                buffer_.erase(0, whole);
                return answer;
            }
            char bytes[16384];
            const int size = KX_recv(socket_, bytes, sizeof bytes, patience);
            if (size <= 0) return {};
            buffer_.append(bytes, static_cast<std::size_t>(size));
        }
    }
    static std::string bodyOf(const std::string& answer)
    {
        return answer.empty() ? answer : answer.substr(answer.find("\r\n\r\n") + 4);
    }

    // Whether the other side closes the connection in that time, without a word.
    bool dropped(std::chrono::milliseconds atMost = patience) const
    {
        char byte;
        return KX_recv(socket_, &byte, 1, atMost) == KX_CLOSED;
    }

    // Whether the other side ends the connection without a word; in order, or by a reset, which says that it didn't
    // take what it was sent.
    bool ends(std::chrono::milliseconds atMost) const { return nextByte(atMost) <= 0; }
    bool endsInOrder() const { return nextByte(patience) == 0; }

private:
    // As recv; 1 also when nothing comes.
    ssize_t nextByte(std::chrono::milliseconds atMost) const
    {
        char byte;
        pollfd end{socket_, POLLIN, 0};
        return ::poll(&end, 1, int(atMost.count())) == 1 ? ::recv(socket_, &byte, 1, 0) : 1;
    }

    static constexpr std::chrono::seconds patience{60};
    int socket_;
    std::string buffer_;
};
