// Maintenance functions reach the administration port of a printer.

#include "plugins/drivers/common/testing/driver_fixture.h"
#include "tests/support/scripted_printer.h"

using namespace std::string_literals;
using IvecMaintenance = DriverTest;

namespace {

constexpr unsigned administration_port = 47545;
constexpr std::size_t header_bytes = 20;

// This printer agrees to all that asks for an answer, and is ready for either calibration.
std::string answerTo(const std::string& request)
{
    constexpr char wants_answer = 0x04, is_answer = 0x01;
    if (!(request.at(3) & wants_answer)) return "";
    std::string answer = request.substr(0, header_bytes) + std::string(26, '\0');
    answer[3] = is_answer;
    answer[9] = 26;  // the length of the parameters
    answer[19] = 1;  // done
    answer[32] = 5;  // the printer's state
    answer[43] = 2;  // and its substate
    return answer;
}

// These are the parameters of the methods that the printer was told to execute.
std::vector<std::string> methodsOf(const SCRIPTEDPRINTER& printer)
{
    constexpr char execute_method = 29;
    std::vector<std::string> methods;
    for (const std::string& request : printer.received(administration_port))
        if (request.at(5) == execute_method && request.at(9) == char(request.size() - header_bytes))
            methods.push_back(request.substr(header_bytes));
    return methods;
}

}  // namespace

TEST_F(IvecMaintenance, reachesThePrinterAndLeavesTheFileEmpty)
{
    NETWORK network;
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(administration_port, answerTo);
    const int id = storeNetworkPrinter(printer.address);
    const DRIVER pro("drv-canon-pro4000.so"), tm("drv-canon-tm5350-htm.so");

    EXPECT_EQ(ENTRY(tm, OutputDriverCreatePrinterFunctionJob)(id, "job", 5), -1);
    EXPECT_EQ(ENTRY(tm, OutputDriverCreateNozzleCheckJob)(id, "job", MAINTENANCEKIND(3)), -1);
    EXPECT_EQ(ENTRY(tm, OutputDriverCreatePrinterFunctionJob)(id, "nowhere/job", 0), -1);
    EXPECT_FALSE(std::filesystem::exists("job"));

    EXPECT_EQ(ENTRY(tm, OutputDriverCreatePrinterFunctionJob)(id, "job", 4), 0);
    for (const MAINTENANCEKIND kind : {MAINTENANCE_HEAD_CLEAN, MAINTENANCE_NOZZLE_PRINT, MAINTENANCE_NOZZLE_AUTO})
        EXPECT_EQ(ENTRY(tm, OutputDriverCreateNozzleCheckJob)(id, "job", kind), 0);
    // A calibration is last: since the printer answers it, all before it has arrived.
    for (const unsigned function : {1, 2, 3, 6, 4, 5})
        EXPECT_EQ(ENTRY(pro, OutputDriverCreatePrinterFunctionJob)(id, "job", function), 0) << function;
    EXPECT_EQ(std::filesystem::file_size("job"), 0u);

    const std::string object = "\0\0\2\x59"s;
    const std::string check = object + "\0\x67\x8E"s, clean = object + "\0\x68\1\1\x0E"s;
    const std::string feed = object + "\0\x67\x75"s, pattern = object + "\0\x67\x71"s;
    const std::string sensor = object + "\x40\x23\x8F\xFF\0\0"s, spectro = object + "\x40\x23\x91\xFF\0\0"s;
    EXPECT_EQ(methodsOf(printer),
              (std::vector{pattern, clean, pattern, check, check, clean, feed, pattern, sensor, spectro}));
}
