#pragma once
// A printer that does what a test tells it, on a host of its own, so that it can have the fixed ports of real ones.
//
//     NETWORK network;  // first: only what starts after it, a monitor or an INSTALLATION, reaches the printer
//     SCRIPTEDPRINTER printer(network);
//     printer.onDatagram(161, [](const std::string& request) { return "..."; });
//     printer.onHttp(80, [](const HTTPREQUEST& request) { return httpAnswer("<status/>"); });
//     printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
//
// Scripts run on the printer's threads, several at once. All their waits end with the printer, so what they capture is
// declared before it. A port without a script refuses.

#include "kxlib/files/unique_fd.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/pool.h"
#include "tests/support/hosts.h"

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

// While it exists, a second between two polls lasts so many milliseconds, also in a server that is started meanwhile
// and has the tests' clock (INSTALLATION::useTestClock).
class SHORTPAUSES {
public:
    explicit SHORTPAUSES(int second = 2)
    {
        setDeviceSecond(std::chrono::milliseconds(second));
        ::setenv("TEST_SECOND", std::to_string(second).c_str(), 1);
    }
    ~SHORTPAUSES()
    {
        setDeviceSecond(std::chrono::seconds(1));
        ::unsetenv("TEST_SECOND");
    }
};

// The printer's end of a TCP connection, which is closed when the script returns. A read gives less than was asked for,
// or nothing, when the peer has closed, after two minutes of silence, or when the printer is switched off.
class PRINTERCONNECTION {
public:
    PRINTERCONNECTION(int socket, const ABORTFLAG& off) : socket_(socket), off_(off) {}
    std::string read(std::size_t size);
    std::string readThrough(std::string_view end);  // with `end`; empty when that doesn't come
    std::string readToEnd();
    bool write(std::string_view bytes);
    const std::string& received() const { return received_; }

private:
    bool receive();

    const int socket_;
    const ABORTFLAG& off_;
    std::string received_;
    std::size_t taken_ = 0;
};

struct HTTPREQUEST {
    std::string method, path;
    std::string head;  // the request line and the header lines
    std::string body;  // by Content-Length, or its chunks joined
};
// A whole answer with a Content-Length; `headers` are further lines, each with its CR LF.
std::string httpAnswer(const std::string& body, const std::string& status = "200 OK", const std::string& headers = {});

// This stores a printer with a raw-socket destination in the item store that the test has open, and answers its id.
int storeNetworkPrinter(const std::string& address, const std::string& driver_file_name = {});

class SCRIPTEDPRINTER {
public:
    explicit SCRIPTEDPRINTER(NETWORK& network);
    ~SCRIPTEDPRINTER() { switchOff(); }

    const NETWORK::HOST& host;  // host.pullPlug() makes it silent; host.on() starts a real program there
    const std::string address;

    // The script answers a datagram; an empty answer isn't sent.
    void onDatagram(unsigned port, std::function<std::string(const std::string& request)> script);
    void onConnection(unsigned port, std::function<void(PRINTERCONNECTION& peer)> script);
    // The script gives the bytes that answer a request; none close the connection, and so does a request of HTTP/1.0.
    void onHttp(unsigned port, std::function<std::string(const HTTPREQUEST& request)> script);

    // These are a port's datagrams, and the bytes of each of its connections that has brought any and ended, oldest
    // first.
    std::vector<std::string> received(unsigned port) const;
    void forgetReceived();  // a test that lasts would fill the memory

    // A script that answers late waits with this. It answers false when the printer was switched off meanwhile.
    bool pause(std::chrono::milliseconds time) const { return !KX_sleepCancelAllowed(time, &off_); }

    // This closes all ports and connections and waits for the scripts. New scripts switch the printer on again.
    void switchOff();

private:
    std::shared_ptr<UniqueFd> open(int kind, unsigned port) const;
    bool waitForPeer(int socket) const;
    void run(std::function<void()> work);
    void keep(unsigned port, const std::string& bytes);

    ABORTFLAG off_ = 0;
    mutable std::mutex mutex_;
    std::vector<KXTASK> tasks_;
    std::map<unsigned, std::vector<std::string>> received_;
};
