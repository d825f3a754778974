/*
 * Translates between the units that users type and the ones that fields are stored in, and speaks
 * up where a number is likely to be misread. One table ties field names to their kind of measure:
 * parsing looks a field up in it, while listings, comparisons and hints walk through its rows. The
 * checks throw a USAGEERROR, the hints just write to stderr. Typed values such as "60cm" are texts
 * until withoutUnits has made numbers of them, and a text reads as 0 wherever a number is
 * expected, so it matters on which side of that step a function is called.
 */
#include "programs/kxclient/measures.h"

#include "kxlib/colour/colourspace.h"
#include "kxlib/items/json.h"
#include "kxlib/items/setup.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/switches.h"

#include <QJsonArray>
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdio>
#include <functional>
#include <iterator>
#include <unistd.h>

namespace {

// A kind of quantity with the units that may be typed for it. Entries of `others` that aren't
// filled in have a null name, which has to be tested before it is compared.
struct MEASURE {
    const char* unit;
    struct {
        const char* name;
        double in_one;  // how many of them are one of the field's own unit
    } others[4];        // the first one is what users have in mind
    const char* example;
};
// The first unit of each is the one that messages and suggested commands are written in. A
// duration of 30 days is stored as 30 / (1 / 86400) = 2592000 seconds. The angle's unit has an
// empty name, not a null one, so that assignmentOf writes a bare number, as in rotation_angle=30.
constexpr MEASURE length{"inches", {{"mm", 25.4}, {"cm", 2.54}, {"m", 0.0254}, {"in", 1}}, "600mm, 60cm or 23.62in"},
    scale{"times", {{"%", 100}}, "150% or 1.5"}, duration{"seconds", {{"days", 1.0 / 86400}}, "30days"},
    angle{"degrees", {{"", 1}}, "30"};

// Rows refer to the constants above, and other code tells the kinds apart by address, as in
// `&row.measure == &scale`; a copy of a measure in a row would fail these tests.
constexpr struct {
    const char* field;
    const MEASURE& measure;
    const char* partner = nullptr;  // when both are set, and differ, pages are stretched
} measured[] = {
    {"image_x", length},
    {"image_y", length},
    {"image_width", length},
    {"image_height", length},
    {"crop_left", length},
    {"crop_top", length},
    {"crop_right", length},
    {"crop_bottom", length},
    {"sheet_width", length},
    {"sheet_height", length},
    {"supply_length", length},
    {"x_scale", scale, "y_scale"},
    {"y_scale", scale, "x_scale"},
    {"log_keep_time", duration},
    {"x", length},  // of logos and of frames in templates, as the next ones
    {"y", length},
    {"width", length},
    {"height", length},
};

// Null for a field without a measure. The name has to match as a whole, so "x" doesn't find
// "x_scale".
const MEASURE* measureOf(const std::string& field)
{
    const auto found = std::ranges::find_if(measured, [&](const auto& row) { return field == row.field; });
    return found == std::end(measured) ? nullptr : &found->measure;
}

// "60cm" in the field's own unit; `text` itself if it is no such measure.
QJsonValue valueOf(const MEASURE& measure, const std::string& text)
{
    const char* const end = text.data() + text.size();
    double value = 0;
    // Takes a point for decimals whatever the locale is. Of "60,5cm" it reads 60, then ",5cm"
    // matches no unit, and the text goes back whole instead of as a wrong number.
    const auto [rest, error] = std::from_chars(text.data(), end, value);
    if (error != std::errc()) return text.c_str();
    // Blanks may stand between number and unit, as in "60 cm". After a bare number the unit is
    // empty, which matches no length, scale or duration, so that the text is returned as it was.
    const char* const unit = std::find_if(rest, end, [](char sign) { return sign != ' '; });
    // Divides, since the factor says how many of the typed unit make one stored unit: "60cm"
    // becomes 60 / 2.54 = 23.62 inches.
    for (const auto& other : measure.others)
        if (other.name && std::string_view(unit, end) == other.name) return value / other.in_one;
    return text.c_str();
}

// Read at the end of tellWhatFieldsMean: rotation_angle=30 brings a hint there as long as rotation
// is anything but free.
constexpr struct {
    const char *field, *name, *value;  // the field counts only while the switch of that name has this value
} switched[] = {
    {"tcp_port", "raw_port", "on"},
    {"rotation_angle", "rotation", "free"},
    {"logo", "print_logo", "on"},
};

// Compared with the whole assignment as it was typed, so another value, or another spelling of the
// same one, brings no hint.
constexpr struct {
    const char *assignment, *meaning;
} explained[] = {
    {"nesting=on", "Pages and copies lie one under the other then, never side by side; for that see \"Several on one "
                   "sheet\" in docs/printing.md"},
    {"rotation=auto", "On a roll, lying pages are turned upright then, and take more of it; rotation=sheet turns only "
                      "those that are too wide"},
    {"trim=on", "Blank margins are left out; crop marks and bleed are still printed: see \"Without the bleed\" in "
                "docs/printing.md"},
    {"duplex=on",
     "Where computers print to it already, add it there anew: else the second of several copies may begin on "
     "the back of the first"},
    {"announce=on", "Printers are announced only while avahi-daemon runs on the server"},
    {"smb_share=on", "Windows finds it once Samba has the installation's new lib/smb.conf: see \"Share a printer with "
                     "Windows\" in docs/network.md"},
};

// Gives both units, as "23.62205 inches, 600 mm" for 23.622047. Seven digits are few enough to
// hide what rounding leaves behind the 600.
std::string measureText(double value, const MEASURE& measure)
{
    char text[100];
    std::snprintf(text, sizeof text, "%.7g %s, %.7g %s", value, measure.unit, value * measure.others[0].in_one,
                  measure.others[0].name);
    return text;
}

using ISASSIGNED = std::function<bool(const std::string& field)>;

// The "=" is part of the comparison, or else "x" would count as assigned by "x_scale=2". The
// returned function holds a view of the assignments, not the strings themselves, so they have to
// outlive it.
ISASSIGNED isAssignedIn(std::span<const std::string> assignments)
{
    return [=](const std::string& field) {
        return std::ranges::any_of(assignments, [&](const std::string& each) { return each.starts_with(field + '='); });
    };
}

void tellOfStretching(const DBASEFILEINFO& item, const QJsonObject& fields, const ISASSIGNED& isAssigned)
{
    const double width = fields["image_width"].toDouble(), height = fields["image_height"].toDouble();
    // One size alone keeps a page's shape, so there is something to tell only if both are set, and
    // only if this command assigned at least one of them.
    if (!(width > 0 && height > 0) || (!isAssigned("image_width") && !isAssigned("image_height"))) return;
    // Suggests to clear the size that the user didn't just type; if both were typed, the height.
    const char* const unwanted = isAssigned("image_width") ? "image_height" : "image_width";
    std::fprintf(
        stderr,
        "Pages of another shape are stretched to %.7g x %.7g mm. To keep their shape: `bin/kxclient set %s %s %s=0`\n",
        width * length.others[0].in_one, height * length.others[0].in_one, classWord(item.storage_class).c_str(),
        shellWord(item.name).c_str(), unwanted);
    // A square is left out, as turning a page wouldn't make it fit any better.
    for (const SWITCHSTATE& state : switchesOf(item.storage_class, fields))
        if (state.name == "rotation" && state.value != "fit" && width != height)
            std::fprintf(stderr, "To turn those that only lie the other way: bin/kxclient set %s %s rotation=fit\n",
                         classWord(item.storage_class).c_str(), shellWord(item.name).c_str());
}

// Whoever wants a part of an enlarged page measures its place on the print.
void tellOfCrop(const QJsonObject& fields, const ISASSIGNED& isAssigned)
{
    // Used for the sizes below as well: it just tests whether a field is above 0.
    const auto isCropped = [&](const char* field) { return fields[field].toDouble() > 0; };
    const auto concerns = [&](const auto& names) { return std::ranges::any_of(names, isAssigned); };
    constexpr const char *crops[] = {"crop_left", "crop_top", "crop_right", "crop_bottom"},
                         *sizes[] = {"image_width", "image_height"};
    if (std::ranges::any_of(crops, isCropped) && std::ranges::any_of(sizes, isCropped) &&
        (concerns(crops) || concerns(sizes)))
        std::fputs("Crops are measured on the page in its own size, and what they leave gets the image_width or "
                   "image_height. To measure them on the print, enlarge by x_scale and y_scale instead\n",
                   stderr);
}

// Most jobs fail then. But films, and pages without colour management, don't go through the profile.
void tellOfProfile(const DBASEFILEINFO& item, const QJsonObject& fields, const ISASSIGNED& isAssigned)
{
    const int colourspace = fields["colourspace"].toInt();
    const std::string profile = fields["output_profile"].toString().toStdString();
    // An output_profile in the same command, even an empty one, silences the hint.
    if (!isAssigned("colourspace") || isAssigned("output_profile") || profile.empty()) return;
    if (colourspace == CS_BLACK || colourspace == CS_GREY)
        std::fprintf(stderr,
                     "It still has the profile %s. If that isn't for black alone: `bin/kxclient set %s %s "
                     "output_profile=`\n",
                     plain(profile).c_str(), classWord(item.storage_class).c_str(), shellWord(item.name).c_str());
}

// The width of a media set-up's sheet is the roll's without the height. With another driver the server forgets it.
void tellOfSheet(const DBASEFILEINFO& item, const QJsonObject& fields, const ISASSIGNED& isAssigned)
{
    const bool has_other_driver = item.storage_class == TYPE_MEDIASETUP && isAssigned("driver_file_name");
    if (!isAssigned("sheet_width") && !isAssigned("sheet_height") && !has_other_driver) return;
    const double width = fields["sheet_width"].toDouble() * 25.4, height = fields["sheet_height"].toDouble() * 25.4;
    const bool is_on_roll = !(fields["cut_sheet_width"].toDouble() > 0);
    // At most one of these is told. Both sides describe a sheet that pages share, a width alone
    // describes a roll, and the last case is reached on a roll only when no width is left.
    if (width > 0 && height > 0)
        std::fprintf(stderr, "Pages that share a sheet get one of %.0f x %.0f mm, and the roll's width isn't known\n",
                     width, height);
    else if (width > 0 && is_on_roll)
        std::fprintf(stderr,
                     "On this paper, the roll is taken to be %.0f mm wide: a wider page is turned if it fits then\n",
                     width);
    else if (has_other_driver && is_on_roll)
        std::fprintf(stderr,
                     "The roll's width isn't known now; to tell it: bin/kxclient set media %s sheet_width=610mm\n",
                     shellWord(item.name).c_str());
}

// As JSON, a page set-up can be read by the field names of the tables above, and compared field by
// field.
QJsonObject fieldsOf(const PAGESETUP& pagesetup)
{
    return toJson(PACKETITEM::make<TYPE_PAGESETUP>(pagesetup), {.all_fields = true}).toObject();
}

// A missing count, 0 or less stands for one copy, so set-ups with 0 and 1 don't differ in
// lookUnlike.
int copiesOf(const QJsonObject& pagesetup) { return std::max(pagesetup["copies"].toInt(), 1); }

std::string assignmentOf(const char* field, const MEASURE& measure, double value)
{
    char text[100];
    std::snprintf(text, sizeof text, " %s=%.7g%s", field, value * measure.others[0].in_one, measure.others[0].name);
    return text;
}

}  // namespace

