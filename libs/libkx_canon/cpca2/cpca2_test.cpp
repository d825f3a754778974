#include "libs/libkx_canon/cpca2/admin.h"
#include "libs/libkx_canon/cpca2/monitor.h"
#include "libs/libkx_canon/cpca2/status.h"
#include "libs/libkx_canon/testing/cpca_printer.h"
#include "libs/libkx_canon/testing/scratch.h"
#include "tests/support/scripted_printer.h"

using namespace canon;
using namespace canon::fixture;
using namespace std::chrono_literals;

namespace {

std::vector<std::uint8_t> bytesOf(const std::string& text) { return {text.begin(), text.end()}; }
std::string textOf(const KXMEMBUF& buffer) { return {buffer.readPtr(), buffer.readPtr() + buffer.readSize()}; }

class Cpca2 : public InScratchInstallation {
protected:
    void TearDown() override
    {
        printer.switchOff();
        InScratchInstallation::TearDown();
    }
    void script(std::function<std::string(const std::string& request)> answer)
    {
        printer.switchOff();
        printer.onDatagram(CPCA2_ADMIN_PORT, std::move(answer));
    }
    void answerAllWith(const std::string& reply)
    {
        script([reply](const std::string&) { return reply; });
    }
    // The opcode's low byte and the parameters of the last datagram.
    std::string lastCommand() const
    {
        const std::string datagram = printer.received(CPCA2_ADMIN_PORT).back();
        return datagram[5] + datagram.substr(20);
    }

    NETWORK network;
    SCRIPTEDPRINTER printer{network};
};

using Cpca2Status = InScratchInstallation;

}  // namespace

TEST(Cpca2Packets, rawDataGoesOutInFullPacketsUntilTheLastCall)
{
    KXMEMBUF data, first, last;
    data.puts(std::string(70000, 'x'));
    canonSendRawData(first, data, CPCA2_MORE_FOLLOWS | CPCA2_REPLY_WANTED);
    EXPECT_EQ(data.size(), 4466u);
    canonSendRawData(last, data, 0);
    const unsigned number = readCPCA2Header(unreadBytes(first)).packet_number;
    const std::string zeros(10, 0);
    EXPECT_EQ(textOf(first),
              hex("CD CA 10 02 00 1A") + bigEndian(number, 2) + hex("FF FF") + zeros + '\1' + std::string(65534, 'x'));
    EXPECT_EQ(textOf(last), hex("CD CA 10 00 00 1A") + bigEndian(number + 1, 2) + hex("11 73") + zeros + '\1' +
                                std::string(4466, 'x'));
}

TEST_F(Cpca2, commandsHaveTheirBytesAndRepliesTheirPlaces)
{
    std::string counting;
    for (char byte = 0; byte < 26; ++byte) counting += byte;
    answerAllWith(cpcaReply(counting));
    const auto connection = canonCPCA2Init(printer.address);
    CPCA2INFO& c = *connection;

    ASSERT_EQ(canonGetPrinterStatus(c), 0);
    EXPECT_EQ(lastCommand(), char(102) + printer_status_question);
    EXPECT_EQ(std::tuple(c.printerState, c.printerReason, c.statusCode1, c.statusCode2, c.printerSubstate),
              std::tuple(12u, 13u, 0x0F101112u, 0x13141516u, 23u));
    ASSERT_EQ(canonCurrentJobStatus(c), 0);
    EXPECT_EQ(lastCommand(), hex("66 01 EC 00 00 00 01 15 16 17 18 00 01 01 1B"));
    EXPECT_EQ(std::tuple(c.jobState, c.jobReason, c.jobStatusCode), std::tuple(12u, 13u, 0x14151617u));
    ASSERT_EQ(cpca2GetListElementCommand(c, 601, 2157, 0), 0);
    EXPECT_EQ(lastCommand(), hex("67 00 00 01 EC 01 00 00 00 00 02 59 08 6D 00 00"));
    EXPECT_EQ(textOf(c.buffer), counting);
}

TEST_F(Cpca2, datagramsAreSentFourTimesAndLateRepliesDropped)
{
    const auto connection = canonCPCA2Init(printer.address);
    KXEVENT fourth;
    script([&, count = 0](const std::string&) mutable {
        if (++count < 4) return std::string();
        fourth.post();
        printer.pause(100ms);
        return printerStatusReply(count, 0);
    });
    connection->answerTime = 1ms;
    appendCPCA2Packet(connection->buffer, CPCA2_ECHO, std::vector<std::uint8_t>(492), CPCA2_REPLY_WANTED);
    const int result = runCPCA2Command(*connection);
    ASSERT_TRUE(fourth.wait(1min));
    pollfd late{connection->adminSocket.get(), POLLIN};
    if (result == CPCA2_NO_REPLY) KXPoll({&late, 1}, 1min, nullptr);

    connection->answerTime = 1min;
    ASSERT_EQ(canonGetPrinterStatus(*connection), 0);
    EXPECT_EQ(connection->printerState, 5u);
    connection->buffer.clear();
    appendCPCA2Packet(connection->buffer, CPCA2_ECHO, std::vector<std::uint8_t>(493), CPCA2_REPLY_WANTED);
    EXPECT_EQ(runCPCA2Command(*connection), -1);
    EXPECT_TRUE(logged("Passed buffer is too large for UDP"));
    printer.switchOff();
}

