#pragma once
// What a printer can be asked and told over CPCA2. Unless a function says otherwise, it gives 0 or -1, and a reply that
// is too short for what is read from it is a failure.

#include "libs/libkx_canon/cpca2/connection.h"

namespace canon {

constexpr unsigned CPCA2_PRINTER_OBJECT = 601, CPCA2_DEVICE_OBJECT = 101;

// Values of printerState and printerSubstate.
enum : unsigned { CPCA2_STATE_SLEEPING = 5, CPCA2_STATE_IDLE = 6, CPCA2_STATE_PROCESSING = 7 };
enum : unsigned { CPCA2_SUBSTATE_ONLINE = 2, CPCA2_SUBSTATE_OFFLINE = 3 };

// After these, the unread bytes of the connection's buffer are the reply's parameters.
int cpca2Get2Command(CPCA2INFO& connection, unsigned object, std::initializer_list<std::uint16_t> attributes);
int cpca2GetListElementCommand(CPCA2INFO& connection, unsigned object, unsigned list, unsigned index);
int cpca2ExecuteMethodCommand(CPCA2INFO& connection, unsigned object, unsigned method, BYTES arguments = {});

// These leave what they learn in the connection.
int canonGetPrinterStatus(CPCA2INFO& connection);
int canonJobStatus(CPCA2INFO& connection, unsigned job_id);
int canonCurrentJobStatus(CPCA2INFO& connection);
int canonGetXritePort(CPCA2INFO& connection);

// 1 on, 0 off, -1 unknown.
int canonSpectromodeIsOn(CPCA2INFO& connection);
// Also opens the connection's spectroSocket.
int canonSpectromodeOn(CPCA2INFO& connection);
// The abort flag doesn't prevent this one.
int canonSpectromodeOff(CPCA2INFO& connection);

// Whether the last status was that of a printer that can use its spectrophotometer now.
bool isReadyToMeasure(const CPCA2INFO& connection);
// Opens a connection, wakes the printer and asks for its status. Null if any of that fails.
std::unique_ptr<CPCA2INFO> contactPrinter(int printer_id, const ABORTFLAG* abort);
// The pause between two questions to a printer that is waited for. False if the connection's abort flag ended it.
bool pauseBetweenQueries(const CPCA2INFO& connection);
// Pauses, and then asks for the printer's status. False after an abort or a failure.
bool pauseAndAskAgain(CPCA2INFO& connection);

// These wait up to ten minutes for the printer to be ready, and return when it has begun to calibrate. An abort of the
// calling task ends the wait.
int canonPerformMultiSensorCalibration(int printer_id);
int canonPerformSpectroCalibration(int printer_id);

}  // namespace canon
