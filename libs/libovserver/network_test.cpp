/*
 * Checks how addresses are got from destinations, first without a network and then with a running
 * service daemon. The second test announces two printers, finds them by browsing, and stores a
 * settings, a destination and a printer record that lead to one of them. The address must then
 * come back from the printer's id alone. Without a daemon that test is skipped.
 */
#include "libs/libovserver/network.h"

#include "kxlib/store/store.h"
#include "kxlib/usergui/usergui.h"
#include "libs/libovserver/bonjour.h"
#include "tests/support/avahi.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

TEST(Network, destinationsOnTheNetwork)
{
    const struct {
        const char *plugin, *address;
        bool network;
    } cases[] = {
        {"rawsocket.so", "192.0.2.7", true}, {"lpr.so", "printer", true},       {"rawsocket.so", "", false},
        {"folder.so", "192.0.2.7", false},   {"rawsocket", "192.0.2.7", false}, {"", "", false},
    };
    for (const auto& c : cases) {
        // A leftover value shows whether a failure clears the address.
        std::string address = "old";
        EXPECT_EQ(extractTCPIPAddressFromDestination({.plugin_file_name = c.plugin, .address = c.address}, address),
                  c.network ? 0 : -1)
            << c.plugin;
        EXPECT_EQ(address, c.network ? c.address : "");
    }
    std::string host;
    extractTCPIPAddressFromDestination({.plugin_file_name = "rawsocket.so", .address = "printer:9101"}, host);
    EXPECT_EQ(host, "printer");
}

// A printer as the network sees it.
class ANNOUNCED {
public:
    // Returns once the registration is confirmed, as a search before that could miss the service.
    // The wait ends after at most 100 polls of 100 ms, about 10 seconds, and without a
    // confirmation the test fails.
    ANNOUNCED(const char* name, const char* type, std::uint16_t port)
    {
        const auto registered = [](DNSServiceRef, DNSServiceFlags, DNSServiceErrorType, const char*, const char*,
                                   const char*, void* done) { *static_cast<bool*>(done) = true; };
        bool done = false;
        EXPECT_EQ(DNSServiceRegister(&service_, 0, 0, name, type, nullptr, nullptr, htons(port), 0, nullptr, registered,
                                     &done),
                  kDNSServiceErr_NoError);
        for (int i = 0; i < 100 && !done; ++i) {
            pollfd socket{DNSServiceRefSockFD(service_), POLLIN, 0};
            if (::poll(&socket, 1, 100) > 0) DNSServiceProcessResult(service_);
        }
        EXPECT_TRUE(done);
    }
    // The announcement lasts as long as this reference.
    ~ANNOUNCED() { DNSServiceRefDeallocate(service_); }

private:
    DNSServiceRef service_ = nullptr;
};

TEST(Bonjour, findsWhatPrintersAnnounce)
{
    // Declared before the announcements, so it is destroyed after them.
    const AVAHIDAEMON avahi;
    if (!AVAHIDAEMON::works()) GTEST_SKIP() << "no avahi-daemon to be had";
    const ANNOUNCED office("Office [2nd floor]", BONJOUR_RAW, 9101), line("Line printer", BONJOUR_LPR, 0);
    const char* const types[] = {BONJOUR_RAW, BONJOUR_LPR};
    std::vector<BONJOURINFO> found = getAvailableBonjourServices(types, true);
    // there may be real ones
    std::erase_if(found,
                  [](const BONJOURINFO& s) { return s.name != "Office [2nd floor]" && s.name != "Line printer"; });
    ASSERT_EQ(found.size(), 2u);
    // The order expected is by name, though the raw type was asked for first. The name's own
    // brackets stay, and the type follows in a second pair.
    EXPECT_EQ(found[0].display_name, "Line printer [lpr].local.");
    // Announced with port 0, for which the usual LPR port is expected.
    EXPECT_EQ(found[0].port, 515);
    EXPECT_EQ(found[1].display_name, "Office [2nd floor] [tcp].local.");
    EXPECT_EQ(found[1].port, 9101);

    const std::filesystem::path directory =
        std::filesystem::temp_directory_path() / ("network_test_" + std::to_string(::getpid()));
    std::filesystem::create_directories(directory);
    ASSERT_EQ(KXInitDB(directory / "items", KXDB_OWNER, {}), 0);
    // Value 1 picks the second choice, so a lookup that took the first would ask for the wrong
    // service.
    const USERGUI settings{
        .gadgets = {{.id = 1, .choices = {"Nobody [tcp].local.", found[1].display_name}, .value = 1}}};
    const KXKEY_ELEMENT settings_key = KXPutNewDBFile<TYPE_USERGUI>("settings", settings)->key;
    const KXKEY_ELEMENT destination =
        KXPutNewDBFile<TYPE_DESTINATION>("d", {.plugin_file_name = "bonjour.so", .settings_key = settings_key})->key;
    const int printer = KXPutNewDBFile<TYPE_PRINTER>("p", {.destination_key = destination})->id;
    std::string address;
    EXPECT_TRUE(isNetworkDestinationFromPrinterid(printer));
    EXPECT_EQ(extractTCPIPAddressFromPrinterid(printer, address), 0);
    EXPECT_NE(::inet_addr(address.c_str()), INADDR_NONE) << address;  // of one of this machine's interfaces
    KXCloseDB();
    std::filesystem::remove_all(directory);

    std::string host;
    int port = 1;
    // In turn: another type, no type, no name, nothing at all.
    for (const char* name : {"Office [udp].local.", "Office", "[tcp].local.", ""})
        EXPECT_EQ(resolveAddressAndPortFromBonjourName(name, host, port), -1) << name;
}
