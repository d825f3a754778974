// Finds the network address of the printer behind an id, a destination, a page set-up or a media
// set-up. A printer's record leads to its destination, whose plug-in decides how the address is
// read: straight from the record, or by resolving the service that its settings choose. Resolving
// may block, so each success is noted in one table under a mutex, and the functions that answer
// for set-ups read that table instead. They have no address for a service that hasn't been
// resolved yet.
#define KX_LOG_SOURCE "network"
#include "libs/libovserver/network.h"

#include "kxlib/files/files.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/net/raw_address.h"
#include "kxlib/net/socket.h"
#include "kxlib/output/page_data.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/options.h"
#include "libs/libovserver/bonjour.h"

#include <algorithm>
#include <cerrno>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>

namespace {

constexpr const char* service_plugin = "bonjour.so";

// Where services were found last, by their names.
struct FOUNDSERVICES {
    std::mutex mutex;
    std::map<std::string, std::string> addresses;
};
FOUNDSERVICES& found()
{
    static FOUNDSERVICES services;
    return services;
}

// The name of the service that a destination prints to; empty if none is chosen.
std::string serviceOf(const DESTINATION& destination)
{
    const std::optional<USERGUI> settings = KXGetDBFileUsingKey(destination.settings_key);
    if (!settings) return {};
    // Gadget 1 offers the services as choices, and its value is the index of the chosen one: with
    // two choices, value 1 is the second, while -1 and 2 count as none.
    const auto service = std::ranges::find(settings->gadgets, 1u, &USERGUIGADGET::id);
    if (service == settings->gadgets.end() || service->value < 0 || service->value >= std::ssize(service->choices))
        return {};
    return service->choices[service->value];
}

// Doesn't resolve a service, so it doesn't wait for the network. The result is empty for a missing
// printer or destination, one off the network, or a service not resolved yet.
std::string knownAddressOf(KXKEYTO<TYPE_PRINTER> key)
{
    const auto printer = KXGetDBFileUsingKey(key);
    const auto destination = printer ? KXGetDBFileUsingKey(printer->destination_key) : std::nullopt;
    if (!destination) return {};
    std::string address;
    if (destination->plugin_file_name == service_plugin) {
        const std::string service = serviceOf(*destination);
        const std::lock_guard lock(found().mutex);
        address = found().addresses[service];
    } else {
        extractTCPIPAddressFromDestination(*destination, address);
    }
    return addressAsFileName(address);
}

// Of the printers that page set-ups with such a media set-up name.
std::set<std::string> addressesOfPrintersWith(const std::function<bool(KXKEYTO<TYPE_MEDIASETUP>)>& isMedia)
{
    // A set, so ten page set-ups for one printer count once. A printer without a known address
    // adds an empty string, which counts as a printer too.
    std::set<std::string> addresses;
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUP)) {
        const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(item.id);
        if (pagesetup && isMedia(pagesetup->media_key)) addresses.insert(knownAddressOf(pagesetup->printer_key));
    }
    return addresses;
}

std::string onlyOneOf(const std::set<std::string>& addresses)
{
    return addresses.size() == 1 ? *addresses.begin() : "";
}

}  // namespace

static std::optional<DESTINATION> destinationOfPrinter(int printer_id)
{
    const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id);
    if (!printer) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load printer with id %d", printer_id);
        return std::nullopt;
    }
    std::optional<DESTINATION> destination = KXGetDBFileUsingKey(printer->destination_key);
    if (!destination)
        KXLOG(LOG_LEVEL_ERROR, "Cannot load destination with key %x %x", printer->destination_key.low,
              printer->destination_key.high);
    return destination;
}

bool isNetworkDestination(const DESTINATION& destination)
{
    const auto network = {"bonjour.so", "rawsocket.so", "lpr.so", "sftp.so", "ftp.so"};
    return std::find(network.begin(), network.end(), destination.plugin_file_name) != network.end();
}

bool isNetworkDestinationFromPrinterid(int printer_id)
{
    if (printer_id < 1) return false;
    const std::optional<DESTINATION> destination = destinationOfPrinter(printer_id);
    return destination && isNetworkDestination(*destination);
}

