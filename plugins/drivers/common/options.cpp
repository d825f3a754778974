#include "plugins/drivers/common/options.h"

#include "kxlib/store/store.h"
#include "kxlib/usergui/settings.h"

namespace {

// A choice whose texts are made at run time has no count yet; the driver checks it against its table.
bool isOffered(int value, const DRIVEROPTION& option)
{
    return value >= 0 && (option.row.choices.empty() || std::size_t(value) < option.row.choices.size());
}

double decodeChoice(int value, const DRIVEROPTION& option)
{
    if (!isOffered(value, option)) {
        if (option.outside != DRIVEROPTION::AS_DEFAULT) return option.outside;
        value = option.row.value;
    }
    return option.codes.empty() ? value : option.codes[std::size_t(value)];
}

double keepWithin(double value, double lowest, double highest)
{
    return lowest < highest ? std::clamp(value, lowest, highest) : value;
}

double decode(const USERGUIGADGET* gadget, const DRIVEROPTION& option)
{
    if (!gadget && option.missing != DRIVEROPTION::AS_DEFAULT) return option.missing;
    const OPTIONROW& row = option.row;
    const int value = gadget ? gadget->value : row.value;
    switch (row.kind) {
    case UG_CHOICE: return decodeChoice(value, option);
    case UG_MULTINONEX: return value != 0;
    case UG_INTEGER: return keepWithin(value, row.minimum, row.maximum);
    case UG_FLOAT:
        return keepWithin(
            keepWithin(gadget ? gadget->float_value : row.float_value, row.float_minimum, row.float_maximum),
            option.lowest, option.highest);
    default: return 0;
    }
}

}  // namespace

SETTINGS decodeOptions(const USERGUI* options, std::span<const DRIVEROPTION> table)
{
    SETTINGS settings;
    for (const DRIVEROPTION& option : table)
        if (option.setting >= 0)
            settings.set(unsigned(option.setting), decode(KXUserGuiFindGadget(option.row.id, options), option));
    return settings;
}

SETTINGS decodeOptions(KXKEYTO<TYPE_USERGUI> stored, std::span<const DRIVEROPTION> table)
{
    const auto options = stored.isSet() ? KXGetDBFileUsingKey<TYPE_USERGUI>(stored) : std::nullopt;
    return decodeOptions(options ? &*options : nullptr, table);
}

USERGUI storedOrDefaultOptions(int item_id, const std::string& title, int version, std::span<const DRIVEROPTION> table)
{
    if (std::optional<USERGUI> stored = KXOutputDriverGetCustomData(item_id)) return std::move(*stored);
    USERGUI options{.title = title, .version = version};
    for (const DRIVEROPTION& option : table)
        if (!option.conditional) appendOption(options, option.row);
    return options;
}

const DRIVEROPTION& findOption(std::span<const DRIVEROPTION> table, int setting)
{
    return *std::ranges::find(table, setting, &DRIVEROPTION::setting);
}

unsigned optionId(std::span<const DRIVEROPTION> table, int setting)
{
    const auto option = std::ranges::find(table, setting, &DRIVEROPTION::setting);
    return option == table.end() ? 0 : option->row.id;
}
