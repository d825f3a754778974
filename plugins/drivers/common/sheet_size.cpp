/*
 * Replaces a size of "Roll" by A4 only on the step from roll to sheets: options that already took
 * sheets keep it, as does a list without A4.
 */
#include "plugins/drivers/common/sheet_size.h"

void chooseSheetSize(int item_id, USERGUI& options, unsigned sheet_size_id, bool (*takesSheets)(const USEROPTIONS&))
{
    if (optionText(&options, sheet_size_id) != "Roll" || !takesSheets(&options)) return;
    const std::optional<USERGUI> stored = KXOutputDriverGetCustomData(item_id);
    if (takesSheets(stored ? &*stored : nullptr)) return;
    USERGUIGADGET& size = *KXUserGuiFindGadget(sheet_size_id, &options);
    const auto a4 = std::ranges::find(size.choices, "A4");
    if (a4 != size.choices.end()) size.value = int(a4 - size.choices.begin());
}
