#define KX_LOG_SOURCE "network"
#include "libs/libovserver/network.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/net/raw_address.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/usergui.h"
#include "libs/libovserver/bonjour.h"

#include <algorithm>
#include <cerrno>
#include <optional>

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
    if (destination.plugin_file_name == "bonjour.so") {
        int port;
        return extractTCPIPAddressAndPortFromBonjourDestination(destination, address, port);
    }
    // A port in the address is that of the print data; status and media have ports of their own.
    const bool raw = destination.plugin_file_name == "rawsocket.so";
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
    const UniqueFd socket(
        std::max(KX_connect(address.host, address.port, stream_socket, std::chrono::seconds(5), &stop), -1));
    return socket || (has_job && errno == ECONNREFUSED);  // many printers take one connection at a time
}

int extractTCPIPAddressAndPortFromBonjourDestination(const DESTINATION& destination, std::string& address, int& port)
{
    address.clear();
    port = 0;
    const std::optional<USERGUI> settings = KXGetDBFileUsingKey(destination.settings_key);
    if (!settings) return -1;
    const auto service = std::ranges::find(settings->gadgets, 1u, &USERGUIGADGET::id);
    if (service == settings->gadgets.end() || service->value < 0 || service->value >= std::ssize(service->choices))
        return -1;
    std::string host;
    if (resolveAddressAndPortFromBonjourName(service->choices[service->value], host, port) != 0) return -1;
    address = resolveLocalHostName(host);  // not every machine's resolver knows ".local" names
    if (address.empty()) address = KX_ResolveTCPIPHostName(host);
    return port != 0 && !address.empty() ? 0 : -1;
}
