/*
 * Announces a printer input through DNS-SD as two services under one name, its raw TCP port and
 * the IPP service. ZeroconfPrinterAdd starts a task that registers both and then stays in a read
 * loop, because a service lasts only as long as its SERVICE object. A taken name leads to another
 * try with a number behind it; any other error ends both services, and a new start follows after a
 * pause. The raw port has to be open before the input is added, since its number is looked up
 * here. Tasks of different inputs share the lock `connecting`.
 */
#include "programs/ovserver/inputs/zeroconf.h"

#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/threads/abort.h"
#include "programs/ovserver/inputs/ipp.h"
#include "programs/ovserver/inputs/tcp_port.h"
#include "shared/daemon/discovery.h"

#include <algorithm>
#include <array>
#include <arpa/inet.h>
#include <dns_sd.h>
#include <mutex>

#ifdef __SANITIZE_THREAD__
// libdbus takes its own locks in both orders when a connection is made and when it is ended; see `connecting`.
extern "C" const char* __tsan_default_suppressions() { return "deadlock:libdbus-1.so"; }
#endif

namespace {

using namespace std::chrono_literals;

// A code without a row still gets a text: kDNSServiceErr_Unknown, for one, becomes "Unknown
// errorcode -65537".
std::string zeroconfErrorToString(int code)
{
    constexpr struct {
        int code;
        const char* text;
    } texts[] = {
        {-65538, "No such name"},
        {-65539, "No memory"},
        {-65540, "Bad parameter"},
        {-65541, "Bad reference"},
        {-65542, "Bad state"},
        {-65543, "Bad flags"},
        {-65544, "Unsupported"},
        {-65545, "Not initialised"},
        {-65547, "Already registered"},
        {-65548, "Name conflict"},
        {-65549, "Invalid"},
        {-65550, "Firewall"},
        {-65551, "Incompatible"},
        {-65552, "Bad interface"},
        {-65553, "Connection refused"},
        {-65554, "No such record"},
        {-65555, "No authorisation"},
        {-65556, "No such key"},
        {-65557, "NAT Traversal failed"},
        {-65558, "Double NAT"},
        {-65559, "Bad time"},
        {-65560, "Bad signature"},
        {-65561, "Bad key"},
        {-65562, "Transient"},
        {-65563, "Service not running"},
        {-65564, "Unsupported NAT port mapping"},
        {-65565, "NAT port mappping is disabled"},
        {-65566, "No router configured"},
        {-65567, "Polling mode"},
        {-65568, "Timeout"},
    };
    for (const auto& row : texts)
        if (row.code == code) return row.text;
    return "Unknown errorcode " + std::to_string(code);
}

std::mutex connecting;  // each service has a connection to the name service: one is made or ended at a time

constexpr auto before_next_try = 10s;

// One service, announced while this lives. Functions answer 0 or a DNS-SD error, which is logged unless the name is
// taken or `quiet` is set.
class SERVICE {
public:
    explicit SERVICE(bool quiet) : quiet_(quiet) {}
    // The library keeps `this` as the callback's context, and the destructor ends `reference_`: a
    // copy would end the same connection twice.
    SERVICE(const SERVICE&) = delete;
    ~SERVICE()
    {
        // Ending the connection withdraws the service. The reference is null if registering failed
        // or was not tried, as for the IPP service when the raw one was refused.
        const std::lock_guard lock(connecting);
        if (reference_) DNSServiceRefDeallocate(reference_);
    }