TEST_F(Cpca2, theReplyToAnEarlierCommandIsPassedOver)
{
    script([](const std::string& request) {
        std::string late = printerStatusReply(9, 0), answer = printerStatusReply(6, 2);
        answer.replace(6, 2, request.substr(6, 2));
        late.replace(6, 2, bigEndian(readCPCA2Header(bytesOf(request)).packet_number - 1, 2));
        return late + answer;
    });
    const auto connection = canonCPCA2Init(printer.address);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(canonGetPrinterStatus(*connection), 0);
    EXPECT_EQ(connection->printerState, 6u);
}

TEST_F(Cpca2, aPrinterMayNumberItsRepliesItself)
{
    std::string reply = printerStatusReply(6, 2);
    answerAllWith(reply.replace(6, 2, hex("AB CD")));
    const auto connection = canonCPCA2Init(printer.address);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(canonGetPrinterStatus(*connection), 0);
}

TEST_F(Cpca2, repliesThatAreCutOffOrRefusalsFail)
{
    const std::string whole = printerStatusReply(6, 2);
    std::vector<std::string> replies{"XX" + whole.substr(2), cpcaReply("", 8), cpcaReply("", 99)};
    for (std::size_t size = 0; size < whole.size(); ++size) replies.push_back(whole.substr(0, size));
    for (std::size_t size = 0; size < 24; ++size) replies.push_back(cpcaReply(whole.substr(20, size)));
    for (const std::string& reply : replies) {
        // It answers once, since two halves of a reply could pass for a whole one.
        script([rest = reply](const std::string&) mutable { return std::exchange(rest, ""); });
        const auto connection = canonCPCA2Init(printer.address);
        if (whole.starts_with(reply)) connection->answerTime = 3ms;
        EXPECT_EQ(canonGetPrinterStatus(*connection), -1) << reply.size();
    }
    EXPECT_TRUE(logged("An invalid object identifier was specified (error)"));
    EXPECT_TRUE(logged("Command failed with unknown statuscode 00000063"));

    printer.switchOff();
    EXPECT_EQ(canonPerformSpectroCalibration(storeNetworkPrinter(printer.address)), -1);
    EXPECT_TRUE(logged("Could not wakeup printer at address " + printer.address));
    EXPECT_EQ(canonPerformSpectroCalibration(storeNetworkPrinter("")), -1);
    EXPECT_TRUE(logged("has no network address"));
}

TEST_F(Cpca2, aCalibrationWaitsForThePrinterButNotForever)
{
    const int id = storeNetworkPrinter(printer.address);
    {
        const SHORTPAUSES pauses(20);
        script([asked = 0](const std::string&) mutable { return printerStatusReply(++asked < 3 ? 7 : 6, 1); });
        EXPECT_EQ(canonPerformMultiSensorCalibration(id), 0);
    }
    EXPECT_EQ(printer.received(CPCA2_ADMIN_PORT).size(), 4u);
    EXPECT_EQ(lastCommand(), hex("1D 00 00 02 59 40 23 8F FF 00 00"));

    const SHORTPAUSES pauses(1);
    EXPECT_EQ(canonPerformSpectroCalibration(id), -1);
    EXPECT_EQ(lastCommand(), char(102) + printer_status_question);
    EXPECT_TRUE(logged("did not become ready"));
}

TEST_F(Cpca2, aStopEndsMaintenanceThatWaitsForThePrinter)
{
    const int id = storeNetworkPrinter(printer.address);
    const auto clean = [](int printer_id) {
        KXMEMBUF command;
        appendCPCA2Method(command, CPCA2_PRINTER_OBJECT, 104, {});
        return sendMemBufToCanonAdminPort(printer_id, command);
    };
    // Left alone, the first would wait for ten minutes and the second for one.
    const std::pair<int (*)(int), std::string> cases[] = {{canonPerformSpectroCalibration, printerStatusReply(7, 2)},
                                                          {clean, ""}};
    for (const auto& [maintain, reply] : cases) {
        KXEVENT asked, ended;
        script([&asked, reply = reply](const std::string&) {
            asked.post();
            return reply;
        });
        auto task = threadpoolExecute([&, maintain = maintain](ABORTFLAG&) {
            EXPECT_EQ(maintain(id), -1);
            ended.post();
        });
        EXPECT_TRUE(asked.wait(1min));
        task->abort();
        EXPECT_TRUE(ended.wait(30s));
        printer.switchOff();
        task->join();
    }
}

