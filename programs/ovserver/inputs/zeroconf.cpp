#include "programs/ovserver/inputs/zeroconf.h"

#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/threads/abort.h"
#include "programs/ovserver/inputs/ipp.h"
#include "programs/ovserver/inputs/tcp_port.h"
#include "shared/daemon/discovery.h"

#include <algorithm>
#include <arpa/inet.h>
#include <dns_sd.h>
#include <list>
#include <mutex>

namespace {

enum ZEROCONFKIND : unsigned { ZEROCONF_RAW = 1, ZEROCONF_LPR = 2, ZEROCONF_IPP = 3 };
constexpr const char* service_types[] = {"", "_pdl-datastream._tcp", "_printer._tcp", "_ipp._tcp,_universal"};

struct SERVICE {
    std::string name;
    ZEROCONFKIND kind;
    unsigned port;
    DNSServiceRef reference;
};
std::mutex services_mutex;
std::list<SERVICE> services;

std::string zeroconfErrorToString(int code)
{
    constexpr struct { int code; const char* text; } texts[] = {
        {-65538, "No such name"}, {-65539, "No memory"}, {-65540, "Bad parameter"}, {-65541, "Bad reference"}, {-65542, "Bad state"},
        {-65543, "Bad flags"}, {-65544, "Unsupported"}, {-65545, "Not initialised"}, {-65547, "Already registered"}, {-65548, "Name conflict"},
        {-65549, "Invalid"}, {-65550, "Firewall"}, {-65551, "Incompatible"}, {-65552, "Bad interface"}, {-65553, "Connection refused"},
        {-65554, "No such record"}, {-65555, "No authorisation"}, {-65556, "No such key"}, {-65557, "NAT Traversal failed"}, {-65558, "Double NAT"},
        {-65559, "Bad time"}, {-65560, "Bad signature"}, {-65561, "Bad key"}, {-65562, "Transient"}, {-65563, "Service not running"},
        {-65564, "Unsupported NAT port mapping"}, {-65565, "NAT port mappping is disabled"}, {-65566, "No router configured"},
        {-65567, "Polling mode"}, {-65568, "Timeout"},
    };
    for (const auto& row : texts)
        if (row.code == code) return row.text;
    return "Unknown errorcode " + std::to_string(code);
}

void zeroconf_register_reply(DNSServiceRef, DNSServiceFlags, DNSServiceErrorType error, const char* name, const char* type, const char*, void* context)
{
    if (error != kDNSServiceErr_NoError) KXLOG(LOG_LEVEL_ERROR, "Error %d while registering zeroconf service for %s:%s", error, name ? name : "", type ? type : "");
    *static_cast<int*>(context) = error;
}

int zeroconfRegisterService(const std::string& name, ZEROCONFKIND kind, unsigned port, const std::string& txt)
{
    if (port == 0) {
        KXLOG(LOG_LEVEL_ERROR, "Invalid port %u requested for service %s", port, name.c_str());
        return -1;
    }
    {
        const std::lock_guard lock(services_mutex);
        if (std::any_of(services.begin(), services.end(), [&](const SERVICE& s) { return s.port == port && s.kind == kind && s.name == name; })) {
            KXLOG(LOG_LEVEL_ERROR, "Service %s of type %u @ port %u already exists", name.c_str(), kind, port);
            return -1;
        }
    }
    constexpr int no_reply = 1;
    static thread_local int result;        // the callback runs within this call
    result = no_reply;
    DNSServiceRef reference = nullptr;
    const auto fail = [&] {
        if (reference) DNSServiceRefDeallocate(reference);
        return -1;
    };
    if (const int error = DNSServiceRegister(&reference, 0, 0, name.c_str(), service_types[kind], nullptr, nullptr, htons(static_cast<std::uint16_t>(port)),
                                             static_cast<std::uint16_t>(txt.size()), txt.empty() ? nullptr : txt.data(), zeroconf_register_reply, &result)) {
        KXLOG(LOG_LEVEL_ERROR, "%s error while registering zeroconf service %s", zeroconfErrorToString(error).c_str(), name.c_str());
        return fail();
    }
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    while (result == no_reply) {
        pollfd ready{DNSServiceRefSockFD(reference), POLLIN, 0};
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (left.count() <= 0 || KXPoll({&ready, 1}, left, nullptr) <= 0) {
            KXLOG(LOG_LEVEL_ERROR, "Timeout while registering zeroconf service");
            return fail();
        }
        if (const int error = DNSServiceProcessResult(reference)) {
            KXLOG(LOG_LEVEL_ERROR, "%s error while processing responses for registration of zeroconf service %s", zeroconfErrorToString(error).c_str(), name.c_str());
            return fail();
        }
    }
    if (result != kDNSServiceErr_NoError) return fail();
    const std::lock_guard lock(services_mutex);
    services.push_back({name, kind, port, reference});
    return 0;
}

void zeroconfDeregisterService(const std::string& name, ZEROCONFKIND kind)
{
    std::list<SERVICE> withdrawn;
    {
        const std::lock_guard lock(services_mutex);
        const auto found = std::find_if(services.begin(), services.end(), [&](const SERVICE& s) { return s.kind == kind && s.name == name; });
        if (found != services.end()) withdrawn.splice(withdrawn.begin(), services, found);
    }
    for (const SERVICE& service : withdrawn) DNSServiceRefDeallocate(service.reference);
}

std::string zeroconfGenerateTXTRecord(const KXINPUT& input)
{
    const std::optional<OEMINFO> oem = KXGetOEMInfo();
    if (!oem) return {};
    std::string queue = input.name, record;
    std::ranges::replace(queue, ' ', '_');
    for (const std::string& entry : {std::string("txtvers=1"), std::string("qtotal=1"), "rp=printers/" + queue, "ty=" + oem->product + " 9.1",
                                     "product=(" + oem->product + ")", "note=" + oem->product, std::string("priority=0"), std::string("printer-type=0xf04e"),
                                     std::string("printer-state=3"), std::string("Transparent=T"), std::string("Binary=T"), std::string("Color=T"),
                                     std::string("Copies=T"), std::string("URF=none"),
                                     std::string("pdl=application/octet-stream,application/pdf,application/postscript,image/urf,image/jpeg,image/png")}) {
        if (entry.size() > 255) {
            KXLOG(LOG_LEVEL_ERROR, "Record length of %d exceeds 255 bytes", static_cast<int>(entry.size()));
            break;
        }
        record += static_cast<char>(entry.size());
        record += entry;
    }
    return record;
}

}  // namespace

std::string zeroconfInstanceName(const std::string& input_name)
{
    std::string name = input_name + " @ " + getHostname();
    if (name.size() <= 63) return name;
    std::size_t size = 63;                 // between two characters
    while (size > 0 && (static_cast<unsigned char>(name[size]) & 0xc0) == 0x80) --size;
    name.resize(size);
    return name;
}

int ZeroconfPrinterAdd(const std::shared_ptr<KXINPUT>& input)
{
    const std::string name = zeroconfInstanceName(input->name);
    input->port = TcpipPortOf(input->item_id);
    if (zeroconfRegisterService(name, ZEROCONF_RAW, input->port, {}) != 0) return -1;
    if (zeroconfRegisterService(name, ZEROCONF_IPP, IPPPort(), zeroconfGenerateTXTRecord(*input)) == 0) return 0;
    zeroconfDeregisterService(name, ZEROCONF_RAW);
    return -1;
}

void ZeroconfPrinterRemove(KXINPUT& input)
{
    const std::string name = zeroconfInstanceName(input.name);
    zeroconfDeregisterService(name, ZEROCONF_RAW);
    zeroconfDeregisterService(name, ZEROCONF_IPP);
}
