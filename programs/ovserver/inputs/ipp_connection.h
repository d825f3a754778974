#pragma once
// The HTTP that carries IPP: requests one after the other on a connection, with bodies that are read as they arrive.

#include "kxlib/files/membuf.h"
#include "kxlib/net/socket.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct IPPHEAD {
    std::string method, path, content_type;
    std::uint64_t length = 0;
    bool chunked = false;
    bool waits = false;  // for "100 Continue" before it sends the body
};

class IPPCONNECTION {
public:
    IPPCONNECTION(const KXPEER& peer, const ABORTFLAG& abort) : peer(peer), abort_(abort) {}

    std::optional<IPPHEAD> nextRequest();  // empty: the connection is closed, silent for too long or stopped

    // The body of that request.
    std::size_t read(void* to, std::size_t size);  // up to so many bytes; 0: the end, or broken()
    bool readAll(void* to, std::size_t size);
    bool skipBody();  // false: broken()
    bool broken() const { return broken_; }

    // False: the connection has ended.
    bool send(std::string_view text) const;
    bool reply(const char* content_type, const KXMEMBUF& body) const;
    bool refuse(const std::string& method) const;       // "400 Bad Request"; always false
    bool refusePrinter(const std::string& name) const;  // "404 Not Found"; always false

    const KXPEER& peer;

private:
    bool fill(std::chrono::milliseconds atMost);
    bool line(std::string& text, std::chrono::milliseconds atMost);
    bool readFields(IPPHEAD& head);
    bool nextChunk();
    bool endWith(const char* status, const char* kind, const std::string& name) const;

    const ABORTFLAG& abort_;
    KXMEMBUF buffer_;         // what has come and isn't read yet
    std::uint64_t left_ = 0;  // of the body, or of its chunk
    bool more_chunks_ = false, broken_ = false;
};
