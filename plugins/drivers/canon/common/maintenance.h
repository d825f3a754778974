#pragma once
// The maintenance of Canon printers. Its commands go straight to the printer's administration port, so the job file
// stays empty. A call waits until the command is out. An int is 0 or, after logging why, -1.

#include "kxlib/plugins/output_driver.h"
#include "libs/libkx_canon/cpca2/admin.h"

#include <span>

namespace canon {

struct MAINTENANCE {
    const char* name = "";
    int (*run)(int printer_id) = nullptr;
};

int nozzleCheckAuto(int printer_id);
int headClean(int printer_id);
int paperfeedAmountAdjustment(int printer_id);
int nozzleCheckPrint(int printer_id);

inline constexpr MAINTENANCE basic_maintenance[] = {
    {"Auto Nozzle Check", nozzleCheckAuto},
    {"Head Clean", headClean},
    {"Paper Feed Amount Adjustment", paperfeedAmountAdjustment},
    {"Print Nozzle Check Pattern", nozzleCheckPrint},
};
inline constexpr MAINTENANCE maintenance_with_calibration[] = {
    {"Auto Nozzle Check", nozzleCheckAuto},
    {"Head Clean", headClean},
    {"Paper Feed Amount Adjustment", paperfeedAmountAdjustment},
    {"Perform multi-sensor calibration", canonPerformMultiSensorCalibration},
    {"Perform spectrophotometer calibration", canonPerformSpectroCalibration},
    {"Print Nozzle Check Pattern", nozzleCheckPrint},
};

int runPrinterFunction(std::span<const MAINTENANCE> functions, int printer_id, const std::string& path, unsigned index);

// An unknown kind fails without a message.
int nozzleCheck(int printer_id, const std::string& path, MAINTENANCEKIND kind);

}  // namespace canon