std::string exampleFor(const std::string& field)
{
    // The prefix covers intent_rgb, too.
    if (field.starts_with("intent")) return "0 for perceptual, 1 relative, 2 saturation, 3 absolute";
    const MEASURE* const measure = measureOf(field);
    return measure ? measure->example : "";
}

// Goes down through lists and objects, so that measures inside frames of a template are found as
// well. Numbers are left alone, hence a second pass changes nothing.
QJsonValue withoutUnits(const QJsonValue& json)
{
    if (json.isArray()) {
        QJsonArray list;
        for (const QJsonValue& each : json.toArray()) list.append(withoutUnits(each));
        return list;
    }
    if (!json.isObject()) return json;
    QJsonObject fields = json.toObject();
    for (auto field = fields.begin(); field != fields.end(); ++field) {
        const MEASURE* const measure = measureOf(field.key().toStdString());
        const QJsonValue value = field.value();
        // What isn't a text under a measured name may still be an object or a list, whose own
        // fields are converted then.
        if (measure && value.isString()) field.value() = valueOf(*measure, value.toString().toStdString());
        else field.value() = withoutUnits(value);
    }
    return fields;
}

// Needs the fields as typed, before withoutUnits: converted, "2500%" would be 25 and be refused.
// For x_scale=200 the message offers x_scale=200% and, for those who mean it, x_scale=20000%.
void checkScale(const QJsonObject& fields, const std::string& assignment)
{
    constexpr double largest_usual = 20;  // for a drawing of 1:20
    const std::string field = assignment.substr(0, assignment.find('='));
    const double times = fields[field.c_str()].toDouble();  // 0 for "200%", which is still a text
    if (measureOf(field) == &scale && times > largest_usual && ::isatty(STDERR_FILENO))
        throw USAGEERROR(assignment + " is " + measureText(times, scale) + ". Type " + assignment + "%, or" +
                         assignmentOf(field.c_str(), scale, times));
}