    int zeroconfRegisterService(const std::string& name, const char* type, unsigned port, const std::string& txt)
    {
        name_ = name;
        const std::lock_guard lock(connecting);
        // The port goes in network byte order; the two null pointers stand for the default domain
        // and this machine. A result of 0 doesn't yet grant the name: that comes later, through
        // the callback.
        const int error = DNSServiceRegister(
            &reference_, 0, 0, name.c_str(), type, nullptr, nullptr, htons(static_cast<std::uint16_t>(port)),
            static_cast<std::uint16_t>(txt.size()), txt.empty() ? nullptr : txt.data(), zeroconf_register_reply, this);
        // The destructor must find null after a failed call, as there is nothing to deallocate
        // then.
        if (error) reference_ = nullptr;
        if (error && !isNameTaken(error) && !quiet_)
            KXLOG(LOG_LEVEL_ERROR, "%s error while registering zeroconf service %s",
                  zeroconfErrorToString(error).c_str(), name.c_str());
        if (error == kDNSServiceErr_Unknown && !quiet_)
            KXLOG(LOG_LEVEL_WARNING, "Printers are announced only while avahi-daemon runs");
        return error;
    }
    int readReply()
    {
        // This blocks while there is no data, so keepAnnounced calls it only for a socket that
        // poll has flagged. The callback runs inside the call, on the same thread, so `reply_` is
        // up to date afterwards.
        const int error = DNSServiceProcessResult(reference_);
        if (error && !quiet_)
            KXLOG(LOG_LEVEL_ERROR, "%s error while processing responses for registration of zeroconf service %s",
                  zeroconfErrorToString(error).c_str(), name_.c_str());
        // An error of the connection goes before the outcome that the callback stored. Data that
        // has not led to a callback yet counts as no error.
        return error ? error : reply_.value_or(0);
    }
    int socket() const { return DNSServiceRefSockFD(reference_); }
    bool answered() const { return reply_.has_value(); }
    // Stays true after a later error, which tells a service that was up and got lost from one that
    // never came up.
    bool wasAnnounced() const { return was_announced_; }
    static bool isNameTaken(int error)
    {
        return error == kDNSServiceErr_NameConflict || error == kDNSServiceErr_AlreadyRegistered;
    }

private:
    static void zeroconf_register_reply(DNSServiceRef, DNSServiceFlags, DNSServiceErrorType error, const char* name,
                                        const char* type, const char*, void* context)
    {
        SERVICE& service = *static_cast<SERVICE*>(context);
        if (error && !isNameTaken(error) && !service.quiet_)
            KXLOG(LOG_LEVEL_ERROR, "Error %d while registering zeroconf service for %s:%s", error, name ? name : "",
                  type ? type : "");
        // The callback can come again for a service that already stands, for instance when its
        // name is disputed later. The newest outcome replaces the former one.
        service.reply_ = error;
        service.was_announced_ |= !error;
    }

