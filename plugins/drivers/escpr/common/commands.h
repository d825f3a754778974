#pragma once
// The commands of an ESC/P-R stream around the rows of its sides. The job begins in the remote mode of ESC/P2.

#include "plugins/drivers/escpr/common/model.h"

#include "kxlib/plugins/output_driver.h"

#include <optional>
#include <string>
#include <string_view>

namespace escpr {

// The printer leaves these margins, in inches: the first at the top and the sides.
inline constexpr double MARGIN = MillimetresToInches(3);
double bottomMargin(const SETTINGS& settings);
SHEETSIZE chosenSheet(const SETTINGS& settings);  // a side of 0 is one that nobody has given

// In pixels. `printable` is what lies between the margins; a side that nobody has given is that of the page.
struct SHEETPIXELS {
    std::uint32_t width = 0, height = 0;
    std::uint32_t printable_width = 0, printable_height = 0;
};
SHEETPIXELS sheetInPixels(const SETTINGS& settings, const OutputDriverObject& object);

// ESC, a letter, the length of the parameters that are to follow, and a name of four letters.
void putCommandHead(std::string& stream, char letter, std::string_view name, std::size_t length);
void putBigEndian(std::string& stream, std::uint32_t value, unsigned bytes);

// The optional results are empty after logging.
std::optional<std::string> jobHeader(const SETTINGS& settings, const OutputDriverObject& object, bool duplex);
std::string startOfSide(const SETTINGS& settings, bool grey, bool duplex);
std::string endOfSide(bool duplex);
std::string endOfJob();
std::optional<std::string> nozzleCheckPattern();  // a whole print file

}  // namespace escpr
