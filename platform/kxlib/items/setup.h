#pragma once
// Page set-ups, media set-ups and job tickets. Lengths are inches, angles degrees, resolutions dots per inch.

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"
#include "kxlib/draw/calcheck.h"
#include "kxlib/items/attached.h"
#include "kxlib/items/keys.h"
#include "kxlib/usergui/usergui.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum : unsigned {  // PAGESETUP::options1: layout
    OPTION1_MIRROR = 0x1,
    OPTION1_NEGATIVE = 0x2,
    OPTION1_SCALING = 0x3C,          // field: PAGESCALING << 2
    OPTION1_ROTATION = 0x3C0,        // field: PAGEROTATION << 6
    OPTION1_LAYOUT_A = 0x4000,       // with layout_a; both are stored and passed on, without effect
    OPTION1_LAYOUT_B = 0x10000,      // with layout_b
    OPTION1_RETAIN_BLACK = 0x40000,  // retainBlackFromPagesetup
    OPTION1_COMPOSE_ALPHA = 0x80000  // composite an alpha channel onto the background
};
enum PAGESCALING : unsigned {
    SCALING_NONE = 0,
    SCALING_X = 4,
    SCALING_Y = 5,
    SCALING_XY = 6,  // which of x_factor and y_factor count
    SCALING_FIT_WIDTH = 7,
    SCALING_FIT_HEIGHT = 8,  // clients work the factors out; rendering makes them 0
    SCALING_DRAXEL = 15      // while a Draxel placement is imaged
};
enum PAGEROTATION : unsigned {
    ROTATION_NONE = 0,  // nobody has chosen: a page lies as its cut sheet does
    ROTATION_AUTO = 1,  // counts as 90 degrees where resolutions are swapped
    ROTATION_90 = 2,
    ROTATION_180 = 3,
    ROTATION_FREE = 4,  // by rotation_angle
    ROTATION_270 = 5,
    ROTATION_FIT = 6,  // turned by 90 degrees when that fits better: DRAXEL_FIT
    ROTATION_0 = 7     // chosen: the page stays as it is on every sheet
};
enum : unsigned {  // input kinds: PAGESETUP::options2, PAGESETUPPOOL::inputs, KXINPUT::kind
    INPUT_DROP_FOLDER1 = 0x2,
    INPUT_DROP_FOLDER2 = 0x4,
    INPUT_DROP_FOLDER3 = 0x8,
    INPUT_DROP_FOLDER = 0xE,   // mask: any of the three publishes a drop folder
    INPUT_BONJOUR_TOO = 0x10,  // implies INPUT_BONJOUR
    INPUT_TCP = 0x20,          // raw TCP port
    INPUT_SAMBA = 0x40,
    INPUT_BONJOUR = 0x80,  // brings a raw TCP port
    INPUT_ALL = 0xFE       // mask
};
enum : unsigned {                       // PAGESETUP::options2, INPUT_ and
    OPTION2_COLOUR_MANAGEMENT = 0x1,    // also between like colour spaces
    OPTION2_SWAP_RESOLUTION = 0x200,    // swap x and y for ROTATION_AUTO, _90 and _270
    OPTION2_FILENAME_OPTIONS = 0x1000,  // drop folders read options from file names
    OPTION2_RENDER_EFFECTS = 0x8000,
    OPTION2_SCREENPRINT = 0x10000,  // screen-printing mode
    OPTION2_LOGO = 0x20000,
    OPTION2_TRIM = 0x400000,             // imaging cuts crop margins and blank margins away, rendering none
    OPTION2_PUBLICATION = 0x1000000,     // name a publication for each job
    OPTION2_CALCHECK_CHART = 0x8000000,  // print a calibration-check chart with the page
    OPTION2_BLACK_POINT = 0x10000000     // black-point compensation: transform option 8, plate-renderer flag 0x100
};
enum : unsigned {  // PAGESETUP::options3
    OPTION3_MEDIA_MERGED = 0x1,
    OPTION3_ASSET = 0x2,         // made in memory for an asset job
    OPTION3_EMBEDDED_ICC = 0x4,  // honour a profile embedded in the job
    OPTION3_16BIT = 0x8,
    OPTION3_JOBTICKET_MERGED = 0x20,
    OPTION3_GREY_AS_BLACK = 0x40,
    OPTION3_CHART_JOB_SPOTS = 0x80,  // add the job's spot colours to the chart
    OPTION3_JOB_SCREENING = 0x100,   // use the job's screening overrides; no record holds any
    OPTION3_NESTING = 0x200,
    OPTION3_COLOUR_ADJUSTMENT = 0x400  // apply colour_adjustment_key; off while imaging
};
enum : unsigned {  // written by the upgrade from version 3: the media set-up decides
    SCREENING_FROM_MEDIA = 13,
    DOTSHAPE_FROM_MEDIA = 1000  // beside CS_FROM_MEDIA
};

