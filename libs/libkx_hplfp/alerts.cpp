// An alert has a cardinal name, a path in which "%s" and "%d" stand for what varies, and an area, which is the same
// path filled in for the part concerned: /IDS/CARTRIDGES/CARTRIDGE_%s_%d/LOW in /IDS/CARTRIDGES/CARTRIDGE_cyan_1.

#include "kxlib/output/printerstatus.h"
#include "libs/libkx_hplfp/status.h"

#include <QString>
#include <algorithm>

namespace hplfp {
namespace {

// One alert within a group. The suffix is compared as a whole with what the printer sends, so its
// spelling must be the printer's, while the text is free to change. The ink's state is used only
// in groups whose part is INK.
struct HPLFPSDKALERT {
    const char* suffix;  // the rest of the cardinal name
    const char* text;
    PRINTERINKSTATE ink_state = INK_OK;  // INK_OK leaves the ink as it is
};

// How a line names the part concerned, from the varying values of the area.
enum PARTNAME { NO_PART, FIRST_VALUE, SECOND_VALUE, INK, COVER };

// Alerts whose cardinal names begin alike; prefix and suffix together make up the full name. The
// prefix also shows where the values are in the area: they begin at the position of its first '%'.
// So a group with a part needs a '%' in its prefix, and the text before it must have the same
// length as in the area.
struct ALERTGROUP {
    std::string_view prefix;
    std::span<const HPLFPSDKALERT> alerts;
    PRINTERLINECATEGORY category;
    PARTNAME part;
    const char* caption = "";  // stands before the part's name
};

// Maps the number in a cover's area to the name shown.
struct COVERNAME {
    int id;
    const char* name;
};

// clang-format off
// The columns of these are: suffix, text, the state that the ink gets.
constexpr HPLFPSDKALERT group_alerts[] = {
    {"LOW",         "Low",          INK_LOW},
    {"VERYLOW",     "Very low",     INK_LOW},
    {"EMPTY",       "Empty",        INK_EMPTY},
    {"WARNING",     "Warning",      INK_LOW},
    {"ERROR",       "Error",        INK_UNKNOWN},
    {"NOT_PRESENT", "Removed",      INK_UNKNOWN},
    {"NON_HP",      "Non HP"},
    {"ALTERED",     "Modified"},
    {"SAFE_STOP",   "Safe to stop"},
};
// Serves both the cartridges within a group and those on their own. Entries without a state, such
// as "Expired", give a line but don't touch the ink.
constexpr HPLFPSDKALERT cartridge_alerts[] = {
    {"LOW",          "Low",          INK_LOW},
    {"VERYLOW",      "Very low",     INK_LOW},
    {"EMPTY",        "Empty",        INK_EMPTY},
    {"EXPIRED",      "Expired"},
    {"RESEAT",       "Reseat",       INK_UNKNOWN},
    {"WRONG_MODEL",  "Wrong model"},
    {"WRONG_REGION", "Wrong region"},
    {"ERROR",        "Error",        INK_UNKNOWN},
    {"NOT_PRESENT",  "Removed",      INK_UNKNOWN},
    {"NON_HP",       "Non HP"},
    {"ALTERED",      "Modified"},
    {"SAFE_STOP",    "Safe to stop"},
};
// No states here: the part is a printhead's number, from which no ink could be found.
constexpr HPLFPSDKALERT printhead_alerts[] = {
    {"RESEAT",                 "Reseat"},
    {"REPLACE",                "Replace"},
    {"WRONG",                  "Wrong"},
    {"REPLACEMENT_INCOMPLETE", "Replacement incomplete"},
    {"TEST_SEPARATELY",        "Test seperately"},
    {"NOT_PRESENT",            "Removed"},
    {"MONITOR_PQ",             "Monitor PQ"},
    {"RECOVER",                "Recover"},
};
// Two suffixes may share a text, as OUT_OF_MEDIA and LENGTH_EXHAUSTED do, since the lookup goes by
// suffix alone.
constexpr HPLFPSDKALERT intray_alerts[] = {
    {"OUT_OF_MEDIA",           "Paper out"},
    {"ALMOST_OUT_OF_MEDIA",    "Paper almost out"},
    {"NOT_CALIBRATED",         "Not calibrated"},
    {"NOT_COLOR_PROFILED",     "Not colour profiled"},
    {"NOT_COLOR_CALIBRATED",   "Not colour calibrated"},
    {"NOT_ADVANCE_CALIBRATED", "Not advance calibrated"},
    {"LENGTH_EXHAUSTED",       "Paper out"},
    {"INCORRECTLY_LOADED",     "Incorrectly loaded"},
    {"INVALID_WIDTH",          "Invalid width"},
    {"BAD_LENGTH_PLOTS",       "Bad length plots"},
    {"BAD_MEDIA_MOVEMENTS",    "Bad media movement"},
    {"HARDWARE_ERROR",         "Hardware error"},
    {"SENSITIVE_MEDIA",        "Sensitive media"},
};
// Suffixes must be equal, not just end alike, so JAM_DOOR_OPEN is never taken for OPEN.
constexpr HPLFPSDKALERT drawer_alerts[] = {
    {"OPEN",          "Open"},
    {"JAM_DOOR_OPEN", "Jam, door open"},
};
// The part's name comes from the first level of the path that has values, so these lines name the
// output device, not the bin.
constexpr HPLFPSDKALERT outbin_alerts[] = {
    {"ALMOST_FULL", "Almost full"},
    {"FULL",        "Full"},
    {"OPEN",        "Open"},
    {"ERROR",       "Error"},
};
// The second value of the area names the device: with 1_folder in it, "Full" becomes "Full
// folder".
constexpr HPLFPSDKALERT output_device_alerts[] = {
    {"DISABLED",                            "Disable"},
    {"CABLE_DISCONECTED",                   "Cable disconnected"},
    {"COMM_ERROR",                          "Communications error"},
    {"ERROR",                               "Error"},
    {"DETACHED",                            "Deteched"},
    {"OPEN",                                "Open"},
    {"FULL",                                "Full"},
    {"COLLECT_PRINTED_PAGES",               "Collect printed pages"},
    {"JOB_WAITING_PRINTED_PAGES_COLLECTED", "Job is waiting for printed pages to be collected"},
    {"OUT_OF_TABS",                         "Out of tabs"},
    {"ALMOST_OUT_OF_TABS",                  "Almost out of tabs"},
    {"ALMOST_FULL",                         "Almost full"},
    {"UPDATING_FIRMWARE",                   "Updating firmware"},
    {"INITIALIZING",                        "Initialiasing"},
    {"WARMING_UP",                          "Warming up"},
    {"OFFLINE_FOLD",                        "Offline fold"},
};
// These suffixes may span several levels of the path. The "%d" in the last one is no pattern: the
// printer's cardinal name contains the same placeholder, so plain comparison finds it.
constexpr HPLFPSDKALERT media_alerts[] = {
    {"INPUT/OUT_OF_MEDIA",                                     "Paper out"},
    {"INPUT/NO_PRINTZONE_DETECTED",                            "No printzone detected"},
    {"INPUT/INCORRECTLY_LOADED",                               "Incorrectly loaded media"},
    {"JAM",                                                    "Paper jam"},
    {"SINGLE_INTRAY_MODE",                                     "Single intray mode"},
    {"LIFT_MECHANISMS/LIGHT_BARRIER/LIGHT_BARRIER_BLOCKED_%d", "Light barrier blocked"},
};
// Shared by the waste containers and the printhead cleaning kits; the group's caption tells them
// apart.
constexpr HPLFPSDKALERT consumable_alerts[] = {
    {"REPLACEMENT_LEVEL_ALMOST_REACHED", "Replace soon"},
    {"REPLACEMENT_LEVEL_REACHED",        "Replace"},
    {"NOT_PRESENT",                      "Removed"},
};
// The caption and the kit's number follow, as in "Reached Preventative maintenance kit 1".
constexpr HPLFPSDKALERT kit_alerts[] = {
    {"THRESHOLD_ALMOST_REACHED", "almost reached"},
    {"THRESHOLD_REACHED",        "Reached"},
};
// The number in the area is looked up among the covers, so COVER_7 gives "Open Roll1 cover".
constexpr HPLFPSDKALERT cover_alerts[] = {
    {"OPEN", "Open"},
};
constexpr HPLFPSDKALERT interface_alerts[] = {
    {"CABLE_DISCONNECTED",   "Cable disconnected"},
    {"IP_ADDRESS_DUPLICATE", "Duplicate IP address"},
};
// The prefix of this group is empty, so the suffixes are whole cardinal names with their leading
// slash.
constexpr HPLFPSDKALERT general_alerts[] = {
    {"/IDS/PRINTHEADS/ALIGNMENT_CALIBRATION_INCOMPLETE",                "Alignment calibration complete"},
    {"/CONNECTIVITY/INTERNET_CONNECTION_NOT_POSSIBLE",                  "No internet connection available"},
    {"/CONNECTIVITY/CONNECTIVITY_COMMAND_CENTER_LOST",                  "Connectivity to command centre lost"},
    {"/CONNECTIVITY/COMMAND_CENTER_CLOUD_CONNECTIVITY/GENERIC_PROBLEM", "Generic cloud connectivity error"},
    {"/JOB_MANAGER/JOBS_ON_HOLD_FOR_CONFLICT",                          "Jobs on hold due to conflict"},
    {"/FW_UPGRADE/UPGRADE_PACKAGE_AVAILABLE_FOR_DOWNLOAD",              "Firmware upgrade available to download"},
    {"/FW_UPGRADE/UPGRADE_PACKAGE_READY_TO_INSTALL",                    "Firmware upgrade available to install"},
};

// Searched from the top, and a group whose prefix fits but which lacks the suffix is passed over.
// So a name in CARTRIDGE_GROUP_%s_%d/CARTRIDGE_%d/ also fits the first prefix, but its rest,
// "CARTRIDGE_%d/LOW", isn't in group_alerts and the second group takes it. The empty prefix fits
// every name.
constexpr ALERTGROUP hplfpsdklib_alert[] = {
    // prefix                                                     alerts                category      part          caption
    {"/IDS/CARTRIDGE_GROUPS/CARTRIDGE_GROUP_%s_%d/",              group_alerts,         LINE_INK,     INK},
    {"/IDS/CARTRIDGE_GROUPS/CARTRIDGE_GROUP_%s_%d/CARTRIDGE_%d/", cartridge_alerts,     LINE_INK,     INK},
    {"/IDS/CARTRIDGES/CARTRIDGE_%s_%d/",                          cartridge_alerts,     LINE_INK,     INK},
    {"/IDS/PRINTHEADS/PRINTHEAD_%d/",                             printhead_alerts,     LINE_INK,     FIRST_VALUE,  "Printhead "},
    {"/MEDIA/INPUT/INTRAY_%d_%s/",                                intray_alerts,        LINE_MEDIA,   SECOND_VALUE},
    {"/MEDIA/INPUT/DRAWER_%d/",                                   drawer_alerts,        LINE_MEDIA,   FIRST_VALUE,  "Drawer "},
    {"/MEDIA/OUTPUT/OUTPUT_DEVICE_%d_%s/OUTBIN_%d_%s/",           outbin_alerts,        LINE_MEDIA,   SECOND_VALUE},
    {"/MEDIA/OUTPUT/OUTPUT_DEVICE_%d_%s/",                        output_device_alerts, LINE_MEDIA,   SECOND_VALUE},
    {"/MEDIA/",                                                   media_alerts,         LINE_MEDIA,   NO_PART},
    {"/MAINTENANCE/WASTE_CONTAINER_%d/",                          consumable_alerts,    LINE_GENERAL, FIRST_VALUE,  "Maintenance tank "},
    {"/MAINTENANCE/PRINTHEAD_CLEANING_KIT_%d/",                   consumable_alerts,    LINE_GENERAL, FIRST_VALUE,  "Printhead cleaning kit "},
    {"/MAINTENANCE/PREVENTIVE_MAINTENANCE_KIT_%d_%s/",            kit_alerts,           LINE_GENERAL, FIRST_VALUE,  "Preventative maintenance kit "},
    {"/COVERS/COVER_%d/",                                         cover_alerts,         LINE_GENERAL, COVER},
    {"/CONNECTIVITY/INTERFACE_%d/",                               interface_alerts,     LINE_GENERAL, FIRST_VALUE,  "Interface "},
    {"",                                                          general_alerts,       LINE_GENERAL, NO_PART},
};

// Has no entry for 0, which is also what toInt() gives for a value that isn't a number; both end
// as "Unknown".
constexpr COVERNAME hplfpsdklib_coverid[] = {
    {-1, "Undefined"},
    {1,  "Left door"},
    {2,  "Right door"},
    {3,  "Window door"},
    {4,  "Lever door"},
    {5,  "Latch door"},
    {6,  "Roll cover"},
    {7,  "Roll1 cover"},
    {8,  "Roll2 cover"},
    {9,  "Roll3 cover"},
    {10, "Stacker cover"},
    {11, "Print-zone cover"},
    {12, "Stacker arm"},
    {13, "Front cover"},
    {14, "Back cover"},
    {15, "Printhead cover"},
    {16, "Scanner platen"},
    {17, "Left ink door"},
    {18, "Right ink door"},
    {19, "Vertical trimmer cover"},
    {20, "Drawer 1 cover"},
    {21, "Drawer 2 cover"},
    {22, "Drawer 3 cover"},
    {23, "Service station door"},
    {24, "Curing curtain"},
    {25, "Curing lever"},
};
// clang-format on

std::string coverName(int id)
{
    // A linear search by id, so the order of the table doesn't matter.
    const auto cover = std::ranges::find(hplfpsdklib_coverid, id, &COVERNAME::id);
    return cover == std::end(hplfpsdklib_coverid) ? "Unknown" : cover->name;
}

// The line of an alert. For a cartridge it also sets the state of the ink.
std::string hplfpsdklibAlertToMessage(const ALERTGROUP& group, const HPLFPSDKALERT& alert, const std::string& area,
                                      PRINTERSTATUS& status)
{
    // Must come first, as prefixes without a part may have no '%' to look for below.
    if (group.part == NO_PART) return alert.text;
    // In "/IDS/CARTRIDGES/CARTRIDGE_%s_%d/" the '%' is at position 26, so the area
    // "/IDS/CARTRIDGES/CARTRIDGE_cyan_1" leaves "cyan_1". Deeper levels are cut off at the next
    // slash. An area that is too short gives an empty value.
    const QString values = QString::fromStdString(area).mid(int(group.prefix.find('%'))).section('/', 0, 0);
    // Of "cyan_1" the first value is "cyan", and of "2_roll" the second is "roll". The underscore
    // separates the values, so they can't contain one themselves.
    const QString value = group.part == SECOND_VALUE ? values.section('_', 1, 1) : values.section('_', 0, 0);
    std::string part = value.toStdString();
    if (group.part == COVER) part = coverName(value.toInt());
    if (group.part == INK) {
        const INKNAME& ink = inkNamed(part);
        // Changes the status before the line itself is added, and only for alerts that tell
        // something about the ink: "Non HP" leaves a state set by an earlier alert.
        if (alert.ink_state != INK_OK) updateInkStatePrinterstatus(status, ink.name, ink.colour, alert.ink_state);
        part = ink.name;
    }
    // For example "Replace Printhead 3", where "Printhead " is the caption, with its own space at
    // the end.
    return std::string(alert.text) + ' ' + group.caption + part;
}

// An error or a warning that isn't known is told as the printer names it. False if nothing was told.
bool addLine(const XMLELEMENT& raised, PRINTERSTATUS& status)
{
    const std::string_view name = raised.child("CardinalName").text;
    const std::string& severity = raised.child("Severity").text;
    // Any severity other than these two, a missing one included, is told as an error, so nothing
    // unknown is played down.
    const auto append = severity == "Informative" ? appendInfoPrinterstatus
                        : severity == "Warning"   ? appendWarningPrinterstatus
                                                  : appendErrorPrinterstatus;
    for (const ALERTGROUP& group : hplfpsdklib_alert) {
        if (!name.starts_with(group.prefix)) continue;
        // Compares the rest of the name behind the prefix: for "/COVERS/COVER_%d/OPEN" that is
        // "OPEN".
        const auto alert = std::ranges::find(group.alerts, name.substr(group.prefix.size()), &HPLFPSDKALERT::suffix);
        // The next groups still get their chance, as a longer or the empty prefix may fit too.
        if (alert == group.alerts.end()) continue;
        append(status, 0, group.category, hplfpsdklibAlertToMessage(group, *alert, raised.child("Area").text, status));
        return true;
    }
    // Information that no table knows is dropped here; warnings and errors go on to the line
    // below.
    if (append == appendInfoPrinterstatus) return false;
    append(status, 0, LINE_GENERAL, raised.child("Name").text + ' ' + std::string(name));
    return true;
}

}  // namespace

// Adds a line for each raised alert to the status, and is true if there was at least one. A
// document of another kind leaves the status untouched.
bool readAlerts(const XMLELEMENT& document, PRINTERSTATUS& status)
{
    if (document.name != "AlertCollection") return false;
    bool added = false;
    for (const XMLELEMENT& alert : document.all("Alert")) {
        // An alert without this element counts as not raised; with it, any text but "false" counts
        // as raised.
        if (!alert.child("Raised") || alert.child("Raised").text == "false") continue;
        // Both are needed: the area to find the part concerned, the name to tell an alert that
        // isn't in the tables.
        if (alert.child("Name").text.empty() || alert.child("Area").text.empty()) continue;
        // Only ever set to true, so an alert that is dropped later doesn't hide a line added
        // earlier.
        if (addLine(alert, status)) added = true;
    }
    return added;
}

}  // namespace hplfp