int extractTCPIPAddressFromDestination(const DESTINATION& destination, std::string& address)
{
    address.clear();
    if (!isNetworkDestination(destination)) return -1;
    if (destination.plugin_file_name == service_plugin) {
        int port;
        return extractTCPIPAddressAndPortFromBonjourDestination(destination, address, port);
    }
    // A port in the address is that of the print data; status and media have ports of their own.
    const bool raw = destination.plugin_file_name == "rawsocket.so";
    // For a raw socket "printer:9101" becomes "printer"; the other plug-ins' addresses are taken
    // as they are.
    address = raw ? parseRawAddress(destination.address).host : destination.address;
    if (!address.empty()) return 0;
    KXLOG(LOG_LEVEL_ERROR, "NULL TCP/IP address caught");
    return -1;
}

int extractTCPIPAddressFromPrinterid(int printer_id, std::string& address)
{
    address.clear();
    if (printer_id < 1) return -1;
    const std::optional<DESTINATION> destination = destinationOfPrinter(printer_id);
    return destination ? extractTCPIPAddressFromDestination(*destination, address) : -1;
}

bool takesPrintData(int printer_id, bool has_job, const ABORTFLAG& stop)
{
    constexpr int stream_socket = 1;
    const std::optional<DESTINATION> destination = destinationOfPrinter(printer_id);
    if (!destination || destination->plugin_file_name != "rawsocket.so") return false;
    const RAWADDRESS address = parseRawAddress(destination->address);
    // Any negative result becomes -1. Nothing may change errno between this and the test below,
    // which tells a refusal from other failures. A connection that succeeds is closed on return.
    const UniqueFd socket(
        std::max(KX_connect(address.host, address.port, stream_socket, std::chrono::seconds(5), &stop), -1));
    return socket || (has_job && errno == ECONNREFUSED);  // many printers take one connection at a time
}

int extractTCPIPAddressAndPortFromBonjourDestination(const DESTINATION& destination, std::string& address, int& port)
{
    address.clear();
    port = 0;
    const std::string service = serviceOf(destination);
    std::string host;
    if (service.empty() || resolveAddressAndPortFromBonjourName(service, host, port) != 0) return -1;
    address = resolveLocalHostName(host);  // not every machine's resolver knows ".local" names
    if (address.empty()) address = KX_ResolveTCPIPHostName(host);
    if (port == 0 || address.empty()) return -1;
    // Locked only now, so a slow lookup doesn't hold up those who read the table. The entry is
    // what knownAddressOf() finds; a later success replaces it.
    const std::lock_guard lock(found().mutex);
    found().addresses[service] = address;
    return 0;
}

std::string addressOfPrinterFor(const PAGESETUP& pagesetup)
{
    // Where there are page data, their address wins over whatever the set-up names, even if it is
    // empty.
    if (const auto sent = KXPageData()) return addressAsFileName(sent->printer_address);
    if (pagesetup.printer_key.isSet()) return knownAddressOf(pagesetup.printer_key);
    if (!pagesetup.driver_options_key.isSet()) return {};
    // The set-up names no printer here, so the page set-ups are searched for media with the same
    // driver options. Two addresses among them leave the answer open, and it is empty.
    return onlyOneOf(addressesOfPrintersWith([&](KXKEYTO<TYPE_MEDIASETUP> key) {
        const auto media = KXGetDBFileUsingKey(key);
        return media && media->driver_options_key == pagesetup.driver_options_key;
    }));
}

std::string addressOfPrinterForMedia(int media_id, USERGUI& options)
{
    constexpr unsigned noted_address = 8191;  // the ids of options that papers bring begin behind it
    const KXKEY_ELEMENT media = KXDBFindKeyFromId(media_id);
    if (!media.isSet()) return {};
    const auto addresses = addressesOfPrintersWith([&](KXKEYTO<TYPE_MEDIASETUP> key) { return key == media; });
    // No page set-up names this media, so the note in its options is all there is to go by.
    if (addresses.empty()) return optionText(&options, noted_address);
    const std::string address = onlyOneOf(addresses);
    int position = static_cast<int>(options.gadgets.size());
    OPTIONEDITOR editor(options, position);
    // Page set-ups outweigh the note. If they lead to several printers, or to one whose address
    // isn't known, the note no longer holds and goes.
    if (address.empty()) editor.remove(noted_address);
    else editor.keep({.kind = UG_DATA, .id = noted_address}).text_value = address;
    return address;
}
