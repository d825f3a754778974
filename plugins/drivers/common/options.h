#pragma once
// The options of a driver as one table: what clients see of them, and what the driver makes of a stored choice.
//
// A family of drivers numbers its settings with an enum that ends with SETTING_COUNT, and names these types after it:
//     using DRIVEROPTION = OPTIONOF<SETTING>;
//     using SETTINGS = SETTINGSOF<SETTING>;

#include "kxlib/colour/colourspace.h"
#include "kxlib/items/keys.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

// texts<"Off", "On">: the choices of an option, written where they are used.
template <std::size_t Size> struct CHOICETEXT {
    char text[Size] = {};
    consteval CHOICETEXT(const char (&from)[Size]) { std::copy_n(from, Size, text); }
};
template <CHOICETEXT... Texts> constexpr const char* texts[] = {Texts.text...};

// namesIn<table>: the names of its rows, as choices.
template <const auto& Table>
inline constexpr auto namesIn = [] {
    std::array<const char*, std::size(Table)> names{};
    std::ranges::transform(Table, names.begin(), [](const auto& row) { return row.name; });
    return names;
}();
// The same for a table that is known at run time only.
template <class Row> std::vector<const char*> namesOf(std::span<const Row> table)
{
    std::vector<const char*> names;
    for (const Row& row : table) names.push_back(row.name);
    return names;
}

// What a setting gets from a stored option. The two values are those of the setting: the printer's codes where the
// option has codes, else numbers of choices.
struct DECODING {
    std::optional<int> missing = {};           // without a gadget; else the value of the default
    std::optional<int> outside = {};           // for a stored choice that the table lacks; else the same
    std::span<const std::uint8_t> codes = {};  // the printer's code for each choice
    double lowest = 0, highest = 0;            // what the printer takes where that is less than what clients may enter
};

enum class NOSETTING {};  // of an option that no setting is decoded from
template <class Setting> struct OPTIONOF {
    using SETTING = Setting;

    OPTIONROW row;
    std::optional<Setting> setting = {};  // where the decoded value goes
    DECODING decoding = {};
    bool conditional = false;  // made by the driver's refresh only

    constexpr OPTIONOF at(int position) const
    {
        auto o = *this;
        o.row.position = position;
        return o;
    }
    constexpr OPTIONOF coded(std::span<const std::uint8_t> list, int otherwise) const
    {
        auto o = *this;
        o.decoding.codes = list;
        o.decoding.missing = o.decoding.outside = otherwise;
        return o;
    }
    constexpr OPTIONOF otherwise(int value) const
    {
        auto o = *this;
        o.decoding.outside = value;
        return o;
    }
    constexpr OPTIONOF unstored(int value) const
    {
        auto o = *this;
        o.decoding.missing = value;
        return o;
    }
    constexpr OPTIONOF within(double low, double high) const
    {
        auto o = *this;
        o.decoding.lowest = low;
        o.decoding.highest = high;
        return o;
    }
    constexpr OPTIONOF onDemand() const
    {
        auto o = *this;
        o.conditional = true;
        return o;
    }

    template <class Other>
    requires std::is_same_v<Setting, NOSETTING>
    constexpr operator OPTIONOF<Other>() const { return {row, {}, decoding, conditional}; }
};
template <class Setting = NOSETTING>
constexpr OPTIONOF<Setting> choice(unsigned id, const char* label, std::span<const char* const> choices, int value,
                                   Setting setting = {}, USERGUIDISPLAY display = UGD_NONE)
{
    return {
        .row = {.kind = UG_CHOICE, .id = id, .label = label, .choices = choices, .value = value, .display = display},
        .setting = setting};
}
template <class Setting = NOSETTING>
constexpr OPTIONOF<Setting> integer(unsigned id, const char* label, int minimum, int maximum, int value,
                                    Setting setting = {}, USERGUIDISPLAY display = UGD_NONE)
{
    return {.row = {.kind = UG_INTEGER,
                    .id = id,
                    .label = label,
                    .value = value,
                    .display = display,
                    .minimum = minimum,
                    .maximum = maximum},
            .setting = setting};
}
template <class Setting = NOSETTING>
constexpr OPTIONOF<Setting> decimal(unsigned id, const char* label, double minimum, double maximum, double value,
                                    Setting setting = {}, USERGUIDISPLAY display = UGD_NONE, const char* unit = "")
{
    return {.row = {.kind = UG_FLOAT,
                    .id = id,
                    .label = label,
                    .display = display,
                    .float_value = value,
                    .float_minimum = minimum,
                    .float_maximum = maximum,
                    .unit = unit},
            .setting = setting};
}
template <class Setting = NOSETTING>
constexpr OPTIONOF<Setting> box(unsigned id, std::span<const char* const> caption, int value, Setting setting = {},
                                USERGUIDISPLAY display = UGD_NONE)
{
    return {.row = {.kind = UG_MULTINONEX, .id = id, .choices = caption, .value = value, .display = display},
            .setting = setting};
}
constexpr OPTIONOF<NOSETTING> separator(unsigned id) { return {.row = {.kind = UG_SEPARATOR, .id = id}}; }