void checkSizes(const QJsonObject& fields, std::span<const std::string> assignments)
{
    // Whoever assigns the first of a pair and not the second gets the second from the page set-up,
    // perhaps without knowing.
    constexpr std::pair<const char*, const char*> count_together[] = {
        {"x_scale", "y_scale"},          {"y_scale", "x_scale"},     {"image_width", "image_height"},
        {"image_height", "image_width"}, {"x_scale", "image_width"}, {"x_scale", "image_height"}};
    const ISASSIGNED isAssigned = isAssignedIn(assignments);
    for (const std::string& each : assignments) {
        const std::string field = each.substr(0, each.find('='));
        // A length that ends in a digit has no unit. 0 is let through, being the same in all of
        // them.
        if (measureOf(field) == &length && std::isdigit(each.back()) && fields[field.c_str()].toDouble() != 0)
            throw USAGEERROR(each + " needs a unit, such as " + each + "mm or " + each + "in");
    }
    for (const auto& [chosen, other] : count_together) {
        const double value = fields[chosen].toDouble(), stored = fields[other].toDouble();
        const MEASURE& measure = *measureOf(other);
        // Scales have to agree, while sizes clash only if both are above 0. With 20 inches stored
        // as image_height, image_width=600mm is refused, and the message suggests
        // image_height=0mm; x_scale=200% beside a y_scale of 1 gets y_scale=200% suggested.
        const bool spoils = &measure == &scale ? stored != value : stored > 0 && value > 0;
        if (isAssigned(chosen) && !isAssigned(other) && spoils)
            throw USAGEERROR("Also type" + assignmentOf(other, measure, &measure == &scale ? value : 0) +
                             ", or the page set-up's" + assignmentOf(other, measure, stored) + " counts, too");
    }
    for (const SWITCHSTATE& state : switchesOf(TYPE_PAGESETUP, fields))
        if (state.name == "rotation" && state.value != "free" && isAssigned("rotation_angle"))
            throw USAGEERROR("Also type rotation=free, or the page isn't turned by that angle");
    // The refusals above hold for scripts as well; this hint is for a terminal.
    if (::isatty(STDERR_FILENO)) tellOfCrop(fields, isAssigned);
}