TEST_F(Cpca2, theMonitorFindsAPrinterThatIsSwitchedOnLater)
{
    static PRINTERSTATUS status;
    static KXEVENT reported;
    const SHORTPAUSES pauses(1);
    const int id = storeNetworkPrinter(printer.address);
    auto monitor = canonStatusMonitorCreate(
        id,
        [](int, const PRINTERSTATUS& record) {
            status = record;
            reported.post();
            return 0;
        },
        [](CPCA2INFO& connection, PRINTERSTATUS& record) {
            canonProcessStatusCodeReply(record, connection);
            return std::string();
        });
    ASSERT_TRUE(reported.wait(1min));
    EXPECT_GT(status.silent_since, 0);
    answerAllWith(printerStatusReply(9, 2, '%', 0x03031000, 0x00020300));
    ASSERT_TRUE(reported.wait(1min));
    monitor.reset();
    EXPECT_EQ(std::pair(status.printer_id, status.state), std::pair(id, PRINTERSTATE_ERROR));
    EXPECT_EQ(status.errors.at(0).text, "Main Cover Open");
    EXPECT_EQ(status.infos.at(0).text, "Cleaning Printheads");
}

TEST_F(Cpca2Status, inksAndTanks)
{
    const std::string inks = hex("00 03  09 50 00  15 FF 00  05 00 00"), capacities = hex("02  15 02 BC  07 00 01");
    PRINTERSTATUS status;
    for (std::size_t size = 0; size < inks.size(); ++size)
        EXPECT_EQ(canonProcessInkCartridgeInfoReply(status, bytesOf(inks.substr(0, size))), -1);
    EXPECT_TRUE(status.inks.empty());
    ASSERT_EQ(canonProcessInkCartridgeInfoReply(status, bytesOf(inks)), 0);
    for (std::size_t size = 0; size <= capacities.size(); ++size)
        EXPECT_EQ(canonProcessInkCartridgeCapacityReply(status, bytesOf(capacities.substr(0, size))) == 0,
                  size == capacities.size());
    EXPECT_EQ(status.inks, (std::vector<PRINTERINKINFO>{{"Yellow", "Y", BAND_YELLOW, INK_OK, 80},
                                                        {"Matte Black", "MBK", BAND_BLACK, INK_UNKNOWN, 0, 700},
                                                        {"Unknown", "", BAND_UNKNOWN, INK_EMPTY}}));
    EXPECT_EQ(canonProcessInkCartridgeInfoReply(status, bytesOf(inks.substr(0, 9))), -1);
    EXPECT_EQ(canonProcessInkCartridgeInfoReply(status, bytesOf(hex("FF FF") + inks)), -1);
    EXPECT_EQ(status.inks.size(), 3u);
    EXPECT_EQ(canonProcessInkCartridgeInfoReply(status, bytesOf(hex("00 04  07 50 00") + inks.substr(2))), 0);
    EXPECT_EQ(status.inks.size(), 4u);
    EXPECT_EQ(status.inks.at(0).name, "Cyan");
    ASSERT_EQ(canonProcessMaintenanceTankInfoReply(status, bytesOf(hex("00 01  09 28 00"))), 0);
    EXPECT_EQ(status.tanks, (std::vector<PRINTERINKINFO>{{.name = "Maintenance Tank", .level = 40}}));
}

TEST_F(Cpca2Status, codesBecomeLinesAndMarkTheirInk)
{
    const struct {
        unsigned code;
        std::string line;
        PRINTERINKSTATE photo_magenta;
    } cases[] = {
        {0x03810112, "Photo Magenta cartridge is empty", INK_EMPTY},
        {0x03830112, "Photo Magenta cartridge removed", INK_UNKNOWN},
        {0x03830216, "Wrong Matte Black ink installed", INK_OK},
        {0x03810102, "Code 03810102", INK_OK},  // there is no plain magenta
        {0x01810103, "Cyan Ink Low", INK_OK},
        {0x01FF0000, "Code 01FF0000", INK_OK},
        {0x05810112, "", INK_OK},
    };
    for (const auto& c : cases) {
        PRINTERSTATUS status;
        canonProcessInkCartridgeInfoReply(status, bytesOf(hex("00 03  0D 50 00  01 50 00  15 50 00")));
        canonProcessStatusCodeReply(status, {.statusCode1 = c.code, .statusCode2 = c.code});
        std::string lines;
        for (const PRINTERSTATUSLINE& line : c.code >> 24 == 1 ? status.warnings : status.errors) lines += line.text;
        EXPECT_EQ(lines, c.line);
        EXPECT_EQ(status.inks[0].state, c.photo_magenta) << c.line;
    }
}
