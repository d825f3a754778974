/*
 * Builds the rows of a driver's option table at compile time. Each function takes the driver's own
 * id, and some a default, and ties a list of visible choices to a SETTING. A gadget stores the
 * position of a choice; where the rest of the driver needs another value, a table of codes in the
 * same order translates it, so names and codes must change together. The default given to choice()
 * is a position, whereas the one given to coded() is a code, and both must mean the same choice.
 */
#pragma once
// The options that GARO drivers have. Each driver has ids of its own for them.

#include "plugins/drivers/canon/garo/common/model.h"

namespace garo {

using CHOICES = std::span<const char* const>;

// No codes are needed here, because the positions 0 and 1 already serve as false and true.
inline constexpr CHOICES off_on = texts<"Off", "On">;
// The order is that of the names in rollAndSheetSources: position 2, the automatic tray selection,
// becomes 0x14, and the optional roll at position 5 becomes ROLL_2.
inline constexpr std::uint8_t roll_and_sheet_codes[] = {ROLL_1,      CASSETTE,      ANY_MANUAL_TRAY,
                                                        MANUAL_TRAY, MANUAL_TRAY_2, ROLL_2};
inline constexpr std::uint8_t two_roll_codes[] = {ROLL_1, ROLL_2, ANY_ROLL, MANUAL_TRAY};
// Position 0 is "No Cut", whose code is 1, and the last position has code 0.
inline constexpr std::uint8_t cut_codes[] = {CUT_NONE, CUT_EVERY_PAGE, CUT_LINE, CUT_AS_ON_PANEL};
// Each code equals its place here, which lets printQuality use a QUALITY as an index into this
// table and into the names.
inline constexpr std::uint8_t quality_codes[] = {ECONOMY, DRAFT, NORMAL, HIGH, HIGHEST};
inline constexpr const char* quality_names[] = {"Economy", "Draft", "Normal", "High", "Highest"};

// The names must follow the order of the series' printers, since the position is used as an index
// into them.
constexpr DRIVEROPTION printerModel(unsigned id, CHOICES names, int value)
{
    return choice(id, "Printer Model", names, value, PRINTER_MODEL, UGD_MORE);
}
constexpr DRIVEROPTION printerCms(unsigned id)
{
    return choice(id, "Printer CMS", texts<"Off", "Perceptual", "Colourimetric", "Saturation">, 0, PRINTER_CMS);
}
constexpr DRIVEROPTION rollAndSheetSources(unsigned id)
{
    constexpr CHOICES sources = texts<"Roll", "Cassette 1", "Manual Feed (Auto tray selection)", "Manual Feed Tray",
                                      "Manual Feed Tray 2", "Option Roll 1">;
    return choice(id, "Paper Source", sources, 0, PAPER_SOURCE, UGD_PAPER_SOURCE).coded(roll_and_sheet_codes, ROLL_1);
}
constexpr DRIVEROPTION twoRollSources(unsigned id)
{
    constexpr CHOICES sources = texts<"Roll 1", "Roll 2", "Automatic roll selection", "Manual Feed Tray">;
    return choice(id, "Paper Source", sources, 0, PAPER_SOURCE, UGD_PAPER_SOURCE).coded(two_roll_codes, ROLL_1);
}
// The names must follow the order of the model's media, which the decoded setting indexes.
constexpr DRIVEROPTION mediaType(unsigned id, CHOICES names, int value)
{
    return choice(id, "Media Type", names, value, MEDIA_TYPE).otherwise(0);
}
// Its choices are read whenever the options are fetched or stored. It shares its position with the next option.
constexpr DRIVEROPTION libraryMediaType(unsigned id) { return choice(id, "Media Type", {}, 2, MEDIA_TYPE); }
constexpr DRIVEROPTION printQuality(unsigned id, QUALITY lowest = DRAFT, QUALITY highest = HIGH)
{
    // With the default limits, count is 3, the names run from "Draft" to "High", and the default
    // position is 2 - 1 = 1, "Normal". Since the default is always NORMAL, the limits must enclose
    // it.
    const std::size_t count = highest - lowest + 1;
    return choice(id, "Print Quality", CHOICES(quality_names).subspan(lowest, count), NORMAL - lowest, PRINT_QUALITY,
                  UGD_PRINT_MODE)
        .coded(std::span(quality_codes).subspan(lowest, count), NORMAL);
}
constexpr DRIVEROPTION outputMethod(unsigned id)
{
    return choice(id, "Output Method", texts<"Print and Delete", "Print and Store">, 0, PRINT_AND_STORE);
}
constexpr DRIVEROPTION printPriority(unsigned id)
{
    // The choices are in the order of PRIORITY, so the position is the value.
    return choice(id, "Print Priority", texts<"Image", "Line Drawing / Text", "Office Document">, 0, PRINT_PRIORITY);
}
constexpr DRIVEROPTION bidirectional(unsigned id, bool on)
{
    return choice(id, "Bidirectional printing", off_on, on, BIDIRECTIONAL, UGD_DIRECTION);
}
constexpr DRIVEROPTION borderless(unsigned id)
{
    return choice(id, "Borderless printing", off_on, 0, BORDERLESS, UGD_BORDERLESS);
}
constexpr DRIVEROPTION cutMethod(unsigned id)
{
    constexpr CHOICES methods = texts<"No Cut", "Every Page", "Print cut line", "Auto (use control panel)">;
    return choice(id, "Cut Method", methods, 3, CUT_METHOD, UGD_CUTTER).coded(cut_codes, CUT_AS_ON_PANEL);
}
constexpr DRIVEROPTION paperSave(unsigned id) { return choice(id, "Paper Save", off_on, 1, PAPER_SAVE, UGD_MORE); }
constexpr DRIVEROPTION preciseLines(unsigned id)
{
    return box(id, texts<"High Precision Text and Fine Lines">, 0, PRECISE_LINES);
}
constexpr DRIVEROPTION precisePhotographs(unsigned id)
{
    return box(id, texts<"High Precision Photographs">, 0, PRECISE_PHOTOGRAPHS);
}
constexpr DRIVEROPTION highestQuality(unsigned id) { return box(id, texts<"Highest Quality">, 0, HIGHEST_QUALITY); }
constexpr DRIVEROPTION disableOverlay(unsigned id)
{
    return box(id, texts<"Disable overlay print mode">, 0, DISABLE_OVERLAY);
}

}  // namespace garo
