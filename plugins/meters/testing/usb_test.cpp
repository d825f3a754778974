// The display instruments on USB.

#include "plugins/meters/testing/host.h"
#include "plugins/meters/testing/scripted_usb.h"

#include <numeric>
#include <utility>

using namespace std::string_literals;

namespace {

struct SPYDER : SCRIPTEDUSB {
    SPYDER() : SCRIPTEDUSB(0x085C, 0x0A00)
    {
        answer = [this](const std::string& request) {
            // Bytes 1 and 2 of a request are its sequence number. They are dropped so that the
            // tests can compare whole requests.
            requests.push_back(request.front() + request.substr(3));
            std::string reply = std::string(5, 0) + payloadFor(request.front());
            // A test can damage the finished reply here. An empty function leaves it alone.
            if (spoil) spoil(reply);
            return reply;
        };
    }

    std::string payloadFor(char command) const
    {
        const auto summed = [](std::string bytes) {
            // The check byte is the low eight bits of the sum of the bytes before it. Whether char
            // is signed makes no difference to those bits.
            return bytes + char(std::accumulate(bytes.begin(), bytes.end(), 0));
        };
        // Three rows of three factors, which turn the counts without their dark offsets into X, Y
        // and Z.
        const float matrix[] = {0.0123456f, 0, 0, 0, 1, 0, 1, 0, 0.5};
        switch (command) {
        case '\xD9': return std::string(23, 0);
        case '\xC2': return std::string(37, hardware);
        // The bytes 3, 2 and CA are not constants to the plug-in. It must send the 3 back in its
        // C3 request and all of them in its D2 request, together with the "abcd" of the next
        // reply.
        case '\xCB': return summed("?\x03\x02\xCA" + std::string(reinterpret_cast<const char*>(matrix), 36) + "?");
        case '\xC3': return summed("?abcd\x18\x78\xC8?");   // dark offsets 24, 120 and 200
        // Counts are two bytes each, the high one first. The suffix s keeps the zero bytes, at
        // which a plain literal would end.
        case '\xD2': return "\x04\x00\x00\x64\x01\x00??"s;  // counts 1024, 100 and 256
        // The number 300 with the high byte first, which the ambient reading returns as Y.
        default: return "\x01\x2C????";
        }
    }

    char hardware = 11;
    std::function<void(std::string&)> spoil;
    TEXTS requests;  // without their sequence numbers
};

// The top bit of the address marks an input pipe, so 0x81 is read from and 0x02 written to.
libusb_endpoint_descriptor pipeOf(std::uint8_t address, std::uint16_t packet,
                                  std::uint8_t type = LIBUSB_TRANSFER_TYPE_BULK)
{
    return {.bEndpointAddress = address, .bmAttributes = type, .wMaxPacketSize = packet};
}

// Eleven values follow the code, and the last three are X, Y and Z. The spaces and the plus sign
// are there to be coped with.
const std::string measured = "OK00,0,2,6, 1,0,    0,0, 0,     95.125,    100.500,    +108.750";

struct CS200 : SCRIPTEDUSB {
    CS200() : SCRIPTEDUSB(0x132B, 0x2101)
    {
        settings = {{pipeOf(0x02, 64), pipeOf(0x81, 64)}};
        answer = [this](const std::string& request) {
            requests += request;
            // Each request for the data uses up one prepared result. With none left it gets the
            // general answer below, like any other command.
            if (request == "MDR,3\r\n" && !results.empty()) {
                const std::string result = results.front();
                results.erase(results.begin());
                // An empty result stays without its line end, because only an empty answer counts
                // as silence.
                return result.empty() ? result : result + "\r\n";
            }
            // Commands that begin with this text are refused. No command begins with "none".
            return request.starts_with(refused) ? "ER00\r\n"s : "OK00,1x\r\n"s;
        };
    }

    std::string requests, refused = "none";
    TEXTS results;
};

int setDisplayType(HOST& host, int type)
{
    return ENTRY(host, MonitorCal_SetDisplayType)(host.handle, type, HOST::onMessage, &host);
}

}  // namespace