void listMeasures(const QJsonObject& pagesetup)
{
    std::printf("%-20s %d\n", "copies", copiesOf(pagesetup));
    for (const auto& row : measured) {
        // The table also has fields that a page set-up may lack; these are left out rather than
        // shown as 0.
        if (!pagesetup.contains(row.field)) continue;
        const auto& unit = row.measure.others[0];
        std::printf("%-20s %.7g%s\n", row.field, pagesetup[row.field].toDouble() * unit.in_one, unit.name);
    }
}

// Something is lost if it differs from the usual value in the first set-up and is usual in the
// second. If both have a value of their own, such as 600mm and 500mm, nothing is reported.
std::string lookLost(const PAGESETUP& from_setup, const PAGESETUP& to_setup)
{
    const QJsonObject from = fieldsOf(from_setup), to = fieldsOf(to_setup);
    std::string lost;
    for (const auto& row : measured) {
        // A scale is usual at 1 as well as at 0; a length of 1 inch is a real length.
        const auto isUsual = [&](double value) { return value == 0 || (value == 1 && &row.measure == &scale); };
        const double value = from[row.field].toDouble();
        if (isUsual(value) || !isUsual(to[row.field].toDouble())) continue;
        lost += assignmentOf(row.field, row.measure, value);
    }
    constexpr const char* names[] = {"duplex", "rotation", "mirror", "negative", "trim"};
    // The three lists are compared by index below, which relies on switchesOf giving the same
    // switches in the same order for one type. The last one comes from a default page set-up and
    // shows what is usual.
    const std::vector<SWITCHSTATE> states = switchesOf(TYPE_PAGESETUP, from), others = switchesOf(TYPE_PAGESETUP, to),
                                   usual = switchesOf(TYPE_PAGESETUP, fieldsOf({}));
    for (std::size_t i = 0; i < states.size(); ++i) {
        const auto& [name, value, possible, input] = states[i];
        if (std::ranges::count(names, name) == 0 || value == usual[i].value || others[i].value != usual[i].value)
            continue;
        lost += ' ' + name + '=' + value;
        // rotation=free says little without its angle, which has no row in the table.
        if (value == "free") lost += assignmentOf("rotation_angle", angle, from["rotation_angle"].toDouble());
    }
    return lost;
}

