/*
 * Names the bits packed in the option words of an item's JSON and gives them readable values. One
 * table ties a name within a storage class to a field, a mask and a list of values; setSwitch
 * writes through it and switchesOf reads through it, so a new row works in both directions. The
 * states that switchesOf returns are what whatCloses turns into assignments, and fieldsLike
 * searches their names along with the field names of a default item.
 */
#include "programs/kxclient/switches.h"

#include "kxlib/items/job.h"
#include "kxlib/items/json.h"
#include "kxlib/items/output.h"
#include "kxlib/items/server.h"
#include "kxlib/items/setup.h"
#include "programs/kxclient/commands.h"

#include <algorithm>
#include <bit>

namespace {

constexpr const char* off_on[] = {"off", "on"};
constexpr const char* on_off[] = {"on", "off"};  // of a bit that switches something off
constexpr const char* fail_print[] = {"fail", "print"};
// The position is the number stored in the item, so the order must stay: "90" is stored as 2 and
// "0" as 7, while a stored 0 reads as "sheet".
constexpr const char* rotations[] = {"sheet", "auto", "90", "180", "free", "270", "fit", "0"};  // by PAGEROTATION

// The bits of the mask hold the number of the value. A larger number counts as the last value.
struct SWITCH {
    unsigned storage_class;
    // The name is looked up together with the class, so classes may share one: hot_folder lies in
    // options2 for a page setup and in inputs for a pool.
    const char *name, *field;
    // Needs at least one bit, and its bits side by side: the lowest gives the shift between word
    // and number, and a mask of 0 would shift by the full width of the word.
    unsigned mask;
    std::span<const char* const> values = off_on;
};
// clang-format off
constexpr SWITCH switches[] = {
    {TYPE_PAGESETUP,      "hot_folder",        "options2",   INPUT_DROP_FOLDER},
    {TYPE_PAGESETUP,      "filename_options",  "options2",   OPTION2_FILENAME_OPTIONS},
    {TYPE_PAGESETUP,      "raw_port",          "options2",   INPUT_TCP},
    {TYPE_PAGESETUP,      "smb_share",         "options2",   INPUT_SAMBA},
    {TYPE_PAGESETUP,      "announce",          "options2",   INPUT_BONJOUR},
    {TYPE_PAGESETUP,      "nesting",           "options3",   OPTION3_NESTING},
    {TYPE_PAGESETUP,      "duplex",            "job_flags2", JOB2_DUPLEX},
    {TYPE_PAGESETUP,      "rotation",          "options1",   OPTION1_ROTATION, rotations},
    {TYPE_PAGESETUP,      "mirror",            "options1",   OPTION1_MIRROR},
    {TYPE_PAGESETUP,      "negative",          "options1",   OPTION1_NEGATIVE},
    {TYPE_PAGESETUP,      "trim",              "options2",   OPTION2_TRIM},
    {TYPE_PAGESETUP,      "print_logo",        "options2",   OPTION2_LOGO},
    {TYPE_PAGESETUP,      "colour_management", "options2",   OPTION2_COLOUR_MANAGEMENT},
    {TYPE_PAGESETUP,      "black_point",       "options2",   OPTION2_BLACK_POINT},
    {TYPE_PAGESETUP,      "retain_black",      "options1",   OPTION1_RETAIN_BLACK},
    {TYPE_PAGESETUP,      "embedded_profiles", "options3",   OPTION3_EMBEDDED_ICC},
    {TYPE_PAGESETUP,      "sixteen_bits",      "options3",   OPTION3_16BIT},
    {TYPE_PAGESETUP,      "film",              "options2",   OPTION2_SCREENPRINT},
    {TYPE_PAGESETUP,      "profile_target",    "job_flags",  JOB_ICC_TARGET},
    {TYPE_PAGESETUP,      "calibration_check", "options2",   OPTION2_CALCHECK_CHART},
    {TYPE_PAGESETUPPOOL,  "hot_folder",        "inputs",     INPUT_DROP_FOLDER},
    {TYPE_PAGESETUPPOOL,  "raw_port",          "inputs",     INPUT_TCP},
    {TYPE_PAGESETUPPOOL,  "smb_share",         "inputs",     INPUT_SAMBA},
    {TYPE_PAGESETUPPOOL,  "announce",          "inputs",     INPUT_BONJOUR},
    {TYPE_JOBTICKET,      "template",          "flags",      JOBTICKET_DRAXEL},
    {TYPE_JOBTICKET,      "template_only",     "flags",      JOBTICKET_DEFAULT},
    {TYPE_JOBTICKET,      "print_logo",        "options2",   OPTION2_LOGO},
    {TYPE_JOBTICKET,      "colour_management", "options2",   OPTION2_COLOUR_MANAGEMENT},
    {TYPE_JOBTICKET,      "black_point",       "options2",   OPTION2_BLACK_POINT},
    {TYPE_JOBTICKET,      "retain_black",      "options1",   OPTION1_RETAIN_BLACK},
    {TYPE_JOBTICKET,      "embedded_profiles", "options3",   OPTION3_EMBEDDED_ICC},
    {TYPE_JOBTICKET,      "calibration_check", "options2",   OPTION2_CALCHECK_CHART},
    {TYPE_PRINTER,        "status_monitor",    "flags",      PRINTER_STATUS_MONITOR},
    {TYPE_PRINTER,        "duplex_separator",  "flags",      PRINTER_EJECT_SHEET},
    {TYPE_SYSTEMSETTINGS, "status_pages",      "options",    SETTING_NO_WEBSERVER, on_off},
    {TYPE_SYSTEMSETTINGS, "asset_drop",        "options",    SETTING_NO_ASSET_DROP, on_off},
    {TYPE_SYSTEMSETTINGS, "job_figures",       "options",    SETTING_JOB_STATS},
    {TYPE_SYSTEMSETTINGS, "check_history",     "options",    SETTING_CALCHECK_HISTORY},
    {TYPE_SYSTEMSETTINGS, "log_prints",        "options",    SETTING_LOG_PRINTED_JOBS},
    {TYPE_SYSTEMSETTINGS, "unknown_files",     "options",    SETTING_PLOT_UNDETECTED, fail_print},
};
// clang-format on

unsigned wordOf(const QJsonObject& fields, const SWITCH& of)
{
    // Read as a double because toInt() falls back to 0 beyond the range of int, where a word with
    // its top bit set lies. A missing field counts as 0.
    return static_cast<unsigned>(fields[of.field].toDouble());
}

bool isInput(const SWITCH& of)
{
    // The mask alone doesn't decide, as a bit of the same value can stand in another word; the
    // field must fit the class too.
    const std::string_view field = of.field;
    return of.mask & INPUT_ALL &&
           (of.storage_class == TYPE_PAGESETUPPOOL ? field == "inputs"
                                                   : of.storage_class == TYPE_PAGESETUP && field == "options2");
}

std::string possibleValues(const SWITCH& of) { return joined(of.values, " | "); }

}  // namespace

