// The instrument on the network. It takes the requests of its USB interface on a control channel, announces
// measurements and changed settings on an event channel, and sends measurements on a bulk channel.

#define KX_LOG_SOURCE "meter-techkon-wifi"

#include "kxlib/net/socket.h"
#include "kxlib/threads/guarded.h"
#include "plugins/meters/common/instrument.h"
#include "plugins/meters/common/waits.h"
#include "plugins/meters/techkon/record.h"
#include "plugins/meters/techkon/transport.h"

#include <algorithm>
#include <cerrno>
#include <thread>

namespace spectrodens {
namespace {

using namespace std::chrono_literals;

enum : unsigned { CONTROL_PORT = 5000, BULK_PORT = 5001, EVENT_PORT = 5002 };
// The three SEND codes work in both directions. The instrument announces a measurement with one of
// them, and serveNotice writes the same code back to have the data sent.
enum : unsigned {
    IDENTITY = 0x2000,
    SPECTRAL = 0x2001,
    GENERATION = 0x2002,
    VERSION = 0x2003,
    CONDITION = unsigned(SETTING::CONDITION),
    SEND_SPOT = 0x6000,
    SEND_STRIP = 0x6009,
    SEND_OTHER = 0x7000
};
enum class DIRECTION : char { WRITE = 0, READ = 1 };

// start reads these in order. An empty reply fails the start, except for IDENTITY and VERSION.
// CONDITION is missing here because it is added only once the reply to GENERATION permits it.
constexpr unsigned startup_reads[] = {IDENTITY, SPECTRAL, 0x3000, 0x9000, GENERATION, VERSION,
                                      0x3003,   0x3002,   0x3001, 0x3006, 0x3007,     0x3008};
// The instrument announces a change of these by their request code, and expects them to be read.
constexpr unsigned announced[] = {SPECTRAL, VERSION, 0x3000, 0x3001,    0x3002, 0x3003,
                                  0x3006,   0x3007,  0x3008, CONDITION, 0x9000};
constexpr int first_generation_with_conditions = 3;
constexpr std::size_t code_size = 2;  // bytes
constexpr std::size_t control_header = 8;
constexpr std::size_t longest_reply = 64;
constexpr std::size_t longest_transfer = 65536;
constexpr std::size_t transfer_header = 10;
// The limit for a connection, for a piece of a control reply and for the first piece of a
// transfer. Once a transfer has begun, the shorter end_of_transfer applies instead.
constexpr auto time_limit = 5s;
constexpr auto end_of_transfer = 100ms;
constexpr char no_answer[] = "The device does not answer.";

bool isSet(const ABORTFLAG* flag) { return flag && *flag; }
bool announcesMeasurement(unsigned code) { return code == SEND_SPOT || code == SEND_STRIP || code == SEND_OTHER; }
// The event loop uses this to tell codes from other data, so a code missing from both sets is
// skipped byte by byte and not answered.
bool isNotice(unsigned code) { return announcesMeasurement(code) || std::ranges::count(announced, code) > 0; }

// After start, the comms thread reads the event and bulk channels alone, while callers' threads
// share the control channel with it through set. Results pass from that thread to the callers
// under mutex_. The handler runs on the comms thread, so a slow handler holds up the next notice.
class TechkonWifiDevice final : public TechkonTransport {
public:
    explicit TechkonWifiDevice(EVENTHANDLER handler) : handler_(std::move(handler)) {}
    ~TechkonWifiDevice() override;
    bool start(const std::string& address);

    bool isConnected() override { return connected_; }
    bool set(SETTING setting, int code, const ABORTFLAG* cancel) override;
    std::string lastError() override;
    SPECTROMEASUREMENT spot() override { return measurementOf(lastSpot()); }
    std::optional<std::array<double, 4>> densities() override { return lastSpot().cmyk; }
    int scanSampleCount() override;
    // The index refers to the copy that scanSampleCount made, so that call has to come first. An
    // index outside the copy throws std::out_of_range.
    SPECTROMEASUREMENT scanSample(int index) override { return measurementOf(counted_strip_.at(index)); }

private:
    std::optional<std::string> usb_control_msg(DIRECTION direction, unsigned request, std::string_view data,
                                               const ABORTFLAG* cancel);
    // Methods ending in Locked expect the caller to hold control_mutex_, as they use the control
    // socket and unread_replies_.
    std::optional<std::string> exchangeLocked(const std::string& message, DIRECTION direction, const ABORTFLAG* cancel);
    int receiveLocked(std::string& bytes, const ABORTFLAG* cancel);
    std::optional<std::string> readSetting(unsigned request);
    std::optional<std::string> densReadFromBulkInPipe();
    void dropLateData();
    const char* techkonCommsThread();
    const char* serveNotice(unsigned code);
    void takeMeasurement(unsigned request, std::string_view transfer);
    void noteError(const char* description);
    RECORD lastSpot();
    SPECTROMEASUREMENT measurementOf(const RECORD& record) const;

