#pragma once
// Maintenance jobs of Epson printers: small print files that clean the heads, or print or check the nozzles.

#include "kxlib/plugins/output_driver.h"

#include <cstdint>
#include <span>
#include <string>

namespace escp2 {

// Some newer printers take the command for cleaning in a longer form.
enum EPSONFUNCTION : std::uint8_t { PRINT_NOZZLE_CHECK, AUTO_NOZZLE_CHECK, HEAD_CLEAN, LONG_HEAD_CLEAN };
// its place is the number that clients use
struct PRINTERFUNCTION {
    const char* name = "";
    EPSONFUNCTION function = PRINT_NOZZLE_CHECK;
};

// clang-format off
inline constexpr PRINTERFUNCTION photoPrinterFunctions[] = {
    {"Print Nozzle Check Pattern", PRINT_NOZZLE_CHECK},
    {"Auto Nozzle Check", AUTO_NOZZLE_CHECK},
    {"Head Clean", HEAD_CLEAN},
};
inline constexpr PRINTERFUNCTION textilePrinterFunctions[] = {
    {"Print Nozzle Check Pattern and F/W version", PRINT_NOZZLE_CHECK},
    {"Head Clean", HEAD_CLEAN},
};
inline constexpr PRINTERFUNCTION signagePrinterFunctions[] = {
    {"Print Nozzle Check Pattern and F/W version", PRINT_NOZZLE_CHECK},
    {"Auto Nozzle Check without Metallic Ink", AUTO_NOZZLE_CHECK},
    {"Head Clean", HEAD_CLEAN},
};
// clang-format on

// `auto_check` is the printer's code for a check that it makes itself.
int writePrinterFunction(std::span<const PRINTERFUNCTION> functions, std::uint8_t auto_check, const std::string& path,
                         unsigned index);
// A printer function always begins with the bytes that wake the printer; a nozzle check does for some printers.
enum class WAKEUP { NONE, FIRST };
int writeNozzleCheck(std::uint8_t auto_check, const std::string& path, MAINTENANCEKIND kind,
                     WAKEUP wake_up = WAKEUP::NONE);

// What all these files begin with. The printer is in remote mode afterwards.
std::string maintenanceHeader(WAKEUP wake_up);

}  // namespace escp2