// Unlike lookLost, it reports each difference with this set-up's value, also a usual one: "
// image_width=0mm" is needed to undo a width that the other set-up has.
std::string lookUnlike(const PAGESETUP& its_setup, const PAGESETUP& other_setup)
{
    const QJsonObject pagesetup = fieldsOf(its_setup), other = fieldsOf(other_setup);
    std::string own;
    const std::vector<SWITCHSTATE> states = switchesOf(TYPE_PAGESETUP, pagesetup),
                                   others = switchesOf(TYPE_PAGESETUP, other);
    for (std::size_t i = 0; i < states.size(); ++i)
        if (states[i].value != others[i].value) own += ' ' + states[i].name + '=' + states[i].value;
    if (copiesOf(pagesetup) != copiesOf(other)) own += " copies=" + std::to_string(copiesOf(pagesetup));
    const auto isUnlike = [&](const char* field) { return pagesetup[field].toDouble() != other[field].toDouble(); };
    // If only x_scale differs, 1.5 against 1, both are written: " x_scale=150% y_scale=100%".
    for (const auto& row : measured)
        if (isUnlike(row.field) || (row.partner && isUnlike(row.partner)))  // `print` takes both scales or none
            own += assignmentOf(row.field, row.measure, pagesetup[row.field].toDouble());
    if (isUnlike("rotation_angle"))
        own += assignmentOf("rotation_angle", angle, pagesetup["rotation_angle"].toDouble());
    return own;
}

void tellWhatFieldsMean(const DBASEFILEINFO& item, const QJsonObject& fields, std::span<const std::string> assignments)
{
    if (!::isatty(STDERR_FILENO)) return;
    // stdout may be buffered while stderr isn't; without this, hints could appear before the
    // output they refer to.
    std::fflush(stdout);
    const ISASSIGNED isAssigned = isAssignedIn(assignments);
    for (const auto& row : measured) {
        const double value = fields[row.field].toDouble();
        if (!isAssigned(row.field) || value == 0) continue;  // 0 stands for the usual value
        std::fprintf(stderr, "%s is now %s\n", row.field, measureText(value, row.measure).c_str());
        const double other = row.partner ? fields[row.partner].toDouble() : 0;
        // Covers the scale that was left as it was: after x_scale=2 beside a y_scale of 1, pages
        // change their shape.
        if (other > 0 && other != value && !isAssigned(row.partner))
            std::fprintf(stderr, "%s is still %s, so pages are stretched\n", row.partner,
                         measureText(other, row.measure).c_str());
    }
    tellOfStretching(item, fields, isAssigned);
    tellOfCrop(fields, isAssigned);
    if (isAssigned("intent") && !isAssigned("intent_rgb"))
        std::fprintf(stderr,
                     "intent is for CMYK colours; for RGB ones, such as photographs, intent_rgb counts. It is %d\n",
                     fields["intent_rgb"].toInt());
    tellOfProfile(item, fields, isAssigned);
    tellOfSheet(item, fields, isAssigned);
    for (const auto& [assignment, meaning] : explained)
        if (std::ranges::count(assignments, assignment) > 0) std::fprintf(stderr, "%s\n", meaning);
    // Runs over the switches as they stand after the assignment, so a switch set in the same
    // command counts already. A field that was cleared to null or 0 needs no switch and gets no
    // hint.
    for (const SWITCHSTATE& state : switchesOf(item.storage_class, fields))
        for (const auto& row : switched)
            if (state.name == row.name && state.value != row.value && isAssigned(row.field) &&
                !fields[row.field].isNull() && fields[row.field] != QJsonValue(0))
                std::fprintf(stderr, "%s has no effect without %s=%s\n", row.field, row.name, row.value);
}