    const EVENTHANDLER handler_;
    UniqueFd control_, events_, bulk_;
    std::mutex control_mutex_;        // covers a request and its reply
    std::size_t unread_replies_ = 0;  // bytes that cancelled writes did not wait for
    // Only start makes this true. A failed exchange or the end of the comms thread makes it false
    // for good, so a lost connection needs a new device.
    std::atomic<bool> connected_ = false;
    // Atomic because the comms thread changes it when SPECTRAL is announced, while a caller may be
    // in measurementOf.
    std::atomic<bool> spectral_ = false;
    // Written only in start, before the comms thread exists and before a caller has the device, so
    // it needs no lock.
    bool takes_condition_ = false;
    ABORTFLAG stop_ = 0;
    std::thread comms_;

    std::mutex mutex_;  // guards the next three
    RECORD spot_;
    std::vector<RECORD> strip_;
    std::string last_error_;

    // No mutex covers this, so counting and fetching samples belong on one thread.
    std::vector<RECORD> counted_strip_;  // the reader's copy, which the next scan leaves alone
};

TechkonWifiDevice::~TechkonWifiDevice()
{
    // stop_ is the cancel of the thread's waits, one of which lasts an hour, so it has to be
    // raised before the join.
    KXAbort(stop_);
    // The thread doesn't exist if start failed. It uses the members, so it must have ended before
    // they go. A handler must not destroy the device, since the thread would then join itself.
    if (comms_.joinable()) comms_.join();
}

bool TechkonWifiDevice::start(const std::string& address)
{
    for (const auto& [socket, port] :
         {std::pair{&control_, CONTROL_PORT}, {&events_, EVENT_PORT}, {&bulk_, BULK_PORT}}) {
        socket->reset(KX_connect(address, port, 1, time_limit));
        if (*socket) continue;
        KXLOG(LOG_LEVEL_ERROR, "Cannot connect to Techkon on %s port %d", address.c_str(), int(port));
        return false;
    }

    // This has to precede the reads, because usb_control_msg refuses to send while the device
    // counts as not connected.
    connected_ = true;
    // A copy that can grow during the loop. The loop goes by index because push_back may move the
    // elements and invalidate iterators.
    std::vector<unsigned> requests(std::begin(startup_reads), std::end(startup_reads));
    for (std::size_t next = 0; next < requests.size(); ++next) {
        const unsigned request = requests[next];
        const std::optional<std::string> reply = readSetting(request);
        if (!reply || (reply->empty() && request != IDENTITY && request != VERSION)) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot initialise Techkon on %s port %d", address.c_str(), int(BULK_PORT));
            return false;
        }
        // The test above has ensured at least one byte, so front() is valid. A first byte of 3
        // adds CONDITION as the thirteenth request, whereas 2 leaves it out and makes set skip
        // that setting. The cast keeps bytes from 0x80 up from counting as negative.
        if (request == GENERATION) takes_condition_ = std::uint8_t(reply->front()) >= first_generation_with_conditions;
        if (request == GENERATION && takes_condition_) requests.push_back(CONDITION);
    }
    // The thread begins only after the start-up reads have succeeded. When it ends, the error is
    // stored and connected_ cleared before the event goes out, so a handler that asks for either
    // finds the final state. No event is sent while the destructor is stopping the thread.
    comms_ = std::thread([this] {
        noteError(guarded<const char*>("Cannot allocate memory", [this] { return techkonCommsThread(); }));
        connected_ = false;
        if (!stop_) handler_(EVENT_ERROR);
    });
    return true;
}

// This answers the data of the reply. After a failed exchange a late reply would pass for the next one, so the
// connection counts as lost.
std::optional<std::string> TechkonWifiDevice::usb_control_msg(DIRECTION direction, unsigned request,
                                                              std::string_view data, const ABORTFLAG* cancel)
{
    // Eight bytes precede the data, with the request's low byte first. Setting CONDITION to 2
    // gives 00 40 0F 30 00 00 01 00, then 02. The size has one byte, so data must stay below 256
    // bytes; the callers here send none or one.
    std::string message{char(direction), 0x40, char(request), char(request >> 8), 0, 0, char(data.size()), 0};
    message += data;
    const std::lock_guard lock(control_mutex_);
    // Tested under the lock, so that a thread that waited while another's exchange failed doesn't
    // use the lost connection.
    if (!connected_) return std::nullopt;
    std::optional<std::string> reply = exchangeLocked(message, direction, cancel);
    // A cancelled write keeps the connection, because unread_replies_ records which header bytes
    // are still to come. Reads are cancelled only by stop_, when the device is closing anyway.
    if (!reply && !isSet(cancel)) {
        connected_ = false;
        noteError(no_answer);
    }
    return reply;
}

// This answers how many of the bytes came.
int TechkonWifiDevice::receiveLocked(std::string& bytes, const ABORTFLAG* cancel)
{
    // This limits the wait for one piece, not for all the bytes together, so a reply in several
    // pieces may take longer.
    const auto limit = deviceTime(time_limit);
    int received = 0;
    while (received < std::ssize(bytes)) {
        const int more = KX_recv(control_.get(), bytes.data() + received, bytes.size() - received, limit, cancel);
        // A timeout is turned into an errno here because the callers' log lines and noteError
        // report errno.
        if (more == 0) errno = ETIMEDOUT;
        if (more <= 0) break;
        received += more;
    }
    return received;
}

std::optional<std::string> TechkonWifiDevice::exchangeLocked(const std::string& message, DIRECTION direction,
                                                             const ABORTFLAG* cancel)
{
    if (KX_send(control_.get(), message.data(), message.size(), deviceTime(time_limit)) < 0) {
        KXLOG(LOG_LEVEL_ERROR, "Error %d while sending control message", errno);
        return std::nullopt;
    }
    // Replies to cancelled writes arrive before this one and consist of a header only, so they are
    // read together with it and ignored. If a cancel came after 3 of 8 bytes, 5 remain; the next
    // exchange reads 5 + 8 = 13 bytes and takes the length from offset 11, in its own header.
    std::string headers(unread_replies_ + control_header, 0);
    const int header_bytes = receiveLocked(headers, cancel);
    // Stored even on failure, so that the debt adds up over several cancelled writes.
    unread_replies_ = headers.size() - header_bytes;
    if (unread_replies_ > 0) {
        if (!isSet(cancel))
            KXLOG(LOG_LEVEL_ERROR, "Error while reading setup packet, read only %d bytes, errno = %d", header_bytes,
                  errno);
        return std::nullopt;
    }
    const unsigned length = direction == DIRECTION::READ ? wordAt(headers, headers.size() - 2) : 0;
    if (length > longest_reply) {
        KXLOG(LOG_LEVEL_ERROR, "Passed buffer is not large enough to hold response of %d bytes", int(length));
        return std::nullopt;
    }
    std::string data(length, 0);
    if (const int received = receiveLocked(data, cancel); received < std::ssize(data)) {
        KXLOG(LOG_LEVEL_ERROR, "Error %d while processing control data, read only %d bytes", errno, received);
        return std::nullopt;
    }
    // An empty string is a success without data, as after a write, and differs from the null of a
    // failure.
    return data;
}

std::optional<std::string> TechkonWifiDevice::readSetting(unsigned request)
{
    std::optional<std::string> reply = usb_control_msg(DIRECTION::READ, request, {}, &stop_);
    // This runs at the start and again when the instrument announces a change. A failed or empty
    // reply leaves the former value.
    if (request == SPECTRAL && reply && !reply->empty()) spectral_ = reply->front() != 0;
    return reply;
}

bool TechkonWifiDevice::set(SETTING setting, int code, const ABORTFLAG* cancel)
{
    if (setting == SETTING::CONDITION && !takes_condition_) return true;  // It has only one.
    return usb_control_msg(DIRECTION::WRITE, unsigned(setting), std::string(1, char(code)), cancel).has_value();
}

// The rest of a transfer that stalled would shift the records of the next one.
void TechkonWifiDevice::dropLateData()
{
    char late[4096];
    // With no waiting time this takes only what has already arrived. It has to run before the new
    // request, or it would discard the data just asked for.
    while (!stop_ && KX_recv(bulk_.get(), late, sizeof late, 0ms) > 0) {}
}

// A transfer doesn't say how long it is: it ends when no more comes.
std::optional<std::string> TechkonWifiDevice::densReadFromBulkInPipe()
{
    std::string transfer(longest_transfer, 0);
    std::size_t size = 0;
    while (size < transfer.size()) {
        // If nothing comes within the first limit, the answer is an empty transfer and not null,
        // so the connection goes on.
        const auto limit = size ? end_of_transfer : deviceTime(time_limit);
        const int more = KX_recv(bulk_.get(), transfer.data() + size, transfer.size() - size, limit, &stop_);
        if (more < 0) return std::nullopt;
        if (more == 0) break;
        size += more;
    }
    transfer.resize(size);
    return transfer;
}

// This serves the event channel as long as the connection lasts, and answers what ended it.
const char* TechkonWifiDevice::techkonCommsThread()
{
    // Several notices may arrive together, and one of them in two parts. Data of unknown length may follow a code, so
    // each code is looked for.
    std::string unread;
    for (;;) {
        char message[4096];
        // An hour without notices gives 0, which appends nothing and leads to another wait.
        const int size = KX_recv(events_.get(), message, sizeof message, 1h, &stop_);
        if (size < 0) return "The device has closed the connection.";
        unread.append(message, size);
        std::size_t at = 0;
        while (at + code_size <= unread.size()) {
            const unsigned code = wordAt(unread, at);
            if (!isNotice(code)) {
                // One byte and not two, since data of odd length may shift the next code to an odd
                // offset.
                ++at;
                continue;
            }
            if (const char* const problem = serveNotice(code)) return problem;
            at += code_size;
        }
        // At most one byte stays, perhaps the first half of a code. With 5 bytes and a code at
        // offset 1, at goes 0, 1, 3, 4, and the fifth byte waits for the next message.
        unread.erase(0, at);
    }
}

// This answers null, or why the connection can't go on.
const char* TechkonWifiDevice::serveNotice(unsigned code)
{
    if (announcesMeasurement(code)) {
        dropLateData();
        if (!usb_control_msg(DIRECTION::WRITE, code, {}, &stop_))
            return "Unable to request measurement data from device.";
        const std::optional<std::string> transfer = densReadFromBulkInPipe();
        if (!transfer) return "Unable to read measured data from device.";
        takeMeasurement(code, *transfer);
    } else if (!readSetting(code)) {
        // The read itself is the answer the instrument expects. Of the values, only that of
        // SPECTRAL is kept.
        return no_answer;
    }
    return nullptr;
}

void TechkonWifiDevice::takeMeasurement(unsigned request, std::string_view transfer)
{
    // Parsed before locking, so readers wait only for the assignment. A SEND_OTHER transfer has
    // been fetched too, but neither branch stores it or raises an event.
    std::vector<RECORD> records = densReadMeasurements(transfer);
    std::unique_lock lock(mutex_);
    if (request == SEND_SPOT && !records.empty()) {
        spot_ = records.front();
        // Unlocked first, because a handler may call spot or scanSampleCount, which lock the same
        // mutex and would wait forever.
        lock.unlock();
        handler_(EVENT_SPOT);
    } else if (request == SEND_STRIP && transfer.size() > transfer_header) {
        // A strip without records still counts if the transfer exceeds its header: 11 bytes raise
        // the event, 10 don't.
        strip_ = std::move(records);
        lock.unlock();
        handler_(EVENT_STRIP);
    }
}

void TechkonWifiDevice::noteError(const char* description)
{
    char text[256];
    // errno is read here, so this must be called before another call changes it. On Linux, where
    // ETIMEDOUT is 110, a timeout gives "error 0x6e".
    std::snprintf(text, sizeof text, "error 0x%x\nDescription: %s", unsigned(errno), description);
    const std::lock_guard lock(mutex_);
    last_error_ = text;
}

std::string TechkonWifiDevice::lastError()
{
    const std::lock_guard lock(mutex_);
    return last_error_;
}

RECORD TechkonWifiDevice::lastSpot()
{
    const std::lock_guard lock(mutex_);
    return spot_;
}

int TechkonWifiDevice::scanSampleCount()
{
    const std::lock_guard lock(mutex_);
    counted_strip_ = strip_;
    return int(counted_strip_.size());
}

SPECTROMEASUREMENT TechkonWifiDevice::measurementOf(const RECORD& record) const
{
    // Without the spectral setting the span is empty and the measurement rests on the Lab values.
    // The setting is looked up when the result is fetched, not when it was measured.
    const std::span<const double> spectrum(record.remission.data(), spectral_ ? bands : 0);
    return meters::makeMeasurement(record.lab.data(), spectrum, first_wavelength);
}

}  // namespace

std::unique_ptr<TechkonTransport> densInit_wifi(EVENTHANDLER handler, const std::string& address)
{
    auto device = std::make_unique<TechkonWifiDevice>(std::move(handler));
    // The comms thread is already running when start succeeds, so the handler may be called before
    // the caller has the pointer.
    if (!device->start(address)) return nullptr;
    return device;
}

}  // namespace spectrodens