TEST(SpyderX, measuresWithTheCalibrationThatItHolds)
{
    const SHORTSECONDS seconds(1);
    SPYDER spyder;
    HOST host("meter-datacolor-spyder-x");
    ASSERT_TRUE(host.openDisplay());
    // The first open still holds the instrument, so a second one gets null.
    EXPECT_FALSE(ENTRY(host, MonitorCal_Open)(nullptr, nullptr, 0, nullptr, nullptr)) << "open twice";
    std::string prompt = "old";
    EXPECT_EQ(ENTRY(host, MonitorCal_NeedsCalibration)(host.handle, prompt), 1);
    EXPECT_EQ(prompt, "");
    EXPECT_EQ(setDisplayType(host, 2), 0);
    // Without the dark offsets the counts are 1024 - 24 = 1000, 100 - 120 = -20 and 256 - 200 =
    // 56. X is 1000 * 0.0123456 cut to three decimals, Y is -20, and Z is 1000 + 0.5 * 56 = 1028.
    // A negative value is passed on as it is.
    EXPECT_EQ(host.readXYZ(), (NUMBERS{12.345, -20, 1028}));
    EXPECT_EQ(spyder.requests,
              (TEXTS{"\xD9\0\0"s, "\xC2\0\0"s, "\xCB\0\1\1"s, "\xC3\0\1\3"s, "\xD2\0\7\2\xCA\3abcd"s}));
    // The host has not closed the instrument yet, but no USB handle is left open between readings.
    EXPECT_EQ(spyder.open_handles, 0);
    host.close();

    ASSERT_TRUE(host.openDisplay(DISPLAYKIND_AMBIENT));
    EXPECT_EQ(host.readXYZ(), (NUMBERS{0, 300, 0}));
    EXPECT_EQ(spyder.requests.back(), "\xD4\0\2\x65\x10"s);
    spyder.plugged_in = false;
    EXPECT_EQ(host.readXYZ(), NUMBERS{});
    host.close();
    EXPECT_FALSE(host.openDisplay());
    EXPECT_EQ(host.errors, (TEXTS{"Cannot read XYZ value, error Unknown error 10012",
                                  "Error during startup, is the Spyderx connected?"}));
}

TEST(SpyderX, refusesBadReplies)
{
    SPYDER spyder;
    spyder.hardware = 10;
    HOST host("meter-datacolor-spyder-x");
    EXPECT_EQ(setDisplayType(host, 0), -1);
    ASSERT_TRUE(host.openDisplay());
    EXPECT_EQ(setDisplayType(host, 3) + setDisplayType(host, 0), -2);
    EXPECT_EQ(host.errors, (TEXTS{"Instrument has not been activated yet", "Undefined display type 3 requested",
                                  "Cannot configure display type, error Unknown error 1000a"}));

    // In turn: a wrong check byte, a third byte of the head that is not 0, a reply one byte short,
    // and silence.
    const std::pair<void (*)(std::string&), std::string> cases[] = {
        {[](std::string& reply) { ++reply.back(); }, "Unknown error 10015"},
        {[](std::string& reply) { reply[2] = 1; }, "API error"},
        {[](std::string& reply) { reply.pop_back(); }, "API error"},
        {[](std::string& reply) { reply.clear(); }, "Unknown error 10005"}};
    for (const auto& [spoil, error] : cases) {
        spyder.spoil = spoil;
        EXPECT_EQ(host.readXYZ(), NUMBERS{});
        EXPECT_EQ(host.errors.back(), "Cannot read XYZ value, error " + error);
        // The request for the matrix is the last one, so the reading stops at the first bad reply.
        EXPECT_EQ(spyder.requests.back(), "\xCB\0\1\0"s);
    }
}

TEST(Cs200, measuresAtItsModulesSpeed)
{
    const SHORTSECONDS seconds(1);
    for (const auto& [name, speed] : {std::pair{"s-slow", "4"}, {"slow", "3"}, {"auto", "6"}}) {
        CS200 meter;
        // ER02 makes the plug-in ask for the data again, hence the two MDR,3 among the requests
        // below.
        meter.results = {"ER02", measured};
        HOST host("meter-minolta-cs-200-"s + name);
        ASSERT_TRUE(host.openDisplay());
        EXPECT_EQ(host.readXYZ(), (NUMBERS{95.125, 100.5, 108.75}));
        host.close();
        // The name of the module decides the digit after SPS. The record is compared after the
        // close, which adds RMT,0.
        EXPECT_EQ(meter.requests,
                  "RMT,1\r\nOBS,0\r\nCSS,3\r\nMSS,0\r\nSPS,"s + speed + ", 0\r\nMES,1\r\nMDR,3\r\nMDR,3\r\nRMT,0\r\n");
    }
}

