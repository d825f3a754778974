/*
 * Plays printers on the hosts of a test network and answers by scripts that the test supplies.
 * Each open port has a task in the thread pool that waits for peers, and each accepted connection
 * gets a further one. Their waiting ends through off_, which switchOff raises and clears again
 * when all tasks have been joined. What arrives is kept by port under mutex_, for the test to look
 * at later.
 */
#include "tests/support/scripted_printer.h"

#include "kxlib/items/output.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <netinet/in.h>
#include <optional>
#include <sstream>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

// Used in the constructor's initialiser list, so that the check comes before a host is added.
NETWORK& working(NETWORK& network)
{
    if (!network.works()) skipTest(NETWORK::missing);
    return network;
}

std::optional<HTTPREQUEST> readRequest(PRINTERCONNECTION& peer)
{
    HTTPREQUEST request{.head = peer.readThrough("\r\n\r\n")};
    // When the connection ends before a whole head has come, the head is empty and this fails,
    // which ends the caller's loop.
    if (!(std::istringstream(request.head) >> request.method >> request.path)) return std::nullopt;
    // Header names may come in any case, so the search uses a copy in lower case and the request
    // keeps its head as sent.
    std::string head = request.head;
    std::ranges::transform(head, head.begin(), [](unsigned char c) { return std::tolower(c); });
    // The line break in front stops it from matching the end of a longer name, such as
    // x-content-length.
    constexpr std::string_view length = "\ncontent-length:";
    if (const std::size_t at = head.find(length); at != head.npos) {
        request.body = peer.read(std::strtoul(&head[at + length.size()], nullptr, 10));
    } else if (head.find("chunked") != head.npos) {
        // Each chunk begins with its size in hexadecimal: "1a" announces 26 bytes. Size 0 ends the
        // body, and so does a lost connection, as an empty string also gives 0.
        while (const std::size_t size = std::strtoul(peer.readThrough("\r\n").c_str(), nullptr, 16)) {
            request.body += peer.read(size);
            peer.readThrough("\r\n");
        }
        peer.readThrough("\r\n");
    }
    return request;
}

}  // namespace

bool PRINTERCONNECTION::receive()
{
    char bytes[65536];
    const int size = KX_recv(socket_, bytes, sizeof bytes, 2min, &off_);
    if (size > 0) received_.append(bytes, size);
    return size > 0;
}

// Gives fewer bytes than wanted when the connection ends first. Only taken_ moves on; received_
// keeps everything, so that the whole traffic can be recorded at the end.
std::string PRINTERCONNECTION::read(std::size_t size)
{
    while (received_.size() - taken_ < size && receive()) {}
    const std::string bytes = received_.substr(taken_, size);
    taken_ += bytes.size();
    return bytes;
}

std::string PRINTERCONNECTION::readThrough(std::string_view end)
{
    while (received_.find(end, taken_) == std::string::npos)
        if (!receive()) return {};
    // Counts from the first byte not yet taken: with taken_ at 4 and a two-byte end found at 10,
    // it reads 8 bytes. If the end never comes, nothing is taken and the bytes stay for a later
    // read.
    return read(received_.find(end, taken_) + end.size() - taken_);
}

// No connection reaches this size, so it reads until receive() fails.
std::string PRINTERCONNECTION::readToEnd() { return read(std::string::npos); }

bool PRINTERCONNECTION::write(std::string_view bytes)
{
    return KX_send(socket_, bytes.data(), bytes.size(), 2min, &off_) == 0;
}

std::string httpAnswer(const std::string& body, const std::string& status, const std::string& headers)
{
    return "HTTP/1.1 " + status + "\r\n" + headers + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
           body;
}

int storeNetworkPrinter(const std::string& address, const std::string& driver_file_name)
{
    const DESTINATION destination{.plugin_file_name = "rawsocket.so", .address = address};
    // The destination is stored first because the printer needs its key; both bear the address as
    // their name.
    const PRINTER printer{.flags = PRINTER_ENABLED | PRINTER_STATUS_MONITOR,
                          .destination_key = KXPutNewDBFile<TYPE_DESTINATION>(address, destination).value().key,
                          .driver_file_name = driver_file_name};
    return KXPutNewDBFile<TYPE_PRINTER>(address, printer).value().id;
}

SCRIPTEDPRINTER::SCRIPTEDPRINTER(NETWORK& network) : host(working(network).addHost()), address(host.address) {}

