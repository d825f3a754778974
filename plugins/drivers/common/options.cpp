/*
 * Turns stored option gadgets into the numbers that a driver's settings take. The header's
 * decodeOptions calls decodeOption for each row that has a setting; that finds the gadget, falls
 * back to defaults and brings stray values into range. The remaining functions help around this:
 * they load the options, guard them before storing, and look up a colour space or an editor
 * position.
 */
#include "plugins/drivers/common/options.h"

#include "kxlib/items/setup.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"

namespace {

// A choice whose texts are made at run time has no count yet; the driver checks it against its table.
bool isOffered(int value, const OPTIONROW& row)
{
    return value >= 0 && (row.choices.empty() || std::size_t(value) < row.choices.size());
}

double decodeChoice(int value, const OPTIONROW& row, const DECODING& decoding)
{
    if (!isOffered(value, row)) {
        if (decoding.outside) return *decoding.outside;
        // The default is a choice too, so it still goes through the codes, while `outside` is
        // returned as it is. With two choices, codes {5, 9} and default 1, a stored 7 gives 9.
        value = row.value;
    }
    return decoding.codes.empty() ? value : decoding.codes[std::size_t(value)];
}

double keepWithin(double value, double lowest, double highest)
{
    // Equal bounds, such as the 0 and 0 of a plain DECODING, mean no limit.
    return lowest < highest ? std::clamp(value, lowest, highest) : value;
}

}  // namespace

double decodeOption(const USERGUI* options, const OPTIONROW& row, const DECODING& decoding)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(row.id, options);
    if (!gadget && decoding.missing) return *decoding.missing;
    const int value = gadget ? gadget->value : row.value;
    switch (row.kind) {
    case UG_CHOICE: return decodeChoice(value, row, decoding);
    case UG_MULTINONEX: return value != 0;
    case UG_INTEGER: return keepWithin(value, row.minimum, row.maximum);
    case UG_FLOAT:
        // The clients' range comes first, then the printer's: with 0 to 10 and 2 to 5, a stored 12
        // becomes 10, then 5.
        return keepWithin(
            keepWithin(gadget ? gadget->float_value : row.float_value, row.float_minimum, row.float_maximum),
            decoding.lowest, decoding.highest);
    default: return 0;
    }
}

USEROPTIONS::USEROPTIONS(KXKEYTO<TYPE_USERGUI> stored)
{
    // The pointer shares ownership of the item, so the options inside it live as long as this
    // object. Without an item it stays null and decoding uses defaults.
    if (const auto item = KXPeekDBItemUsingKey(stored, TYPE_USERGUI)) options_ = {item, item->get<TYPE_USERGUI>()};
}

void refuseToSwitchOn(int item_id, USERGUI& options, unsigned id)
{
    const std::optional<USERGUI> stored = KXOutputDriverGetCustomData(item_id);
    // Must be read before the new options replace the stored ones. With nothing stored, the option
    // counts as off.
    const bool was_on = stored && optionValue(&*stored, id, 0);
    USERGUIGADGET* const option = KXUserGuiFindGadget(id, &options);
    if (option && !was_on) option->value = 0;
}

std::optional<SERVER_COLOURSPACE> colourspaceOfMedia(int media_id, SERVER_COLOURSPACE otherwise)
{
    if (media_id < 1) return otherwise;
    if (const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(media_id)) return media->colourspace;
    KXLOG(LOG_LEVEL_ERROR, "Cannot find mediasetup id = %d", media_id);
    return std::nullopt;
}

bool goBehind(OPTIONEDITOR& editor, unsigned anchor)
{
    if (editor.after(anchor)) return true;
    KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for item");
    return false;
}
