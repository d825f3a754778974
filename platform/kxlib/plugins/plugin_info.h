#pragma once
// What plug-ins say of themselves.

#include "kxlib/colour/colourspace.h"
#include "kxlib/items/fields.h"

#include <string>
#include <vector>

enum OUTPUTDRIVERFLAGS : unsigned {
    OUTPUTDRIVER_SCREENED = 0x1,        // takes halftoned planes
    OUTPUTDRIVER_DELIVERS_PRINT = 0x2,  // delivers every job through its own DestinationPrintJob
    OUTPUTDRIVER_UNUSED_4 = 0x4,        // announced by several drivers, without meaning
    OUTPUTDRIVER_CUSTOM_DATA = 0x8,
    OUTPUTDRIVER_SIX_COLOUR = 0x10,
    OUTPUTDRIVER_SCREEN_LEVELS = 0x20,  // counts only with OUTPUTDRIVER_SCREENED
    OUTPUTDRIVER_RESOLUTION = 0x80,     // the options decide the resolution
    OUTPUTDRIVER_LUTS = 0x100,
    OUTPUTDRIVER_PAGE_API = 0x400,  // without it no duplex printing
    OUTPUTDRIVER_COLOUR_SEPS = 0x800,
    OUTPUTDRIVER_PAPER_PROFILE = 0x1000,
    OUTPUTDRIVER_NO_RENDER = 0x2000,        // takes imaged pages as they are
    OUTPUTDRIVER_MEASURES_CHARTS = 0x8000,  // delivers charts marked for the printer's instrument itself
    OUTPUTDRIVER_UNUSED_10000 = 0x10000,    // announced by nearly every driver, without meaning
    OUTPUTDRIVER_NOZZLE_CHECK = 0x20000,
    OUTPUTDRIVER_16BIT = 0x80000,          // accepts 16-bit contone lines
    OUTPUTDRIVER_NCOLOUR_SEPS = 0x100000,  // separates N-colour sources too
    OUTPUTDRIVER_STATUS_MONITOR = 0x200000,
    OUTPUTDRIVER_DOWNLOAD_EXTRAS = 0x400000,
    OUTPUTDRIVER_HARDWARE_MARGINS = 0x800000
};
struct DRIVERMODEL {      // a printer that a driver prints to
    std::string name;     // as it stands on the machine, with the maker's: "HP DesignJet Z6 24in"
    int choice = -1;      // of the option `model_option`; -1: the driver doesn't tell this printer from others
    int widest_roll = 0;  // that it takes, inches; 0: it takes none, or that isn't known
    KX_FIELDS(DRIVERMODEL, name, choice, widest_roll)
};
struct OUTPUTDRIVERINFO {  // type 12
    std::string display_name;
    std::string file_name;  // here and in other descriptions: filled by the scan, not by the plug-in
    std::string family;     // data stream, for example "ESC P2"
    std::string version;
    std::string extension;  // of print files, with the dot
    unsigned flags = 0;     // OUTPUTDRIVERFLAGS
    double minimum_resolution = 0, maximum_resolution = 0;
    std::vector<double> x_resolutions;             // selectable; index-matched with y_resolutions
    std::vector<SERVER_COLOURSPACE> colourspaces;  // accepted
    std::vector<double> y_resolutions;
    std::vector<std::string> printer_functions;  // names; the index goes to OutputDriverCreatePrinterFunctionJob
    std::vector<DRIVERMODEL> models;
    std::vector<std::string> series_words;  // of the models' names; users may leave them out, such as "DesignJet"
    // The ids of the options that choose the model, the paper, the inks, and among printers of one model that with the
    // serial number; -1: the driver has no such option.
    int model_option = -1, paper_option = -1, ink_option = -1, serial_option = -1;
    KX_FIELDS(OUTPUTDRIVERINFO, display_name, file_name, family, version, extension, flags, minimum_resolution,
              maximum_resolution, x_resolutions, colourspaces, y_resolutions, printer_functions, models, series_words,
              model_option, paper_option, ink_option, serial_option)
};