void SCRIPTEDPRINTER::onDatagram(unsigned port, std::function<std::string(const std::string&)> script)
{
    // The port is opened while the closure is made, on the caller's thread. So it can be reached
    // when this returns, and a failure throws into the test.
    run([=, this, socket = open(SOCK_DGRAM, port)] {
        while (waitForPeer(socket->get())) {
            char bytes[65536];
            sockaddr peer{};
            socklen_t peer_size = sizeof peer;
            const ssize_t size = ::recvfrom(socket->get(), bytes, sizeof bytes, MSG_DONTWAIT, &peer, &peer_size);
            if (size < 0) continue;
            const std::string request(bytes, size);
            // Kept before the answer goes out, so that a test that has the answer also finds its
            // request.
            keep(port, request);
            const std::string answer = script(request);
            if (!answer.empty()) ::sendto(socket->get(), answer.data(), answer.size(), 0, &peer, peer_size);
        }
    });
}

void SCRIPTEDPRINTER::onConnection(unsigned port, std::function<void(PRINTERCONNECTION&)> script)
{
    // Connections run side by side and share this one script, so what it changes must bear calls
    // at the same time.
    const auto shared = std::make_shared<decltype(script)>(std::move(script));  // it may count its calls
    run([=, this, listener = open(SOCK_STREAM, port)] {
        while (waitForPeer(listener->get())) {
            const auto socket = std::make_shared<UniqueFd>(::accept4(listener->get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (!*socket) continue;
            run([=, this] {
                PRINTERCONNECTION peer(socket->get(), off_);
                (*shared)(peer);
                // One entry for each connection, made when its script has ended; a peer that sent
                // nothing leaves none.
                if (!peer.received().empty()) keep(port, peer.received());
            });
        }
    });
}

void SCRIPTEDPRINTER::onHttp(unsigned port, std::function<std::string(const HTTPREQUEST&)> script)
{
    onConnection(port, [script](PRINTERCONNECTION& peer) {
        while (const std::optional<HTTPREQUEST> request = readRequest(peer)) {
            const std::string answer = script(*request);
            // An empty answer closes the connection. Otherwise it stays open for further requests,
            // except with HTTP/1.0, where the peer may wait for the close.
            if (answer.empty() || !peer.write(answer) || request->head.find(" HTTP/1.0\r") != std::string::npos) return;
        }
    });
}

std::vector<std::string> SCRIPTEDPRINTER::received(unsigned port) const
{
    const std::lock_guard lock(mutex_);
    return received_.contains(port) ? received_.at(port) : std::vector<std::string>();
}

void SCRIPTEDPRINTER::forgetReceived()
{
    const std::lock_guard lock(mutex_);
    received_.clear();
}

void SCRIPTEDPRINTER::switchOff()
{
    KXAbort(off_);
    for (std::unique_lock lock(mutex_); !tasks_.empty(); lock.lock()) {  // a listener may still start one
        KXTASK task = tasks_.back();
        tasks_.pop_back();
        // The lock must be free during the join: the task may need it in keep() or run() before it
        // can end. It is taken again before the list is looked at once more.
        lock.unlock();
        task.join();
    }
    // Not before the list is empty, or a task that hasn't looked yet would go on waiting. From
    // here ports can be opened again.
    off_ = 0;
}

std::shared_ptr<UniqueFd> SCRIPTEDPRINTER::open(int kind, unsigned port) const
{
    const auto socket = std::make_shared<UniqueFd>();
    host.on([&] { socket->reset(::socket(AF_INET, kind | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)); });
    // Lets a port be opened again soon after switchOff, though old connections may linger in the
    // system.
    const int yes = 1;
    ::setsockopt(socket->get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    const sockaddr_in any{.sin_family = AF_INET, .sin_port = htons(port)};
    if (::bind(socket->get(), reinterpret_cast<const sockaddr*>(&any), sizeof any) != 0 ||
        (kind == SOCK_STREAM && ::listen(socket->get(), 16) != 0))
        throw std::runtime_error("the printer cannot open port " + std::to_string(port));
    return socket;
}

bool SCRIPTEDPRINTER::waitForPeer(int socket) const
{
    pollfd wanted[] = {{.fd = socket, .events = POLLIN}};
    return !off_ && KXPoll(wanted, 1h, &off_) > 0;
}

void SCRIPTEDPRINTER::run(std::function<void()> work)
{
    // Held while the task starts, so that switchOff can't see the list without it. The pool's own
    // abort flag isn't used.
    const std::lock_guard lock(mutex_);
    tasks_.push_back(threadpoolExecute([work = std::move(work)](ABORTFLAG&) { work(); }).value());
}

void SCRIPTEDPRINTER::keep(unsigned port, const std::string& bytes)
{
    const std::lock_guard lock(mutex_);
    received_[port].push_back(bytes);
}
