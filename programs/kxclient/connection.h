#pragma once
// A client's connection to the server: one request at a time; what the server pushes in between is kept.

#include "kxlib/items/client.h"
#include "kxlib/net/commands.h"
#include "kxlib/net/packet.h"

#include <chrono>
#include <deque>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

std::string plain(std::string text);  // without control characters, which names from outside may bring to the terminal
std::string shellWord(const std::string& text);  // in quotes, for a command that its reader copies

class SERVERERROR : public std::runtime_error {  // the text tells the user what is wrong
public:
    explicit SERVERERROR(const std::string& text, int code = 0, const std::string& reasons = {})
        : std::runtime_error(reasons.empty() ? text : text + ':' + reasons), code(code), reasons(reasons)
    {
    }
    const int code;             // KXLP_ERR_; 0: the server has refused nothing
    const std::string reasons;  // what a plug-in has logged, each on an indented line of its own
};

class CONNECTIONLOST : public SERVERERROR {
public:
    CONNECTIONLOST() : SERVERERROR("The server has closed the connection") {}
};

class SERVERCONNECTION {
public:
    SERVERCONNECTION(const std::string& host, unsigned port);
    ~SERVERCONNECTION();
    SERVERCONNECTION(const SERVERCONNECTION&) = delete;

    void login(const std::string& user, const std::string& password, bool j4 = false);
    // After the server has closed the connection: connects and logs in once more, as soon as it runs again. False: it
    // doesn't in that time.
    bool connectAgain(std::chrono::seconds atMost);
    int attachNumber() const { return attach_number_; }  // for tools that act for this login on the cluster port

    // The reply's items. `file` is sent as the request's document.
    std::vector<PACKETITEM> ask(unsigned command, std::vector<PACKETITEM> items = {}, const std::string& file = {});

    // The one item, or all, of a reply.
    template <unsigned Type>
    ItemOf<Type> askFor(unsigned command, std::vector<PACKETITEM> items = {}, const std::string& file = {})
    {
        for (PACKETITEM& item : ask(command, std::move(items), file))
            if (ItemOf<Type>* const found = item.get<Type>()) return std::move(*found);
        throw SERVERERROR("The server's answer lacks what was asked for");
    }
    template <unsigned Type> std::vector<ItemOf<Type>> askForAll(unsigned command, std::vector<PACKETITEM> items = {})
    {
        std::vector<ItemOf<Type>> all;
        for (PACKETITEM& item : ask(command, std::move(items)))
            if (ItemOf<Type>* const found = item.get<Type>()) all.push_back(std::move(*found));
        return all;
    }

    std::optional<KXPACKET> nextPush(std::chrono::milliseconds atMost);  // empty: nothing came in the time

private:
    KXPACKET read();
    const std::string host_;
    const unsigned port_;
    std::function<void()> login_;
    int socket_ = -1;
    unsigned next_request_ = 2;
    int attach_number_ = 0;
    std::deque<KXPACKET> pushes_;
    ABORTFLAG abort_ = 0;
};
