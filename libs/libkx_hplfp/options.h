#pragma once
// The options that follow from a printer's capabilities and media, and what they select. Null options count as options
// without any gadget.

#include "libs/hp_common/raster_format.h"
#include "libs/hp_common/rgb_numbers.h"
#include "libs/libkx_hplfp/printer.h"

namespace hplfp {

enum OPTIONID : unsigned {
    PAPER_TYPE = 8192,
    PRINT_MODE = 8193,
    PAPER_SOURCE = 8194,
    CUTTER = 8195,
    DRYING_TIME = 8196,
    RGB_COLOURSPACE = 8197,
    RENDERING_INTENT = 8198,
    PRINT_AREA = 8200,  // no longer offered
    MARGIN_TYPE = 8201,
    DESTINATION_TRAY = 8204,
    FOLDING_METHOD = 8205,  // no longer offered
    DOUBLE_SIDED = 8206,
    CLIP_CONTENT = 8208,
    ROLL_SWITCHING = 8209,
    V_TRIMMER = 8210,
    CURRENT_PRINTMODE = 8211  // hidden: the chosen paper and print mode, as a media library in Base64
};

// The choices of the cutter and of the trimmer.
enum : int { KNIFE_OFF = 0, KNIFE_ON = 1, KNIFE_PRINTERS_DEFAULT = 2 };

// Makes, refills and removes the gadgets, from that place in the list on. Choices that are still offered stay chosen.
// If the chosen paper is gone from the printer's list, its print mode stays as it was.
void updateUSERGUI(const HPLFPSDKlib& printer, USERGUI& options, int position);

// The options with a paper and a print mode. If they were stored before the papers of the printer came, that is the
// paper that was chosen for another model, else the first one. A print mode that the printer no longer lists becomes
// the first one.
USERGUI withPaper(const HPLFPSDKlib& printer, USERGUI options);

struct PRINTMODE {
    std::string media_id;
    XMLELEMENT element;         // from the media library
    hp::RESOLUTION resolution;  // at which pages are rendered
    std::string raster_config_key;
    hp::RASTERFORMAT format;
};

// The chosen print mode for lines of that colour space, which is a letter for each plane. Nothing after logging.
std::optional<PRINTMODE> getPrintmode(const HPLFPSDKlib& printer, const USERGUI* options,
                                      const std::string& colourspace);

// The chosen media source; it is the missing element for a printer that offers no choice. Nothing after logging.
std::optional<XMLELEMENT> getMediasource(const HPLFPSDKlib& printer, const USERGUI* options);

// What the printer is told of a page with such numbers.
hp::RGBNUMBERS declaredNumbers(const USERGUI* options, hp::RGBNUMBERS numbers);

MARGINKIND getMarginKind(const USERGUI* options);

// The margins of the chosen kind in the chosen media source. Nothing after logging.
std::optional<MARGINS> getHardwareMargins(const HPLFPSDKlib& printer, const USERGUI* options);

}  // namespace hplfp