// The decoded options. What a driver has no option for is 0.
template <class Setting> class SETTINGSOF {
public:
    int operator[](Setting setting) const { return int(values_[setting]); }
    double number(Setting setting) const { return values_[setting]; }
    void set(Setting setting, double value) { values_[setting] = value; }

private:
    std::array<double, Setting::SETTING_COUNT> values_{};
};

// A table below is an array of a family's options, or a span of them.
template <class Table> using SETTINGIN = typename std::ranges::range_value_t<Table>::SETTING;

// Null without such an option.
template <class Table> constexpr auto optionOf(const Table& table, SETTINGIN<Table> setting)
{
    const auto option = std::ranges::find(table, setting, [](const auto& o) { return o.setting; });
    return option == std::ranges::end(table) ? nullptr : &*option;
}
template <class Table> constexpr unsigned optionId(const Table& table, SETTINGIN<Table> setting)
{
    const auto* const option = optionOf(table, setting);
    return option ? option->row.id : 0;  // 0: the table has no such option
}
// An option that must be there. Of a constant table the answer is a constant, so a missing option doesn't compile; an
// engine, which meets its table at run time, has it checked where the printer is described.
template <class Table> constexpr const auto& findOption(const Table& table, SETTINGIN<Table> setting)
{
    return *optionOf(table, setting);
}

template <class Table> constexpr bool everyIdIsUnique(const Table& table)
{
    const auto id = [](const auto& option) { return option.row.id; };
    return std::ranges::all_of(table, [&](const auto& o) { return std::ranges::count(table, o.row.id, id) == 1; });
}

// What users have chosen, by its key in the store or as a client edits it. Null: nothing was ever stored.
class USEROPTIONS {
public:
    USEROPTIONS(KXKEYTO<TYPE_USERGUI> stored);
    USEROPTIONS(const USERGUI* options) : options_(std::shared_ptr<void>(), options) {}
    operator const USERGUI*() const { return options_.get(); }

private:
    std::shared_ptr<const USERGUI> options_;
};

double decodeOption(const USERGUI* options, const OPTIONROW& row, const DECODING& decoding);
template <class Table> SETTINGSOF<SETTINGIN<Table>> decodeOptions(const USEROPTIONS& options, const Table& table)
{
    SETTINGSOF<SETTINGIN<Table>> settings;
    for (const auto& option : table)
        if (option.setting) settings.set(*option.setting, decodeOption(options, option.row, option.decoding));
    return settings;
}

// What is stored for an item, else the defaults of the table.
template <class Table>
USERGUI storedOrDefaultOptions(int item_id, const std::string& title, int version, const Table& table)
{
    if (std::optional<USERGUI> stored = KXOutputDriverGetCustomData(item_id)) return std::move(*stored);
    USERGUI options{.title = title, .version = version};
    for (const auto& option : table)
        if (!option.conditional) appendOption(options, option.row);
    return options;
}

// For an option that others can rule out, such as borderless printing: while they do, it can't be switched on. If it
// was on before, it stays so, and counts again after that. Called before an item's options are stored.
void refuseToSwitchOn(int item_id, USERGUI& options, unsigned id);

// The colour space of the media set-up whose options these are; `otherwise` while there is none. Empty after logging.
std::optional<SERVER_COLOURSPACE> colourspaceOfMedia(int media_id, SERVER_COLOURSPACE otherwise);

// The editor goes on behind an option that must be there; false after logging.
bool goBehind(OPTIONEDITOR& editor, unsigned anchor);