TEST(Cs200, takesNothingButAWholeGoodReply)
{
    const SHORTSECONDS seconds(1);
    CS200 meter;
    HOST host("meter-minolta-cs-200-auto");
    meter.plugged_in = false;
    EXPECT_FALSE(host.openDisplay());
    meter.plugged_in = true;
    meter.refused = "CSS";
    EXPECT_FALSE(host.openDisplay());
    EXPECT_EQ(host.errors, (TEXTS{"Could not find CS200", "Could not configure CS200 colourspace"}));

    meter.refused = "none";
    ASSERT_TRUE(host.openDisplay());
    // ER00 comes with perfect numbers, so the code alone must be enough to refuse them. The two
    // long replies have ten values instead of eleven, and a last value that is no number.
    for (const std::string& reply : TEXTS{"ER03", "ER00" + measured.substr(4), "OK", "", "OK00,2,3,4,5,6,7,8,9,10,11",
                                          "OK00,2,3,4,5,6,7,8,9,10,11,---"}) {
        // A good result waits behind the bad one. A plug-in that simply asked again would get it
        // and fail the test.
        meter.results = {reply, measured};
        EXPECT_EQ(host.readXYZ(), NUMBERS{}) << reply;
    }
    EXPECT_EQ(host.errors.back(), "Failed to retrieve measurement from the instrument");
}

TEST(Cs200, takesNeitherACutReplyNorItsLateRest)
{
    const SHORTSECONDS seconds(1);
    CS200 meter;
    HOST host("meter-minolta-cs-200-auto");
    ASSERT_TRUE(host.openDisplay());
    // The cut falls inside the last number and leaves "+1" of "+108.750". The fields are all there
    // and Z would read as 1, so only the absent line end shows that the reply is not whole.
    const std::size_t cut = measured.size() - 6;
    const auto proper = std::exchange(meter.answer, [&](const std::string& request) {
        return request == "MES,1\r\n" ? "OK00,01\r\n" : measured.substr(0, cut);
    });
    EXPECT_EQ(host.readXYZ(), NUMBERS{});

    // The rest of the old reply, "08.750" and its line end, is ready before the next command. It
    // must be thrown away, or each later reply would be taken for the one before it.
    meter.waiting = measured.substr(cut) + "\r\n";
    meter.answer = proper;
    meter.results = {measured};
    EXPECT_EQ(host.readXYZ(), (NUMBERS{95.125, 100.5, 108.75}));
}

TEST(Cs200, choosesItsPipes)
{
    const struct {
        std::vector<std::vector<libusb_endpoint_descriptor>> settings;
        int setting;
        std::vector<int> pipes;
    } cases[] = {
        {{{pipeOf(1, 32), pipeOf(2, 64), pipeOf(0x83, 512, LIBUSB_TRANSFER_TYPE_ISOCHRONOUS), pipeOf(0x84, 64)}},
         0,
         {2, 0x84}},
        {{{pipeOf(1, 16), pipeOf(0x81, 16)}, {pipeOf(2, 64), pipeOf(0x82, 64)}}, 1, {2, 0x82}},
        {{{pipeOf(0x81, 64, LIBUSB_TRANSFER_TYPE_INTERRUPT)}}, 0, {0, 0x81}},
        {{{pipeOf(1, 64)}}, 0, {}},
    };
    for (const auto& c : cases) {
        CS200 meter;
        meter.settings = c.settings;
        HOST host("meter-minolta-cs-200-slow");
        EXPECT_EQ(host.openDisplay(), !c.pipes.empty());
        EXPECT_EQ(meter.setting, c.setting);
        EXPECT_EQ(meter.pipes_used, c.pipes);
    }
}