    const bool quiet_;
    DNSServiceRef reference_ = nullptr;
    std::string name_;
    std::optional<int> reply_;
    bool was_announced_ = false;
};

// Reads replies until an error or an abort. A name that another machine claims, now or later, is changed by the name
// service, but only while somebody reads.
int keepAnnounced(SERVICE& raw, SERVICE& ipp, bool quiet, const ABORTFLAG& abort)
{
    for (;;) {
        std::array<pollfd, 2> sockets{{{raw.socket(), POLLIN, 0}, {ipp.socket(), POLLIN, 0}}};
        const bool answered = raw.answered() && ipp.answered();
        // Until both services have answered, each round waits at most 20 seconds. After that
        // silence is normal, and only a reply or an abort ends the wait.
        const int ready = KXPoll(sockets, answered ? std::chrono::milliseconds::max() : 20s, &abort);
        if (ready < 0) return 0;
        if (ready == 0 && !answered) {
            if (!quiet) KXLOG(LOG_LEVEL_ERROR, "Timeout while registering zeroconf service");
            // This error doesn't count as a taken name, so announce() gives up instead of trying
            // the next number.
            return kDNSServiceErr_Unknown;
        }
        // Any flag counts, also POLLHUP and POLLERR, so a connection that the name service has
        // dropped reaches the read and can come back as an error.
        if (const int error = sockets[0].revents ? raw.readReply() : 0) return error;
        if (const int error = sockets[1].revents ? ipp.readReply() : 0) return error;
    }
}

// A TXT record is a row of entries, each a length byte and then its text: "qtotal=1" becomes the
// byte 8 and those 8 characters. Without OEM information the record is empty, and the IPP service
// is registered without one.
std::string zeroconfGenerateTXTRecord(std::string queue)
{
    const std::optional<OEMINFO> oem = KXGetOEMInfo();
    if (!oem) return {};
    // For an input "Proof A3" the entry reads "rp=printers/Proof_A3".
    std::ranges::replace(queue, ' ', '_');
    const std::string entries[] = {
        "txtvers=1",
        "qtotal=1",
        "rp=printers/" + queue,
        "ty=" + oem->product + " 9.1",
        "product=(" + oem->product + ")",
        "note=" + oem->product,
        "priority=0",
        "printer-type=0xf04e",
        "printer-state=3",
        "Transparent=T",
        "Binary=T",
        "Color=T",
        "Copies=T",
        "URF=none",
        "pdl=application/octet-stream,application/pdf,application/postscript,image/urf,image/jpeg,image/png"};
    std::string record;
    for (const std::string& entry : entries) {
        // The length has to fit into one byte, else the reader would take the rest of the text for
        // further entries.
        if (entry.size() > 255) {
            KXLOG(LOG_LEVEL_ERROR, "Record length of %d exceeds 255 bytes", static_cast<int>(entry.size()));
            break;
        }
        record += static_cast<char>(entry.size());
        record += entry;
    }
    return record;
}

// Both services or none, until an error or an abort. On this machine a name is taken by a second server, or by an input
// whose long name begins alike. False: they couldn't be announced.
bool announce(const std::string& input_name, unsigned raw_port, bool quiet, const ABORTFLAG& abort)
{
    const std::string txt = zeroconfGenerateTXTRecord(input_name);
    for (int attempt = 1; attempt <= 100; ++attempt) {
        const std::string name = zeroconfInstanceName(input_name, attempt);
        // Made anew for each try: both are withdrawn at the end of the round, so the two services
        // never stand under different numbers.
        SERVICE raw(quiet), ipp(quiet);
        int error = raw.zeroconfRegisterService(name, "_pdl-datastream._tcp", raw_port, {});
        // The part behind the comma is a subtype, by which clients can look for just these
        // printers among all IPP services.
        if (!error) error = ipp.zeroconfRegisterService(name, "_ipp._tcp,_universal", IPPPort(), txt);
        if (!error && attempt > 1)
            KXLOG(LOG_LEVEL_WARNING, "The name of printer %s is taken, so it is announced as %s", input_name.c_str(),
                  name.c_str());
        // Blocks as long as the services stand. A conflict that shows up only here, even long
        // after the start, also leads to the next number.
        if (!error) error = keepAnnounced(raw, ipp, quiet, abort);
        // Reached after an abort, which gives 0, or after an error that another name wouldn't
        // cure.
        if (!SERVICE::isNameTaken(error)) return raw.wasAnnounced() && ipp.wasAnnounced();
    }
    if (!quiet)
        KXLOG(LOG_LEVEL_ERROR, "%s error while registering zeroconf service %s",
              zeroconfErrorToString(kDNSServiceErr_NameConflict).c_str(), input_name.c_str());
    return false;
}

// The name service may start after this server, and be started anew at any time. The log tells once that it is missing.
void announceUntil(const ABORTFLAG& abort, const std::string& input_name, unsigned raw_port)
{
    bool quiet = false;
    // A try that never got both services up silences the next one. If both had been up and were
    // lost, the next failure is logged again.
    do quiet = !announce(input_name, raw_port, quiet, abort);
    while (!KX_sleepCancelAllowed(before_next_try, &abort));
}

}  // namespace

std::string zeroconfInstanceName(const std::string& input_name, int attempt)
{
    const std::string name = input_name + " @ " + getHostname(),
                      number = attempt > 1 ? " (" + std::to_string(attempt) + ')' : "";
    // The number is kept whole and the name gives way: with " (2)", 4 bytes long, 59 remain. If
    // byte 59 continues a UTF-8 character that began at 58, the cut moves back to 58 and drops
    // that character entirely.
    std::size_t size = std::min(name.size(), 63 - number.size());
    while (size > 0 && (static_cast<unsigned char>(name[size]) & 0xc0) == 0x80) --size;  // between two characters
    return name.substr(0, size) + number;
}

// Call it after TcpipPortAdd, which records the port: without an entry TcpipPortOf answers 0, and
// the input is refused here.
int ZeroconfPrinterAdd(const std::shared_ptr<KXINPUT>& input)
{
    const unsigned raw_port = TcpipPortOf(input->item_id);
    if (raw_port == 0 || IPPPort() == 0) {
        KXLOG(LOG_LEVEL_ERROR, "Invalid port 0 requested for service %s", zeroconfInstanceName(input->name).c_str());
        return -1;
    }
    // Name and port are copied into the task, so it doesn't touch the input while it runs.
    input->task =
        threadpoolExecute([name = input->name, raw_port](ABORTFLAG& abort) { announceUntil(abort, name, raw_port); });
    return input->task ? 0 : -1;
}