struct HALFTONEENTRY {
    unsigned separation_type = 0;
    double angle = 0, ruling = 0;
    KX_FIELDS(HALFTONEENTRY, separation_type, angle, ruling)
};
struct RENDEREFFECT {  // one effect to run
    std::string plugin_file_name;
    KXKEYTO<TYPE_USERGUI> settings_key;
    KX_FIELDS(RENDEREFFECT, plugin_file_name, settings_key)
};
struct LOGO {                      // counts only when path is set
    std::string path;              // image file; on a job ticket it travels to render slaves
    double x = 0, y = 0;           // from the page's top left corner
    double width = 0, height = 0;  // 0 = in proportion to the other, both 0 = its own size
    KX_FIELDS(LOGO, path, x, y, width, height)
};

// Media set-up and job ticket are laid over a page set-up field by field: those with the same name and type are copied
// (copyFields in store/setups.cpp). Rename such a field in all three, or it stays behind without a word.
struct PAGESETUP {
    KXKEYTO<TYPE_PAGESETUP> key;  // its own key; a copy for a job gets the job's
    bool edited = false;          // a copy that differs from the stored item
    double x_resolution = 0;      // chosen by the driver
    SERVER_COLOURSPACE colourspace = CS_BLACK;
    int screening_method = 0;  // 0 = continuous tone
    double black_angle = 0, black_ruling = 0, cyan_angle = 0, cyan_ruling = 0;
    double magenta_angle = 0, magenta_ruling = 0, yellow_angle = 0, yellow_ruling = 0;
    unsigned dot_shape = 0;
    KXKEYTO<TYPE_PRINTER> printer_key;
    unsigned plain_option = 0;  // 1 for asset jobs; read by nothing else
    unsigned options1 = 0;
    double rotation_angle = 0;
    double old_layout_a = 0, old_layout_b = 0;  // the upgrade from version 4 reads them
    double x_factor = 1, y_factor = 1;
    double x_scale = 1, y_scale = 1;  // 0 or less = 1
    unsigned short antialiasing = 0;  // 2 to 4, else 1
    KXKEYTO<TYPE_SEPARATIONTABLE> first_separation_table_key, second_separation_table_key;
    ICCFILE press_profile;  // CMYK input
    ICCFILE rgb_profile;
    ICCFILE output_profile;  // the printer's
    unsigned intent = 0;     // for sources other than grey, black and RGB
    unsigned options2 = 0;
    unsigned tcp_port = 0;  // 0 = any free port
    KXKEYTO<TYPE_USERGUI> driver_options_key;
    KXKEYTO<TYPE_REPLACECOLOURS> replace_colours_key;
    double crop_left = 0, crop_top = 0, crop_right = 0, crop_bottom = 0;
    double y_resolution = 0;  // 0 or less = x_resolution
    KXKEYTO<TYPE_KXCOMBOCOLOUR> special_colours_key;
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_black_key;
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_spot_key;
    double image_x = 0, image_y = 0;
    KXKEYTO<TYPE_PAPERPROFILE> paper_profile_key;  // unset = the driver supplies one
    KXKEYTO<TYPE_ICCTWEAKSET> icc_tweak_key;
    double image_width = 0, image_height = 0;  // on the page; 0 = in proportion to the other, both 0 = by the scale
    std::optional<LOGO> logo;
    std::string drop_folder;  // empty = the default folder
    std::vector<RENDEREFFECT> render_effects;
    double default_angle = 0, default_ruling = 0;  // of every other separation type
    unsigned screenprint_mask = 0;                 // bit i = plate i
    std::vector<HALFTONEENTRY> halftones;
    ICCFILE devicelink_profile;
    KXKEYTO<TYPE_KXCOMBOCOLOUR> press_inks_key;
    std::string measuring_file_name;  // "printer.so" = the printer's own instrument
    KXKEYTO<TYPE_CALCHECKCHART> chart_key;
    unsigned options3 = 0;
    KXKEYTO<TYPE_MEDIASETUP> media_key;  // unset = not published
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_cyan_key, dotgain_magenta_key, dotgain_yellow_key;
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_grey_key;  // nothing reads it
    unsigned intent_rgb = 0;                        // for grey, black and RGB
    double version = 1.1;                           // the upgrade from version 5.4 looks for less
    std::vector<CMYKCOLOUR> device_spots;
    double layout_a = 0, layout_b = 0;
    KXKEYTO<TYPE_JOBTICKET> jobticket_key;
    KXKEYTO<TYPE_REPLACECOLOURS> imaging_replace_colours_key;
    KXKEYTO<TYPE_COLOURADJUSTMENT> colour_adjustment_key;
    std::optional<USERGUI> measuring_settings;
    unsigned simulated_screening_method = 0;  // set while screening_method is 0: pagesetupSimulatesScreening
    unsigned copies = 0;
    double min_dot_size = 0;                 // nothing reads it
    unsigned job_flags = 0, job_flags2 = 0;  // JOB_, JOB2_ that a new job takes over
    KX_FIELDS(PAGESETUP, key, edited, x_resolution, colourspace, screening_method, black_angle, black_ruling,
              cyan_angle, cyan_ruling, magenta_angle, magenta_ruling, yellow_angle, yellow_ruling, dot_shape,
              printer_key, plain_option, options1, rotation_angle, old_layout_a, old_layout_b, x_factor, y_factor,
              x_scale, y_scale, antialiasing, first_separation_table_key, second_separation_table_key, press_profile,
              rgb_profile, output_profile, intent, options2, tcp_port, driver_options_key, replace_colours_key,
              crop_left, crop_top, crop_right, crop_bottom, y_resolution, special_colours_key, dotgain_black_key,
              dotgain_spot_key, image_x, image_y, paper_profile_key, icc_tweak_key, image_width, image_height, logo,
              drop_folder, render_effects, default_angle, default_ruling, screenprint_mask, halftones,
              devicelink_profile, press_inks_key, measuring_file_name, chart_key, options3, media_key, dotgain_cyan_key,
              dotgain_magenta_key, dotgain_yellow_key, dotgain_grey_key, intent_rgb, version, device_spots, layout_a,
              layout_b, jobticket_key, imaging_replace_colours_key, colour_adjustment_key, measuring_settings,
              simulated_screening_method, copies, min_dot_size, job_flags, job_flags2)
};

