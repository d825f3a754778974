// The light booth and the CS-200 on serial ports, which are pseudo-terminals here.

#include "kxlib/files/unique_fd.h"
#include "kxlib/plugins/light_booth.h"
#include "kxlib/system/serial.h"
#include "plugins/meters/cs200/commands.h"
#include "plugins/meters/testing/host.h"

#include <fcntl.h>
#include <future>

namespace {

// The list that getSerialPortNames() gives to the plug-in. A test must fill it before it opens the
// instrument.
TEXTS port_names;

// The device's end of a serial line.
struct LINE {
    LINE() : device(::posix_openpt(O_RDWR | O_NOCTTY))
    {
        ::unlockpt(device.get());
        // ptsname gives the path of the other end, which is the name that the plug-in opens like a
        // serial port.
        name = ::ptsname(device.get());
        // This second handle on the plug-in's end stays open when the plug-in closes its own.
        // Without it the device's end would report a hang-up, and the dimming test could not count
        // on reading what was sent before the close.
        keeps_open.reset(::open(name.c_str(), O_RDWR | O_NOCTTY));
    }

    std::string read(std::size_t size) const
    {
        std::string bytes(size, 0);
        // A failed read returns a negative number, which becomes 0 here. Passed to resize as it
        // is, it would turn into a huge size.
        bytes.resize(std::max(KX_SerialRead(device.get(), bytes.data(), int(size), 20000), 0));
        return bytes;
    }

    // The device must answer while the test's thread is blocked inside the plug-in, hence a thread
    // of its own. The strings are copied into it. Keep the returned future, because its destructor
    // waits for the thread and a dropped one would block at once.
    std::future<void> answer(const std::string& request, const std::string& reply) const
    {
        return std::async(std::launch::async, [=, this] {
            EXPECT_EQ(read(request.size()), request);
            KX_SerialWrite(device.get(), reply.data(), int(reply.size()));
        });
    }

    UniqueFd device, keeps_open;
    std::string name;
};

}  // namespace

std::vector<std::string> getSerialPortNames() { return port_names; }

TEST(LightBooth, isFoundAmongThePortsAndDimmed)
{
    const SHORTSECONDS seconds(1);
    HOST host("booth-just-normlicht");
    // /dev/null is no directory, so this path cannot be opened and the search finds nothing.
    port_names = {"/dev/null/none"};
    EXPECT_FALSE(ENTRY(host, displayPlugin_open)(nullptr, HOST::onMessage, &host));

    LINE modem, line;
    port_names = {"/dev/null/none", modem.name, line.name};
    auto wrong = modem.answer("<GETD50h>", "ERROR ERROR ERROR");
    auto right = line.answer("<GETD50h>", "<TD50h001234>");
    void* const booth = ENTRY(host, displayPlugin_open)(nullptr, HOST::onMessage, &host);
    ASSERT_TRUE(booth);
    right.get();

    const auto get = [&](int property) {
        double value = -1;
        ENTRY(host, displayPlugin_getProperty)(booth, property, HOST::onMessage, &host, {&value, 1});
        return value;
    };
    // Property 7 leaves the -1 that get() starts with, so an unknown property does not touch the
    // caller's value.
    EXPECT_EQ((NUMBERS{get(7), get(BOOTH_READONLY_20), get(BOOTH_INTENSITY)}), (NUMBERS{-1, 0, 50}));
    for (const auto& [wanted, kept] : {std::pair{150.0, 100.0}, {-5, 0}, {49.5, 49.5}, {49.4, 49.4}}) {
        EXPECT_EQ(ENTRY(host, displayPlugin_setProperty)(booth, BOOTH_INTENSITY, HOST::onMessage, &host, {&wanted, 1}),
                  0);
        EXPECT_EQ(get(BOOTH_INTENSITY), kept);
    }
    ENTRY(host, displayPlugin_close)(booth);
    // The four intensities are 150 cut to 100, -5 raised to 0, 49.5 sent as 50 and 49.4 sent as
    // 49. Only the sent number is rounded, as the property still reads 49.5.
    const std::string sent = "<R><1><H100><H000><H050><H049><N>";
    EXPECT_EQ(line.read(sent.size()), sent);
}

TEST(LightBooth, saysWhenItsLineIsGone)
{
    HOST host("booth-just-normlicht");
    LINE line;
    port_names = {line.name};
    auto answered = line.answer("<GETD50h>", "<TD50h001234>");
    void* const booth = ENTRY(host, displayPlugin_open)(nullptr, HOST::onMessage, &host);
    answered.get();
    line.device.reset();
    const double half = 50;
    EXPECT_EQ(ENTRY(host, displayPlugin_setProperty)(booth, BOOTH_INTENSITY, HOST::onMessage, &host, {&half, 1}), -1);
    EXPECT_EQ(host.errors, TEXTS{"Cannot enable remote mode for Just Normlicht LED light booth"});
    ENTRY(host, displayPlugin_close)(booth);
}

TEST(Cs200, speaksOverASerialPort)
{
    using namespace cs200;
    const HOST host("meter-minolta-cs-200-auto");
    LINE line;
    const auto io = ENTRY(host, MinoltaOpenSerialPort)(line.name, 9600);
    ASSERT_TRUE(io);
    // Nobody answers here. Had any of the 128 characters been sent, the first case below would
    // read them in place of its own command. The last case shows that 127 still pass.
    EXPECT_EQ(ENTRY(host, MinoltaCommand)(*io, std::string(128, 'x')).code, -1);

    const struct {
        std::string command, reply;
        int code;
    } cases[] = {{"RMT,1", "OK00\r\n", 0},
                 {"MDR,3", "ER21\r", 21},
                 {"MES,1", "OK\r\n", -1},
                 {std::string(127, 'x'), "OK00\n", 0}};
    for (const auto& c : cases) {
        const auto answered = line.answer(c.command + "\r\n", c.reply);
        EXPECT_EQ(ENTRY(host, MinoltaCommand)(*io, c.command).code, c.code) << c.command;
    }
}
