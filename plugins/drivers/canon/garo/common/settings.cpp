/*
 * Turns stored options into settings and keeps the options consistent while they are edited.
 * settingsOf replaces what the printer can't do in its result alone, whereas reconcileOptions
 * writes corrections back into the gadgets. With Canon's library the list of media can change, and
 * a stored position means something only beside the present list, so that list is fetched before a
 * page's medium is decoded.
 */
#include "plugins/drivers/canon/garo/common/settings.h"

#include "plugins/drivers/canon/garo/common/ipfm.h"
#include "plugins/drivers/canon/garo/common/paper.h"

#include "kxlib/usergui/papers.h"
#include "kxlib/usergui/settings.h"

namespace garo {
namespace {

// Options that lack the gadget stay as they are.
void choose(USERGUI& options, SETTING setting, int value)
{
    const DRIVEROPTION* const option = optionOf(model.options, setting);
    USERGUIGADGET* const gadget = option ? KXUserGuiFindGadget(option->row.id, &options) : nullptr;
    if (!gadget) return;
    const std::span<const std::uint8_t> codes = option->decoding.codes;
    // Gadgets hold positions, so a code is turned back into its place: where the qualities start
    // at draft, HIGH is 3 and becomes 2. The value must be among the codes, since a miss gives a
    // position past the end.
    gadget->value = codes.empty() ? value : int(std::ranges::find(codes, value) - codes.begin());
}

bool offers(QUALITY quality)
{
    return std::ranges::count(findOption(model.options, PRINT_QUALITY).decoding.codes, quality) != 0;
}

void reconcileWithMediaTable(USERGUI& options)
{
    if (!offers(HIGHEST) || !KXUserGuiFindGadget(findOption(model.options, MEDIA_TYPE).row.id, &options)) return;
    const SETTINGS settings = settingsOf(&options);
    // Decoding may have replaced the stored medium, so the gadget is made to show the one in use.
    choose(options, MEDIA_TYPE, settings[MEDIA_TYPE]);
    const RESOLUTIONGROUP& group = model.resolutionsOf(model.media[settings[MEDIA_TYPE]]);
    // High has the same grade as highest, and draft the same as economy, so the resolution stays
    // as it was.
    if (settings[PRINT_QUALITY] == HIGHEST && !group.has_highest) choose(options, PRINT_QUALITY, HIGH);
    if (settings[PRINT_QUALITY] == ECONOMY && !group.has_economy) choose(options, PRINT_QUALITY, DRAFT);
}

int reconcileWithLibrary(USERGUI& options, SERVER_COLOURSPACE colourspace)
{
    const SETTINGS edited = settingsOf(&options);
    // These changes must come before the list of media is fetched, because the library is asked
    // with the settings as they stand then.
    if (edited[PRECISE_PHOTOGRAPHS] || edited[HIGHEST_QUALITY]) choose(options, PRINT_QUALITY, HIGH);
    if (edited[HIGHEST_QUALITY]) choose(options, PRINT_PRIORITY, PRIORITY_IMAGE);
    if (updatePapertypeList(options, colourspace) != 0) return -1;
    if (!edited[PRECISE_LINES]) return 0;
    // The settings are decoded again, since the steps above may have moved the gadgets. If the
    // mode can't be had, the box stays as it is and the call still succeeds.
    const auto mode = openCanonPrintMode(settingsOf(&options), colourspace, TABLES::WITHOUT);
    if (mode && !mode->offers_precise_lines) choose(options, PRECISE_LINES, 0);
    return 0;
}

}  // namespace

SETTINGS settingsOf(const USEROPTIONS& options)
{
    SETTINGS settings = decodeOptions(options, model.options);
    if (model.usesLibrary()) {
        const OPTIONROW& row = findOption(model.options, MEDIA_TYPE).row;
        const USERGUIGADGET* const media = KXUserGuiFindGadget(row.id, options);
        // A position beyond the present list falls back to the default one.
        if (media && settings[MEDIA_TYPE] >= std::ssize(media->choices)) settings.set(MEDIA_TYPE, row.value);
    }
    const PRINTERMODEL& printer = model.series.printers[settings[PRINTER_MODEL]];
    if (!printer.stores_jobs) settings.set(PRINT_AND_STORE, 0);
    if (!printer.chooses_roll && settings[PAPER_SOURCE] == ANY_ROLL) settings.set(PAPER_SOURCE, ROLL_1);
    // Only rolls can be printed to the edge.
    if (!isRoll(settings[PAPER_SOURCE])) settings.set(BORDERLESS, 0);
    return settings;
}

std::optional<SETTINGS> settingsOfPage(const USEROPTIONS& options, SERVER_COLOURSPACE colourspace)
{
    if (!model.usesLibrary() || !options) return settingsOf(options);
    // The list is refilled in a copy, so the page's own options still hold the name to compare
    // with.
    USERGUI present = *options;
    if (updatePapertypeList(present, colourspace) != 0) return std::nullopt;
    const unsigned media_type = optionId(model.options, MEDIA_TYPE);
    const std::string paper = optionText(options, media_type);
    // Names are compared, not positions. If the chosen medium is gone, the page is refused instead
    // of being printed with the settings of another.
    if (paper.empty() || paper == optionText(&present, media_type)) return settingsOf(&present);
    refuseGonePaper(paper);
    return std::nullopt;
}

int updatePapertypeList(USERGUI& options, SERVER_COLOURSPACE colourspace)
{
    // The names are fetched first, so that a failure leaves the options untouched.
    auto names = canonMediaNames(settingsOf(&options), colourspace);
    if (!names) return -1;
    const OPTIONROW& row = findOption(model.options, MEDIA_TYPE).row;
    if (!KXUserGuiFindGadget(row.id, &options)) appendOption(options, row);
    // The gadget is looked up again because it may only just have been added.
    refillChoices(*KXUserGuiFindGadget(row.id, &options), std::move(*names), row.value);
    return 0;
}

int reconcileOptions(USERGUI& options, SERVER_COLOURSPACE colourspace)
{
    // For a printer that stores no jobs, this resets the choice to 0.
    choose(options, PRINT_AND_STORE, settingsOf(&options)[PRINT_AND_STORE]);
    if (model.usesLibrary()) return reconcileWithLibrary(options, colourspace);
    reconcileWithMediaTable(options);
    return 0;
}

}  // namespace garo