bool setSwitch(unsigned storage_class, QJsonObject& fields, const std::string& name, const std::string& value)
{
    const auto found = std::ranges::find_if(
        switches, [&](const SWITCH& each) { return each.storage_class == storage_class && each.name == name; });
    if (found == std::end(switches)) return false;
    const auto number = static_cast<unsigned>(findChoice(found->values, value) - found->values.begin());
    if (number == found->values.size()) throw USAGEERROR(name + " can be " + possibleValues(*found));
    // Clears the bits of the mask and puts the number in their place, so the other switches in the
    // word survive. With mask 0x200 the shift is 9: number 1 turns 0x001 into 0x201, and number 0
    // turns it back.
    fields[found->field] = qint64{(wordOf(fields, *found) & ~found->mask) | number << std::countr_zero(found->mask)};
    return true;
}

std::vector<SWITCHSTATE> switchesOf(unsigned storage_class, const QJsonObject& fields)
{
    std::vector<SWITCHSTATE> states;
    for (const SWITCH& each : switches) {
        if (each.storage_class != storage_class) continue;
        const std::size_t number = (wordOf(fields, each) & each.mask) >> std::countr_zero(each.mask);
        // A number beyond the list is cut to the last position: a two-bit mask holding 3, with the
        // values off and on, gives min(3, 1) = 1, "on".
        states.push_back({each.name, each.values[std::min(number, each.values.size() - 1)], possibleValues(each),
                          isInput(each) && number != 0 ? each.mask : 0});
    }
    return states;
}

// Each open input gets "=off", so a table row that counts as an input must have "off" among its
// values, or setSwitch would refuse the assignment.
std::string whatCloses(const std::vector<SWITCHSTATE>& states)
{
    std::string closing;
    for (const SWITCHSTATE& each : states)
        if (each.input) closing += (closing.empty() ? "" : " ") + each.name + "=off";
    return closing;
}

std::vector<std::string> fieldsLike(unsigned storage_class, const std::string& typed)
{
    std::string error;
    // An empty object stands for an item with its usual values, whose JSON then supplies the field
    // names. If none can be made, the error is dropped and only the switch names are searched.
    const std::optional<PACKETITEM> usual = fromJson(storage_class, QJsonObject(), error, {});
    const QJsonObject fields = usual ? toJson(*usual, {.all_fields = true}).toObject() : QJsonObject();
    std::vector<std::string> names;
    for (const QString& name : fields.keys()) names.push_back(name.toStdString());
    for (const SWITCHSTATE& state : switchesOf(storage_class, fields)) names.push_back(state.name);
    std::erase_if(names, [&](const std::string& name) {
        return name.find(typed) == std::string::npos && !typed.starts_with(name);
    });
    return names;
}

bool hasField(unsigned storage_class, const std::string& name)
{
    // A name always resembles itself, so the search keeps it if it exists; the exact count then
    // rules out mere likenesses, as when "mirro" brings up mirror.
    return std::ranges::count(fieldsLike(storage_class, name), name) > 0;
}