enum : unsigned {  // MEDIASETUP::flags
    MEDIA_MARGINS_CHANGED = 0x10,
    MEDIA_TURNS_BACKS = 0x20  // back sides are printed upside down, and so have their margins; set by drivers
};

// Fields that PAGESETUP has too go there, by name and type.
struct MEDIASETUP {
    unsigned flags = 0;
    std::string driver_file_name;
    double x_resolution = 0, y_resolution = 0;
    SERVER_COLOURSPACE colourspace = CS_BLACK;
    KXKEYTO<TYPE_USERGUI> driver_options_key;
    std::optional<USERGUI> driver_custom_data;  // only in a copy attached to a job
    double sheet_width = 0, sheet_height = 0;   // of nest sheets, when both are above 0; the width alone: of the roll
    std::vector<CALCHECKCHART> calcheck_charts;
    std::vector<CALCHECKRESULTS> calcheck_results;  // the last of those charts
    // below 0 = borderless
    double hardware_margin_left = 0, hardware_margin_top = 0, hardware_margin_right = 0, hardware_margin_bottom = 0;
    KXKEYTO<TYPE_SEPARATIONTABLE> first_separation_table_key, second_separation_table_key;
    KXKEYTO<TYPE_PAPERPROFILE> paper_profile_key;
    KXKEYTO<TYPE_ICCTWEAKSET> icc_tweak_key;
    ICCFILE output_profile;
    ICCFILE devicelink_profile;
    std::vector<CMYKCOLOUR> device_spots;  // with a dot-gain curve key for each ink
    int screening_method = 0;
    unsigned dot_shape = 0;
    std::vector<HALFTONEENTRY> halftones;
    double supply_length = 0;                          // on the roll or stack; 0 = not tracked
    std::int64_t supply_since = 0;                     // when the supply was put in
    double cut_sheet_width = 0, cut_sheet_height = 0;  // margins included, as the driver reports them; 0 on a roll
    KX_FIELDS(MEDIASETUP, flags, driver_file_name, x_resolution, y_resolution, colourspace, driver_options_key,
              driver_custom_data, sheet_width, sheet_height, calcheck_charts, calcheck_results, hardware_margin_left,
              hardware_margin_top, hardware_margin_right, hardware_margin_bottom, first_separation_table_key,
              second_separation_table_key, paper_profile_key, icc_tweak_key, output_profile, devicelink_profile,
              device_spots, screening_method, dot_shape, halftones, supply_length, supply_since, cut_sheet_width,
              cut_sheet_height)
};

