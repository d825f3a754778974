// The reader of Artpro ink tables: header lines that name the groups of columns, a line of tabs, and a line for each
// ink.

#include "kxapp/colour_text.h"
#include "kxapp/colours.h"
#include "kxapp/swatch.h"
#include "kxlib/files/stream.h"
#include "kxlib/threads/guarded.h"

#include <filesystem>

using namespace colour_text;
using namespace SwatchImporter;

namespace {

using COLOURS = std::vector<KXCOMBOCOLOUR>;

constexpr std::string_view title = "Artpro Ink Table File v1.0";
constexpr std::size_t longest_first_line = 2047;

enum class GROUP { CMYK, RGB, LAB };

bool contains(std::string_view line, std::string_view keyword) { return line.find(keyword) != line.npos; }

// The words that rule a line out are tested first, so a line with both "#Colors" and "CMYK" names
// no group. Upper and lower case count as different, and a line yields one group at most.
std::optional<GROUP> groupOf(std::string_view header_line)
{
    for (const std::string_view other : {title, {"Name"}, {"#Colors"}, {"Height"}})
        if (contains(header_line, other)) return std::nullopt;
    if (contains(header_line, "CMYK")) return GROUP::CMYK;
    if (contains(header_line, "RGB")) return GROUP::RGB;
    if (contains(header_line, "LAB")) return GROUP::LAB;
    return std::nullopt;
}

// This takes so many words off the line, and returns them if all are numbers.
template <std::size_t Count> std::optional<std::array<double, Count>> takeNumbers(std::string_view& line)
{
    std::array<double, Count> numbers;
    bool complete = true;
    // The loop goes on after a bad word, because the next group must start at its own column. From
    // "10 x 30 40" all four words are taken, though the result is nothing.
    for (double& number : numbers) {
        const std::optional<double> read = decimal(takeWord(line));
        number = read.value_or(0);
        complete = complete && read;
    }
    return complete ? std::optional(numbers) : std::nullopt;
}

// A group stays empty if the table lacks it or if one of its values was no number.
struct INKVALUES {
    std::optional<std::array<double, 3>> lab, rgb;
    std::optional<std::array<double, 4>> cmyk;
};

// The first group present, in the order Lab, CMYK, RGB, makes the colour. The ones after it only
// add their device or display values to it, and without any group there is no colour.
std::optional<KXCOMBOCOLOUR> colourOf(const std::string& name, const INKVALUES& ink)
{
    std::optional<KXCOMBOCOLOUR> colour;
    if (ink.lab) {
        const auto [L, a, b] = *ink.lab;
        colour = getComboLAB(name, L, a, b);
    }
    if (ink.cmyk) {
        const auto [c, m, y, k] = *ink.cmyk;
        if (colour) {
            // The device value set next is encoded with 16 bits, so the colour has to be in that
            // form first.
            KXCOMBOCOLOUR_CC::ensure16bit(*colour);
            colour->device = KXColourUtil::encodeCMYK16bitFromPercent(c, m, y, k);
        } else {
            colour = getComboCMYKFromPercent(name, c, m, y, k, true);
        }
    }
    if (ink.rgb) {
        const auto channel = [&](int i) { return wholeNumber(ink.rgb->at(i), UINT16_MAX); };
        // As an addition to a colour the channels are used as they are. On their own they are
        // spread to 16 bits by 257, which takes 255 to 65535.
        if (colour) colour->display_rgb = KXColourUtil::encodeRGB(channel(0), channel(1), channel(2));
        else colour = getComboRGB(name, channel(0) * 257, channel(1) * 257, channel(2) * 257, true);
    }
    return colour;
}

// An ink's line holds its name, two numbers that mean nothing to us, and the values of each group.
std::optional<KXCOMBOCOLOUR> readInk(std::string_view line, const std::vector<GROUP>& groups)
{
    // The name is copied before the line is shortened, and it may contain spaces, since only a tab
    // ends it.
    const std::string name(line.substr(0, line.find('\t')));
    line.remove_prefix(name.size());
    if (!takeNumbers<2>(line)) return std::nullopt;
    INKVALUES ink;
    // The values stand in the order in which the header named their groups. A line that ends early
    // keeps the groups read so far.
    for (const GROUP group : groups) {
        if (line.empty()) break;
        switch (group) {
        case GROUP::CMYK: ink.cmyk = takeNumbers<4>(line); break;
        case GROUP::RGB: ink.rgb = takeNumbers<3>(line); break;
        case GROUP::LAB: ink.lab = takeNumbers<3>(line); break;
        }
    }
    return colourOf(name, ink);
}

// The result is the file at its start, or null if it is no ink table.
KXFILE openTable(const std::string& path)
{
    std::error_code error;
    // The error code keeps the check from throwing if the path cannot be examined. Directories are
    // ruled out here, because fopen can succeed on one.
    KXFILE file = std::filesystem::is_regular_file(path, error) ? KX_fopen(path, "r") : nullptr;
    if (!file) return nullptr;
    char bytes[longest_first_line];
    const std::string_view start(bytes, std::fread(bytes, 1, sizeof bytes, file.get()));
    // The title must stand in the first line. If the bytes read hold no line end, all of them are
    // searched.
    if (!contains(start.substr(0, start.find_first_of("\r\n")), title)) return nullptr;
    std::rewind(file.get());
    return file;
}

COLOURS readTable(const std::string& path)
{
    const KXFILE file = openTable(path);
    if (!file) return {};
    std::string line;
    std::vector<GROUP> groups;
    while (GetLineLevel2(file.get(), line)) {
        // Only a line made of tabs ends the header, and an empty line does not. In a file without
        // one, the first loop uses up all lines and no colours result.
        if (!line.empty() && line.find_first_not_of('\t') == line.npos) break;
        if (const auto group = groupOf(line)) groups.push_back(*group);
    }
    COLOURS colours;
    while (GetLineLevel2(file.get(), line))
        if (auto colour = readInk(line, groups)) colours.push_back(std::move(*colour));
    // After a read error the list may lack inks, so none are returned rather than a part.
    return std::ferror(file.get()) ? COLOURS() : colours;
}

class Artpro final : public SwatchimportPlugin {
public:
    std::string name() override { return "Artpro Ink Book"; }

    // Only the title is checked, so an accepted file may still yield no colours.
    bool canImport(const std::string& path, unsigned) override
    {
        return guarded(false, [&] { return openTable(path) != nullptr; });
    }

    COLOURS import(const std::string& path, bool, unsigned) override
    {
        return guarded(COLOURS(), [&] { return readTable(path); });
    }
};

}  // namespace

// If there is no memory the result is null, not an exception. Otherwise the caller gets the new
// object.
SwatchimportPlugin* kxSwatchimportPlugin() { return new (std::nothrow) Artpro; }
