// The library on one host, and on another the machine's usual name service, which has the same host name.
#include "kxlib/items/job.h"
#include "kxlib/log/log.h"
#include "kxlib/system/process.h"
#include "libs/libkx_mDNS/kx_mdns.h"
#include "tests/support/avahi_files.h"
#include "tests/support/hosts.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <future>
#include <gtest/gtest.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace std::string_literals;

namespace {

constexpr const char *raw = "_pdl-datastream._tcp", *lpr = "_printer._tcp";

// The condition is tried before the clock is looked at, so it runs at least once. It isn't
// interrupted: a slow command in it can carry the wait beyond 90 seconds.
bool until(const std::function<bool()>& done)
{
    const auto end = std::chrono::steady_clock::now() + 90s;
    while (!done()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(50ms);
    }
    return true;
}

// The text must match in full, not just in part.
bool logged(const std::string& text)
{
    return std::ranges::any_of(GetErrorMessagesWithBacklog(600),
                               [&](const LOGMESSAGE& each) { return each.module == "kx_mdns" && each.text == text; });
}

class Mdns : public testing::Test {
protected:
    void SetUp() override
    {
        if (!network.works()) GTEST_SKIP() << NETWORK::missing;
        writeAvahiFiles(directory, "eth0");
        outside = &network.addHost();
        message_bus = startOutside("dbus-daemon", {"--config-file=" + (directory / "bus.conf").string(), "--nofork"});
        // The name service needs the bus, so its socket has to exist before that is started.
        ASSERT_TRUE(until([&] { return fs::exists(directory / "bus"); }));
        // with a /run of its own, beside the machine's
        name_service = startOutside(
            "unshare",
            {"--mount", "sh", "-c",
             "mount -t tmpfs none /run && exec avahi-daemon -f \"$0\" --no-drop-root --no-chroot --no-rlimits",
             directory / "avahi.conf"});
        // Waits until the name service can tell its own name, so that the library starts beside
        // one that is already established.
        ASSERT_TRUE(
            until([&] { return ask("avahi-resolve -a " + outside->address).find(".local") != std::string::npos; }));
        context = KX_mDNSInit();
        ASSERT_TRUE(context);
    }
    void TearDown() override
    {
        // TearDown also runs when SetUp has skipped or failed, and then there may be no context.
        // The name service goes before the bus it is connected to, and the directory with the bus
        // socket last.
        if (context) KX_mDNSDeinit(context);
        name_service.reset();
        message_bus.reset();
        fs::remove_all(directory);
    }
    std::unique_ptr<KXCHILD> startOutside(const std::string& program, const std::vector<std::string>& arguments) const
    {
        std::unique_ptr<KXCHILD> child;
        outside->on([&] {
            child = KXCHILD::start(
                {.path = program, .arguments = arguments, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
        });
        return child;
    }
    // The command itself runs on this side, but it asks over the bus socket, so the answer is what
    // the outside name service knows. Error messages are part of the text, which helps when it is
    // printed for a failed check.
    std::string ask(const std::string& command) const
    {
        FILE* const output = ::popen(("DBUS_SYSTEM_BUS_ADDRESS=" + bus + ' ' + command + " 2>&1").c_str(), "r");
        std::string text;
        for (int c; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
        ::pclose(output);
        return text;
    }
    // With -t the command ends after listing what is there, -p gives lines separated by
    // semicolons, and -r adds address, port and TXT record. Only services of the type `raw` are
    // listed.
    bool seenOutside(const std::string& text, const char* options = "-tp") const
    {
        return ask("avahi-browse "s + options + " -k " + raw).find(text) != std::string::npos;
    }

    NETWORK network;
    const NETWORK::HOST* outside = nullptr;
    // The process number keeps test runs that overlap out of each other's files.
    const fs::path directory = fs::temp_directory_path() / ("mdns_test_" + std::to_string(::getpid()));
    const std::string bus = "unix:path=" + (directory / "bus").string();
    std::unique_ptr<KXCHILD> message_bus, name_service;
    KXMDNS* context = nullptr;
};

}  // namespace

TEST_F(Mdns, servicesAreSeenFromOutsideUntilTheyAreWithdrawn)
{
    // Each string follows its length: "txtvers=1" has 9 bytes and "ty=Heron" has 8.
    const std::string txt = "\x09txtvers=1\x08ty=Heron";
    KXMDNSSERVICE* const office = kxmDNSRegisterService(context, "Office 2.1", raw, 9100, txt.data(), txt.size());
    ASSERT_TRUE(office);
    ASSERT_TRUE(kxmDNSRegisterService(context, "Cellar", raw, 9101, nullptr, 0));
    // The command lists the TXT strings in reverse, hence "ty=Heron" first.
    EXPECT_TRUE(until([&] {
        return seenOutside(R"(;10.77.0.1;9100;"ty=Heron" "txtvers=1")", "-rtp") && seenOutside("Cellar");
    })) << ask("avahi-browse -artp");
    // \032 is the blank in decimal, the 2 after it belongs to the name, and the dot within the
    // label is escaped.
    EXPECT_TRUE(seenOutside("Office\\0322\\.1;"));

    // Before anything is queued, "queued" is 0 and yet "done" is 1, so "done" alone doesn't prove
    // a withdrawal. The second attempt to queue gives -1 and leaves the first in force.
    EXPECT_EQ(kxmDNSDeregisterQueued(context, office), 0);
    EXPECT_EQ(kxmDNSDeregisterServiceDone(context, office), 1) << "nothing is queued";
    EXPECT_EQ(kxmDNSQueueDeregisterService(context, office), 0);
    EXPECT_EQ(kxmDNSQueueDeregisterService(context, office), -1);
    EXPECT_EQ(kxmDNSDeregisterQueued(context, office), 1);
    EXPECT_TRUE(until([&] { return kxmDNSDeregisterServiceDone(context, office) == 1; }));
    // Withdrawing has left the handle valid, so it still has to be freed, and that succeeds.
    EXPECT_EQ(kxmDNSFreeService(context, office), 0);
    EXPECT_TRUE(until([&] { return !seenOutside("Office"); }));
    // Takes away the address under which Cellar was announced and gives the interface another one.
    ASSERT_EQ(
        std::system(
            "PATH=$PATH:/usr/sbin; ip address del 10.77.0.1/24 dev switch && ip address add 10.77.0.9/24 dev switch"),
        0);
    EXPECT_TRUE(until([&] { return seenOutside(";10.77.0.9;9101;", "-rtp"); }))
        << "the other one stays, at the machine's new address";

    // Set to null so that TearDown doesn't free the context again. Cellar was never withdrawn by
    // hand, so its disappearance is the work of KX_mDNSDeinit.
    KX_mDNSDeinit(std::exchange(context, nullptr));
    EXPECT_TRUE(until([&] { return !seenOutside("Cellar"); }));
}

TEST_F(Mdns, findsAndResolvesTheServicesOfOthers)
{
    auto bravo = startOutside("avahi-publish", {"-s", "Bravo", raw, "9100", "note=hall"});
    // Announced with port 0, which the library turns into 515 for this type.
    const auto alpha = startOutside("avahi-publish", {"-s", "alpha.1", lpr, "0"});
    const std::array types{raw, lpr};
    std::vector<BONJOURINFO> found;
    // Tried again until both are there, as a search can end before the second publisher has been
    // heard.
    ASSERT_TRUE(until([&] { return (found = kxmDNSGetAvailableServices(context, types, true)).size() == 2; }));
    const auto described = [](const BONJOURINFO& s) {
        // c_str() cuts the record at its first zero byte, so an empty record compares as nothing.
        return s.display_name + '|' + s.type + '|' + s.host + ':' + std::to_string(s.port) + '|' +
               std::string(s.txt.begin(), s.txt.end()).c_str();
    };
    // "alpha.1" comes first because case is ignored; by bytes, the capital B would win.
    EXPECT_EQ(described(found[0]), "alpha.1 [lpr].local.|_printer._tcp.|10.77.0.2:515|");
    EXPECT_EQ(described(found[1]), "Bravo [tcp].local.|_pdl-datastream._tcp.|10.77.0.2:9100|\x09note=hall");

    // Nobody answers to this name, so the call takes its full 5 seconds. It gives up the lock
    // while it waits, so the call for Bravo needn't wait for it.
    auto nobody = std::async([&] {
        std::string host;
        int port = 0;
        return kxmDNSResolveService(context, "Nobody", raw, nullptr, host, port);
    });
    std::string host;
    int port = 0;
    EXPECT_EQ(kxmDNSResolveService(context, "Bravo", raw, nullptr, host, port), 0);
    EXPECT_EQ(host + ':' + std::to_string(port), "10.77.0.2:9100");

    // The name belongs to a service on the other host, so the collision shows only once the
    // network has been asked.
    EXPECT_FALSE(kxmDNSRegisterService(context, "Bravo", raw, 9200, nullptr, 0));
    EXPECT_TRUE(logged("Name already exists while trying to register service Bravo,_pdl-datastream._tcp"));

    // Ends the publisher, and its service goes with it. Only alpha.1 is left to find.
    bravo.reset();
    EXPECT_TRUE(until([&] { return kxmDNSGetAvailableServices(context, types, false).size() == 1; }));
    EXPECT_EQ(nobody.get(), -1);
    EXPECT_TRUE(logged("Failed to resolve Nobody"));
}

TEST_F(Mdns, worksBesideTheNameServiceOfItsMachine)
{
    KXMDNS* beside = nullptr;
    // Started on the host where the name service already runs, so both use the same address there.
    outside->on([&] { beside = KX_mDNSInit(); });
    ASSERT_TRUE(beside);
    ASSERT_TRUE(kxmDNSRegisterService(beside, "Beside", raw, 9100, nullptr, 0));
    std::string host;
    int port = 0;
    EXPECT_TRUE(until([&] { return kxmDNSResolveService(context, "Beside", raw, nullptr, host, port) == 0; }));
    EXPECT_EQ(host, outside->address);
    // The name service must also hear a responder on its own machine, not just those elsewhere.
    EXPECT_TRUE(until([&] { return seenOutside("Beside"); }));
    KX_mDNSDeinit(beside);
}

TEST_F(Mdns, refusesWhatCannotBeAnnounced)
{
    // A DNS label holds at most 63 bytes, so 64 is the shortest name that is too long.
    const std::string too_long(64, 'n');
    const struct {
        std::string name, type, txt, message;
    } cases[] = {
        {too_long, raw, "", "Bad name " + too_long},
        {"Office", "printer", "", "Bad reg type printer"},
        {"Office", raw, "\x09short", "Could not register service Office,_pdl-datastream._tcp, error = -46"},
    };
    // Each case has one fault, and the message tells which check caught it. In the third, the
    // length byte promises 9 bytes but only 5 follow.
    for (const auto& c : cases) {
        EXPECT_FALSE(kxmDNSRegisterService(context, c.name.c_str(), c.type.c_str(), 9100, c.txt.data(), c.txt.size()))
            << c.message;
        EXPECT_TRUE(logged(c.message)) << c.message;
    }
    // Port 0 is refused here, though a service of another host may be found with it.
    EXPECT_FALSE(kxmDNSRegisterService(context, "Office", raw, 0, nullptr, 0));
    EXPECT_FALSE(kxmDNSRegisterService(nullptr, "Office", raw, 9100, nullptr, 0));
    EXPECT_TRUE(logged("Library has not been initialised yet"));
}

// Needs no network and no context: the lock is one for the whole process, so null does for each
// call.
TEST(MdnsLock, belongsToItsThreadUntilTheLastUnlock)
{
    mDNSPlatformLock(nullptr);
    mDNSPlatformLock(nullptr);
    // The complaint about the wrong thread goes to standard output, not to the log.
    testing::internal::CaptureStdout();
    // The foreign unlock is reported but must not count, or the lock would be free one step too
    // early below.
    std::thread(mDNSPlatformUnlock, nullptr).join();
    EXPECT_TRUE(testing::internal::GetCapturedStdout().starts_with("platform unlock from different thread "));
    // std::launch::async is needed: a deferred task would make wait_for return `deferred` instead
    // of `timeout`.
    auto other = std::async(std::launch::async, [] {
        mDNSPlatformLock(nullptr);
        mDNSPlatformUnlock(nullptr);
    });
    mDNSPlatformUnlock(nullptr);
    // One of the two locks is still held, so the other thread can't have got in.
    EXPECT_EQ(other.wait_for(50ms), std::future_status::timeout);
    mDNSPlatformUnlock(nullptr);
    other.get();
}