struct PLUGINENTRY {  // type 13: "%s Rev %s" row of the plug-in lists; for input bins name and id
    std::string text, file_name;
    int value = 0;
    KX_FIELDS(PLUGINENTRY, text, file_name, value)
};

enum : unsigned {                   // INPUTFILTERINFO::flags
    INPUTFILTER_MARKS_PAGES = 0x1,  // its pages get PAGEFLAG_MARKED
    INPUTFILTER_NEGATIVE = 0x1000   // makes the negative itself
};
struct INPUTFILTERINFO {  // type 18
    std::string display_name, file_name, version;
    unsigned flags = 0;
    std::vector<unsigned> job_types;
    KX_FIELDS(INPUTFILTERINFO, display_name, file_name, version, flags, job_types)
};
struct DESTINATIONINFO {  // type 22
    std::string display_name, file_name, version;
    KX_FIELDS(DESTINATIONINFO, display_name, file_name, version)
};
struct BOOKFILTERINFO {  // type 84
    std::string display_name, file_name, version;
    KX_FIELDS(BOOKFILTERINFO, display_name, file_name, version)
};
struct REMOTEFSINFO {  // type 69; the list stays empty
    std::string display_name, file_name, version;
    KX_FIELDS(REMOTEFSINFO, display_name, file_name, version)
};
enum : unsigned { RENDEREFFECT_SETTINGS = 0x1, RENDEREFFECT_DRAXEL = 0x2 };  // has settings; may run on Draxel jobs
struct RENDEREFFECTINFO {                                                    // type 63
    std::string display_name, file_name, version;
    unsigned flags = 0;
    KX_FIELDS(RENDEREFFECTINFO, display_name, file_name, version, flags)
};

enum INSTRUMENTFLAGS : unsigned {
    INSTRUMENT_CHARTS = 0x80609,  // five bits that every chart reader sets together
    INSTRUMENT_SPOT_DENSITY = 0x10,
    INSTRUMENT_SPOT_LAB = 0x20,
    INSTRUMENT_DISPLAY = 0x140,              // two bits: MonitorCal_ entry points
    INSTRUMENT_DISPLAY_CALIBRATION = 0x800,  // wants a calibration before it measures a display
    INSTRUMENT_READ_MODE = 0x8000,           // reflection or transmission can be chosen
    INSTRUMENT_DISPLAY_SETTINGS = 0x100000
};
struct SPECTROPHOTOMETERINFO {  // type 27; INSTRUMENTFLAGS
    std::string display_name, version;
    unsigned flags = 0;
    KX_FIELDS(SPECTROPHOTOMETERINFO, display_name, version, flags)
};
enum : unsigned { DISPLAYPLUGIN_LIGHT_BOOTH = 2 };
struct DISPLAYPLUGININFO {  // type 93
    std::string display_name, version;
    unsigned kind = 0;
    KX_FIELDS(DISPLAYPLUGININFO, display_name, version, kind)
};

enum SPECTROREADMODE : unsigned { SPECTRO_REFLECTION = 0, SPECTRO_TRANSMISSION = 1 };
enum SPECTRO_ILLUMINATION_CONDITION : unsigned {
    SPECTRO_NONE = 0,
    SPECTRO_M0 = 1,
    SPECTRO_M1 = 2,
    SPECTRO_M2 = 3,
    SPECTRO_M3 = 4
};
enum SPECTRO_MESSAGE_TYPE : unsigned { SPECTRO_INFORMATION = 0, SPECTRO_ERROR = 1 };
struct SPECTRO_DENSITY {  // handed to a callback, not stored
    int channel = 0;      // as asked: 1, 5 cyan; 2, 7 magenta; 3 yellow; others black
    double density = 0;   // of that channel
    double black = 0, cyan = 0, magenta = 0, yellow = 0;
};
