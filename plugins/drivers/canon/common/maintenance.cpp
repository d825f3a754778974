/*
 * Each maintenance function builds one CPCA2 method call on the printer object and sends it to the
 * administration port. Calls that come as a job go through runAsJob, chosen either by index from a
 * table or by kind.
 */
#include "plugins/drivers/canon/common/maintenance.h"

#include "plugins/drivers/common/print_file.h"

namespace canon {
namespace {

constexpr unsigned adjustment_method = 103, cleaning_method = 104;

// The printer doesn't confirm these commands.
int execute(int printer_id, unsigned method, std::initializer_list<std::uint8_t> arguments)
{
    KXMEMBUF command;
    appendCPCA2Method(command, CPCA2_PRINTER_OBJECT, method, arguments);
    return sendMemBufToCanonAdminPort(printer_id, command);
}

// The empty job file is written first. If that fails, the printer gets no command and the result
// is -1.
int runAsJob(int (*function)(int printer_id), int printer_id, const std::string& path)
{
    return writeMaintenanceFile(path, "", "Cannot create printer function file") == 0 ? function(printer_id) : -1;
}

}  // namespace

int nozzleCheckAuto(int printer_id) { return execute(printer_id, adjustment_method, {0x8E}); }
int headClean(int printer_id) { return execute(printer_id, cleaning_method, {0x01, 0x01, 0x0E}); }
// This shares its method with the two nozzle checks; only the argument tells them apart.
int paperfeedAmountAdjustment(int printer_id) { return execute(printer_id, adjustment_method, {0x75}); }
int nozzleCheckPrint(int printer_id) { return execute(printer_id, adjustment_method, {0x71}); }

int runPrinterFunction(std::span<const MAINTENANCE> functions, int printer_id, const std::string& path, unsigned index)
{
    // An index that finds no entry gives null, and then neither file nor command is made.
    const MAINTENANCE* const function = findPrinterFunction(functions, index);
    return function ? runAsJob(function->run, printer_id, path) : -1;
}

int nozzleCheck(int printer_id, const std::string& path, MAINTENANCEKIND kind)
{
    // Without a default case, compilers can warn when a new kind isn't handled. Other values fall
    // through to the -1.
    switch (kind) {
    case MAINTENANCE_HEAD_CLEAN: return runAsJob(headClean, printer_id, path);
    case MAINTENANCE_NOZZLE_PRINT: return runAsJob(nozzleCheckPrint, printer_id, path);
    case MAINTENANCE_NOZZLE_AUTO: return runAsJob(nozzleCheckAuto, printer_id, path);
    }
    return -1;
}

}  // namespace canon
