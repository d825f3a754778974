#pragma once
// The HTTP that carries IPP: requests one after the other on a connection, with bodies that are read as they arrive.

#include "kxlib/files/membuf.h"
#include "kxlib/net/connection.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct IPPHEAD {
    std::string method, path, host, content_type;
    std::uint64_t length = 0;
    bool chunked = false;
    bool waits = false;  // for "100 Continue" before it sends the body
};

class IPPCONNECTION {
public:
    IPPCONNECTION(KXCONNECTION& connection, const ABORTFLAG& abort) : connection_(connection), abort_(abort) {}

    // Empty: the connection is closed, silent for too long or stopped, or what has come is no request.
    std::optional<IPPHEAD> nextRequest();

    // The body of that request.
    KXCONNECTION::ARRIVINGREQUEST arrivingRequest() { return KXCONNECTION::ARRIVINGREQUEST(connection_); }
    std::size_t read(void* to, std::size_t size);   // up to so many bytes; 0: the end, or broken()
    std::uint64_t toCome() const { return left_; }  // of it, as far as its sender has said
    bool readAll(void* to, std::size_t size);
    bool skipBody();  // false: broken()
    bool broken() const { return broken_; }

    // False: the connection has ended.
    bool send(std::string_view text) const;
    bool reply(const char* content_type, const KXMEMBUF& body, bool is_last = false) const;
    bool refuse(const std::string& method) const;       // "400 Bad Request"; always false
    bool refusePrinter(const std::string& name) const;  // "404 Not Found"; always false
    bool refuseHost(const std::string& path) const;     // "421 Misdirected Request"; always false
    void refuseUnanswered(const KXMEMBUF& body);        // if a request has begun to come

    const KXPEER& peer() const { return connection_.peer(); }
    bool isForUs(const IPPHEAD& head) const;

private:
    bool fill(std::chrono::milliseconds atMost);
    bool line(std::string& text, std::chrono::milliseconds atMost);
    bool readFields(IPPHEAD& head);
    bool nextChunk();
    bool endWith(const char* status, const char* kind, const std::string& name) const;

    KXCONNECTION& connection_;
    const ABORTFLAG& abort_;
    KXMEMBUF buffer_;         // what has come and isn't read yet
    std::uint64_t left_ = 0;  // of the body, or of its chunk
    bool more_chunks_ = false, broken_ = false;
    mutable bool unanswered_ = false;  // a request has begun to come
};
