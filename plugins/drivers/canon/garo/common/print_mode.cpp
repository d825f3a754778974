/*
 * Finds the print mode for a medium and a quality, either by asking Canon's library or from the
 * driver's own tables, where the medium leads to a group of resolutions and the quality to a grade
 * within it.
 */
#include "plugins/drivers/canon/garo/common/print_mode.h"

#include "plugins/drivers/canon/garo/common/ipfm.h"

namespace garo {

std::optional<PRINTMODE> printModeOf(const SETTINGS& settings, SERVER_COLOURSPACE colourspace, TABLES tables)
{
    if (model.usesLibrary()) return openCanonPrintMode(settings, colourspace, tables);

    const MEDIUM& medium = model.media[settings[MEDIA_TYPE]];
    // A model that passes usable() has exactly one group for each medium, so the search can't
    // miss.
    const RESOLUTIONGROUP& group = model.resolutionsOf(medium);
    const unsigned grade = gradeOf(settings[PRINT_QUALITY]);
    PRINTMODE mode;
    mode.printer = group.printer[grade];
    mode.page = model.rip_screens ? mode.printer : RESOLUTION{group.page_dpi[grade], group.page_dpi[grade]};
    mode.media_class = medium.media_class;
    mode.media_flag = medium.flag;
    mode.media_code = medium.code;
    mode.priority = group.priority;
    // The grade has already merged economy with draft and highest with high; this keeps them
    // distinct for the job's packets.
    if (settings[PRINT_QUALITY] == ECONOMY) mode.special = SPECIAL_ECONOMY;
    if (settings[PRINT_QUALITY] == HIGHEST) mode.special = SPECIAL_HIGHEST;

    if (tables == TABLES::WITH && model.read_tables)
        if (model.read_tables(settings, colourspace == CS_RGB, mode) != 0) return std::nullopt;
    return mode;
}

}  // namespace garo
