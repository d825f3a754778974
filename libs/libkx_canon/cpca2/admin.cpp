#define KX_LOG_SOURCE "cpca2"
#include "libs/libkx_canon/cpca2/admin.h"

#include "kxlib/log/log.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/pool.h"

#include <utility>

using namespace std::chrono_literals;

namespace canon {

namespace {

enum : std::uint16_t { ATTRIBUTE_PRINTER_STATUS = 282, ATTRIBUTE_JOB_STATUS = 283 };
enum : unsigned { METHOD_REMAINING_TIME = 0x401C, METHOD_SPECTRO_MODE = 0x4022, METHOD_SENSOR = 0x4023 };
enum SPECTROMODE : std::uint8_t { SPECTRO_QUERY = 0, SPECTRO_ON = 1, SPECTRO_OFF = 2 };
enum SENSOR : std::uint8_t { MULTI_SENSOR = 0x8F, SPECTROPHOTOMETER = 0x91 };

constexpr std::size_t spectro_reply_size = 15;  // parameter bytes; also of the reply that names the measurement port
constexpr auto longest_wait_to_calibrate = 10min;

int ask(CPCA2INFO& connection)
{
    return runCPCA2Command(connection) < 0 ? -1 : connection.buffer.advance(CPCA2_HEADER_SIZE);
}

int ask(CPCA2INFO& connection, unsigned opcode, BYTES parameters)
{
    connection.buffer.clear();
    appendCPCA2Packet(connection.buffer, opcode, parameters, CPCA2_REPLY_WANTED);
    return ask(connection);
}

// The parameters of the last reply; none, with a message, if there are fewer than `needed`.
BYTES parametersOfReply(const CPCA2INFO& connection, std::size_t needed)
{
    if (connection.buffer.readSize() >= needed) return unreadBytes(connection.buffer);
    KXLOG(LOG_LEVEL_ERROR, "The reply of the printer at address %s is too short", connection.host.c_str());
    return {};
}

// Of all that the reply tells, only the id of the current job is of use.
int canonJobRemainingTime(CPCA2INFO& connection)
{
    constexpr std::uint8_t arguments[20] = {};
    connection.currentJobId = 0;
    if (cpca2ExecuteMethodCommand(connection, CPCA2_PRINTER_OBJECT, METHOD_REMAINING_TIME, arguments) != 0) return -1;
    const BYTES reply = unreadBytes(connection.buffer);
    if (reply.size() < 26) return -1;
    connection.currentJobId = numberAt(reply, 21, 4);
    return 0;
}

int spectroModeCommand(CPCA2INFO& connection, SPECTROMODE mode)
{
    const std::uint8_t arguments[9] = {0x01, mode, 0x01};
    return cpca2ExecuteMethodCommand(connection, CPCA2_PRINTER_OBJECT, METHOD_SPECTRO_MODE, arguments);
}

bool isAtRest(const CPCA2INFO& connection)
{
    return connection.printerState == CPCA2_STATE_SLEEPING || connection.printerState == CPCA2_STATE_IDLE;
}

bool isReadyForMultiSensor(const CPCA2INFO& connection)
{
    return isAtRest(connection) && connection.printerSubstate != CPCA2_SUBSTATE_OFFLINE;
}

int performCalibration(int printer_id, SENSOR sensor, bool (*isReady)(const CPCA2INFO&))
{
    const auto connection = contactPrinter(printer_id, threadpoolOwnAbortFlag());
    if (!connection) return -1;
    const char* const host = connection->host.c_str();
    const auto deadline = std::chrono::steady_clock::now() + deviceTime(longest_wait_to_calibrate);
    while (!isReady(*connection)) {
        if (std::chrono::steady_clock::now() > deadline) {
            KXLOG(LOG_LEVEL_ERROR, "The printer at address %s did not become ready to calibrate", host);
            return -1;
        }
        if (!pauseAndAskAgain(*connection)) return -1;
    }
    const std::uint8_t calibrate[4] = {sensor, 0xFF};
    if (cpca2ExecuteMethodCommand(*connection, CPCA2_PRINTER_OBJECT, METHOD_SENSOR, calibrate) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Could not initiate %s calibration for printer at address %s",
          sensor == MULTI_SENSOR ? "Multisensor" : "Spectrophotometer", host);
    return -1;
}

}  // namespace

int cpca2Get2Command(CPCA2INFO& connection, unsigned object, std::initializer_list<std::uint16_t> attributes)
{
    constexpr std::uint8_t lead[] = {0x01, 0xEC, 0x00, 0x00, 0x00, 0x01};
    KXMEMBUF parameters;
    parameters.append(lead, sizeof lead);
    parameters.putULong(object);
    parameters.putUShort(attributes.size());
    for (const std::uint16_t attribute : attributes) parameters.putUShort(attribute);
    return ask(connection, CPCA2_GET_ATTRIBUTES, unreadBytes(parameters));
}

int cpca2GetListElementCommand(CPCA2INFO& connection, unsigned object, unsigned list, unsigned index)
{
    constexpr std::uint8_t lead[] = {0x00, 0x00, 0x01, 0xEC, 0x01, 0x00, 0x00};
    KXMEMBUF parameters;
    parameters.append(lead, sizeof lead);
    parameters.putULong(object);
    parameters.putUShort(list);
    parameters.putUShort(index);
    return ask(connection, CPCA2_GET_LIST_ELEMENT, unreadBytes(parameters));
}

int cpca2ExecuteMethodCommand(CPCA2INFO& connection, unsigned object, unsigned method, BYTES arguments)
{
    connection.buffer.clear();
    appendCPCA2Method(connection.buffer, object, method, arguments, CPCA2_REPLY_WANTED);
    return ask(connection);
}

int canonGetPrinterStatus(CPCA2INFO& connection)
{
    if (cpca2Get2Command(connection, CPCA2_PRINTER_OBJECT, {ATTRIBUTE_PRINTER_STATUS}) != 0) return -1;
    const BYTES reply = parametersOfReply(connection, 24);
    if (reply.empty()) return -1;
    connection.printerState = reply[12];
    connection.printerReason = reply[13];
    connection.statusCode1 = numberAt(reply, 15, 4);
    connection.statusCode2 = numberAt(reply, 19, 4);
    connection.printerSubstate = reply[23];
    return 0;
}

int canonJobStatus(CPCA2INFO& connection, unsigned job_id)
{
    if (job_id == 0) return -1;
    const bool answered = cpca2Get2Command(connection, job_id, {ATTRIBUTE_JOB_STATUS}) == 0;
    const BYTES reply = unreadBytes(connection.buffer);
    if (!answered || reply.size() < 24) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to get job status for id = %08x", job_id);
        return -1;
    }
    connection.jobState = reply[12];
    connection.jobReason = reply[13];
    connection.jobStatusCode = numberAt(reply, 20, 4);
    return 0;
}