enum : unsigned {
    JOBTICKET_DEFAULT = 0x1,   // JOBTICKET::flags: made by createDefaultJobticket
    JOBTICKET_DRAXEL = 0x200,  // lay the job out on draxel_template_key
    // the bits of the option words that a ticket decides
    JOBTICKET_OPTIONS1 = OPTION1_RETAIN_BLACK,
    JOBTICKET_OPTIONS2 = OPTION2_COLOUR_MANAGEMENT | OPTION2_RENDER_EFFECTS | OPTION2_LOGO | OPTION2_CALCHECK_CHART |
                         OPTION2_BLACK_POINT,
    JOBTICKET_OPTIONS3 =
        OPTION3_EMBEDDED_ICC | OPTION3_CHART_JOB_SPOTS | OPTION3_JOB_SCREENING | OPTION3_COLOUR_ADJUSTMENT
};

// Fields that PAGESETUP has too go there, by name and type.
struct JOBTICKET {
    double version = 1.0;
    unsigned flags = 0;
    KXKEYTO<TYPE_DRAXELFRAME> draxel_template_key;
    ICCFILE press_profile, rgb_profile;
    unsigned intent = 0, intent_rgb = 0;
    KXKEYTO<TYPE_REPLACECOLOURS> replace_colours_key;
    KXKEYTO<TYPE_KXCOMBOCOLOUR> special_colours_key;
    KXKEYTO<TYPE_COLOURADJUSTMENT> colour_adjustment_key;
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_black_key, dotgain_spot_key;
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_cyan_key, dotgain_magenta_key, dotgain_yellow_key;
    KXKEYTO<TYPE_KXDOTGAINCURVE> dotgain_grey_key;  // nothing reads it
    KXKEYTO<TYPE_KXCOMBOCOLOUR> press_inks_key;
    KXKEYTO<TYPE_CALCHECKCHART> chart_key;
    std::string measuring_file_name;
    std::optional<USERGUI> measuring_settings;
    std::vector<RENDEREFFECT> render_effects;
    std::optional<LOGO> logo;                           // OPTION2_LOGO and logo->path
    unsigned options1 = 0, options2 = 0, options3 = 0;  // only the bits of the three masks above
    unsigned simulated_screening_method = 0;
    double min_dot_size = 0;  // nothing reads it
    KX_FIELDS(JOBTICKET, version, flags, draxel_template_key, press_profile, rgb_profile, intent, intent_rgb,
              replace_colours_key, special_colours_key, colour_adjustment_key, dotgain_black_key, dotgain_spot_key,
              dotgain_cyan_key, dotgain_magenta_key, dotgain_yellow_key, dotgain_grey_key, press_inks_key, chart_key,
              measuring_file_name, measuring_settings, render_effects, logo, options1, options2, options3,
              simulated_screening_method, min_dot_size)
};

struct PAGESETUPREF {             // cached entry of a stored page set-up
    KXKEYTO<TYPE_PAGESETUP> key;  // all that a pool's member holds
    int printer_id = 0;           // below 1 = none
    std::string driver_file_name;
    unsigned options2 = 0;  // the page set-up's
    KX_FIELDS(PAGESETUPREF, key, printer_id, driver_file_name, options2)
};

struct PAGESETUPPOOL {
    unsigned inputs = 0;  // INPUT_
    unsigned tcp_port = 0;
    std::vector<PAGESETUPREF> members;
    std::string drop_folder;
    KX_FIELDS(PAGESETUPPOOL, inputs, tcp_port, members, drop_folder)
};
