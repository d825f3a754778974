#pragma once
// The options of a driver as one table: what clients see of them, and what the driver makes of a stored choice.

#include "kxlib/items/keys.h"
#include "kxlib/usergui/options.h"

#include <algorithm>
#include <array>
#include <climits>
#include <optional>
#include <span>
#include <stdexcept>
#include <vector>

// texts<"Off", "On">: the choices of an option, written where they are used.
template <std::size_t Size> struct CHOICETEXT {
    char text[Size] = {};
    consteval CHOICETEXT(const char (&from)[Size]) { std::copy_n(from, Size, text); }
};
template <CHOICETEXT... Texts> constexpr const char* texts[] = {Texts.text...};

// The names of a table's rows, as choices.
template <class Row, std::size_t Count> constexpr std::array<const char*, Count> namesOf(const Row (&table)[Count])
{
    std::array<const char*, Count> names{};
    for (std::size_t i = 0; i < Count; ++i) names[i] = table[i].name;
    return names;
}

// The number of a family's setting, which `SETTINGS` has room for: a table with a larger one doesn't compile.
inline constexpr int MOST_SETTINGS = 96;
constexpr int checkedSetting(int setting)
{
    if (setting >= MOST_SETTINGS) throw std::out_of_range("a driver has too many settings");
    return setting;
}

struct DRIVEROPTION {
    static constexpr int AS_DEFAULT = INT_MIN;
    OPTIONROW row;
    int setting = -1;                          // where the decoded value goes, a number of the family's; -1: nowhere
    int missing = AS_DEFAULT;                  // decoded value without a gadget; else that of the default
    int outside = AS_DEFAULT;                  // and for a stored choice that the table lacks
    std::span<const std::uint8_t> codes = {};  // the printer's code for each choice; else the choice itself
    double lowest = 0, highest = 0;            // what the printer takes where that is less than what clients may enter
    bool conditional = false;                  // made by the driver's refresh only

    constexpr DRIVEROPTION at(int position) const
    {
        auto o = *this;
        o.row.position = position;
        return o;
    }
    constexpr DRIVEROPTION coded(std::span<const std::uint8_t> list, int otherwise) const
    {
        auto o = *this;
        o.codes = list;
        o.missing = o.outside = otherwise;
        return o;
    }
    constexpr DRIVEROPTION otherwise(int value) const
    {
        auto o = *this;
        o.outside = value;
        return o;
    }
    constexpr DRIVEROPTION within(double low, double high) const
    {
        auto o = *this;
        o.lowest = low;
        o.highest = high;
        return o;
    }
    constexpr DRIVEROPTION onDemand() const
    {
        auto o = *this;
        o.conditional = true;
        return o;
    }
};
constexpr DRIVEROPTION choice(unsigned id, const char* label, std::span<const char* const> choices, int value,
                              int setting = -1, USERGUIDISPLAY display = UGD_NONE)
{
    return {
        .row = {.kind = UG_CHOICE, .id = id, .label = label, .choices = choices, .value = value, .display = display},
        .setting = checkedSetting(setting)};
}
constexpr DRIVEROPTION integer(unsigned id, const char* label, int minimum, int maximum, int value, int setting = -1,
                               USERGUIDISPLAY display = UGD_NONE)
{
    return {.row = {.kind = UG_INTEGER,
                    .id = id,
                    .label = label,
                    .value = value,
                    .display = display,
                    .minimum = minimum,
                    .maximum = maximum},
            .setting = checkedSetting(setting)};
}
constexpr DRIVEROPTION decimal(unsigned id, const char* label, double minimum, double maximum, double value,
                               int setting = -1, USERGUIDISPLAY display = UGD_NONE, const char* unit = "")
{
    return {.row = {.kind = UG_FLOAT,
                    .id = id,
                    .label = label,
                    .display = display,
                    .float_value = value,
                    .float_minimum = minimum,
                    .float_maximum = maximum,
                    .unit = unit},
            .setting = checkedSetting(setting)};
}
constexpr DRIVEROPTION box(unsigned id, std::span<const char* const> caption, int value, int setting = -1,
                           USERGUIDISPLAY display = UGD_NONE)
{
    return {.row = {.kind = UG_MULTINONEX, .id = id, .choices = caption, .value = value, .display = display},
            .setting = checkedSetting(setting)};
}
constexpr DRIVEROPTION separator(unsigned id) { return {.row = {.kind = UG_SEPARATOR, .id = id}}; }

// The decoded options, by the family's numbers. What a driver has no option for is 0.
class SETTINGS {
public:
    int operator[](unsigned setting) const { return int(values_.at(setting)); }
    double number(unsigned setting) const { return values_.at(setting); }
    void set(unsigned setting, double value) { values_.at(setting) = value; }

private:
    std::array<double, MOST_SETTINGS> values_{};
};

// Without options: what a driver does when none were ever stored.
SETTINGS decodeOptions(const USERGUI* options, std::span<const DRIVEROPTION> table);
SETTINGS decodeOptions(KXKEYTO<TYPE_USERGUI> stored, std::span<const DRIVEROPTION> table);

// What is stored for an item, else the defaults of the table.
USERGUI storedOrDefaultOptions(int item_id, const std::string& title, int version, std::span<const DRIVEROPTION> table);
const DRIVEROPTION& findOption(std::span<const DRIVEROPTION> table, int setting);  // which must be there
unsigned optionId(std::span<const DRIVEROPTION> table, int setting);  // 0 when the table has no such option