int canonCurrentJobStatus(CPCA2INFO& connection)
{
    return canonJobRemainingTime(connection) == 0 ? canonJobStatus(connection, connection.currentJobId) : -1;
}

int canonGetXritePort(CPCA2INFO& connection)
{
    constexpr std::uint8_t question[] = {0x07, 0xDC, 0x00, 0x00, 0x01, 0xF5, 0x00, 0x01};
    if (ask(connection, CPCA2_GET, question) != 0) return -1;
    const BYTES reply = parametersOfReply(connection, spectro_reply_size);
    if (reply.empty()) {
        canonSpectromodeOff(connection);
        return -1;
    }
    connection.measurePort = numberAt(reply, 13, 2);
    return 0;
}

int canonSpectromodeIsOn(CPCA2INFO& connection)
{
    if (spectroModeCommand(connection, SPECTRO_QUERY) != 0 || connection.buffer.readSize() < spectro_reply_size)
        return -1;
    const std::uint8_t mode = unreadBytes(connection.buffer)[10];
    return mode == SPECTRO_ON ? 1 : mode == SPECTRO_OFF ? 0 : -1;
}

int canonSpectromodeOn(CPCA2INFO& connection)
{
    if (spectroModeCommand(connection, SPECTRO_ON) != 0) {
        if (connection.aborted()) canonSpectromodeOff(connection);  // the printer may have obeyed all the same
        return -1;
    }
    if (const BYTES reply = parametersOfReply(connection, spectro_reply_size); !reply.empty()) {
        connection.spectroPort = numberAt(reply, 11, 2);
        if (!connection.spectroSocket) connection.spectroSocket = connectStream(connection, connection.spectroPort);
        if (connection.spectroSocket) return 0;
    }
    canonSpectromodeOff(connection);
    return -1;
}

int canonSpectromodeOff(CPCA2INFO& connection)
{
    connection.spectroSocket = UniqueFd();
    // A job that was stopped must still leave spectro mode, but doesn't wait long for the printer to say so.
    if (connection.aborted()) connection.answerTime = 250ms;
    const ABORTFLAG* const abort = std::exchange(connection.abort, nullptr);
    const int result = spectroModeCommand(connection, SPECTRO_OFF);
    connection.abort = abort;
    return result;
}

bool isReadyToMeasure(const CPCA2INFO& connection)
{
    return isAtRest(connection) && connection.printerSubstate == CPCA2_SUBSTATE_ONLINE;
}

std::unique_ptr<CPCA2INFO> contactPrinter(int printer_id, const ABORTFLAG* abort)
{
    auto connection = canonCPCA2InitFromPrinterid(printer_id, abort);
    if (!connection) return nullptr;
    if (canonWakeupPrinter(*connection) != 0) {
        if (!connection->aborted())
            KXLOG(LOG_LEVEL_ERROR, "Could not contact printer at address %s", connection->host.c_str());
        return nullptr;
    }
    if (canonGetPrinterStatus(*connection) != 0) return nullptr;
    return connection;
}

bool pauseBetweenQueries(const CPCA2INFO& connection)
{
    return !KX_sleepCancelAllowed(deviceTime(5s), connection.abort);
}

bool pauseAndAskAgain(CPCA2INFO& connection)
{
    return pauseBetweenQueries(connection) && canonGetPrinterStatus(connection) == 0;
}

int canonPerformMultiSensorCalibration(int printer_id)
{
    return performCalibration(printer_id, MULTI_SENSOR, isReadyForMultiSensor);
}

int canonPerformSpectroCalibration(int printer_id)
{
    return performCalibration(printer_id, SPECTROPHOTOMETER, isReadyToMeasure);
}

}  // namespace canon
