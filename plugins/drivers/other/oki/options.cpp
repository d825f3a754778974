/*
 * Turns the options a user picks for an OKI printer into numbers the rest of the driver reads, and
 * keeps the list of options in step with the printer model. One table describes each option;
 * decoding runs stored options through it and then through withSheetSize, which settles the sheet.
 * Reading, storing and updating options all pass through refresh, which adds, relabels or removes
 * the rows of the fifth toner. refresh decodes the very options it edits, so its steps depend on
 * their order: model first, then inks, then the rows that hang on the inks.
 */
#include "plugins/drivers/other/oki/options.h"

#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/common/separations.h"
#include "plugins/drivers/other/common/planes.h"

#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/usergui/settings.h"

#include <cmath>

namespace oki {
namespace {

// The values are also the places of the three texts of "Printer model" below, so both must keep
// the same order.
enum : int { C931, C941, C942 };  // MODEL
constexpr PRINTERNAME printers[] = {
    {"C931", C931},    {"C941", C941},   {"C942", C942},   {"Pro9431", C931}, {"Pro9541", C941},
    {"Pro9542", C942}, {"ES9431", C931}, {"ES9541", C941}, {"ES9542", C942},
};
// In the order of the INK_TYPE values CMYK, CMYK_AND_WHITE, CMYK_AND_CLEAR. refresh shortens this
// list from its end, so an ink that fewer models have must stand later.
constexpr auto& inkTypes = texts<"CMYK", "CMYK + White", "CMYK + Clear">;

// clang-format off
constexpr DRIVEROPTION table[] = {
    choice(1, "Printer model", texts<"OKI C931/Pro9431/ES9431", "OKI C941/Pro9541/ES9541", "OKI C942/Pro9542/ES9542">, C931, MODEL, UGD_MORE),
    choice(2, "Paper source", namesIn<paperSources>, 0, PAPER_SOURCE, UGD_PAPER_SOURCE),
    choice(3, "Paper type", paperTypes, 0, PAPER_TYPE, UGD_MORE),
    choice(4, "Paper weight", namesIn<paperWeights>, 0, PAPER_WEIGHT, UGD_MORE),
    choice(5, "Print Quality", namesIn<qualities>, 0, PRINT_QUALITY, UGD_PRINT_MODE),
    choice(6, "Stacking", texts<"Face Down", "Face Up">, 0, FACE_UP, UGD_MORE),
    choice(7, "Duplexing Mode", texts<"Long edge binding", "Short edge binding">, 0, SHORT_EDGE_BINDING, UGD_MORE),
    // A new printer begins with A4. Media set-ups without options know no sheet.
    choice(8, "Sheet size", namesIn<paperSizes>, A4_SIZE, SHEET_SIZE, UGD_SHEET_SIZE).unstored(NO_SIZE).otherwise(NO_SIZE),
    choice(11, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, CUSTOM_UNITS, UGD_UNITS),
    decimal(9, "Sheet width for user defined page sizes", 0, 0, 0, CUSTOM_WIDTH, UGD_SHEET_WIDTH),
    decimal(10, "Sheet height for user defined page sizes", 0, 0, 0, CUSTOM_HEIGHT, UGD_SHEET_HEIGHT),
    choice(12, "Inks to use", inkTypes, CMYK, INK_TYPE).onDemand(),
    choice(13, "Print order", texts<"White first", "White last">, 1, FIFTH_TONER_ON_TOP, UGD_MORE).otherwise(0).onDemand(),
    choice(14, "White Ink Generation", other::plateGenerations, PLATE_NONE, INK_GENERATION, UGD_MORE).onDemand(),
};
// clang-format on

template <SETTING Setting> constexpr const OPTIONROW& rowOf = findOption(table, Setting).row;

SETTINGS withSheetSize(SETTINGS settings)
{
    // Indexed by CUSTOM_UNITS: mm, inches, cm.
    constexpr double millimetres[] = {1, 25.4, 10};
    const bool custom = settings[SHEET_SIZE] == USER_DEFINED_SIZE;
    for (const SETTING side : {CUSTOM_WIDTH, CUSTOM_HEIGHT}) {
        const double length = settings.number(side) * millimetres[settings[CUSTOM_UNITS]];
        settings.set(side, custom && length > 0 ? length : 0);
    }
    // The tolerance lets 210 x 297 find A4, listed as 209.97 x 296.93. Rows with CUSTOM_SIZE must
    // be passed over: they measure 0 x 0, as do the sides of a sheet that is not custom, and would
    // replace each named size by the first row.
    const auto known = std::ranges::find_if(paperSizes, [&](const PAPERSIZE& size) {
        return size.code != CUSTOM_SIZE && std::abs(size.width - settings.number(CUSTOM_WIDTH)) < 0.1 &&
               std::abs(size.height - settings.number(CUSTOM_HEIGHT)) < 0.1;
    });
    if (known != std::end(paperSizes)) settings.set(SHEET_SIZE, double(known - paperSizes));
    return settings;
}

// The options of the fifth toner follow the model, and stand behind the stacking. Only colour pages have that toner.
int refresh(USERGUI& options, SERVER_COLOURSPACE page)
{
    int position = 0;
    OPTIONEDITOR editor(options, position);
    const int model = decodeSettings(&options)[MODEL];
    if (model == C931) {
        editor.remove(rowOf<INK_TYPE>.id);
    } else if (editor.after(rowOf<FACE_UP>.id)) {
        // One choice leaves CMYK alone, two add white for the C942, three add clear for the C941.
        const int count = !isUsedOn(page, COLOUR_PAGES) ? 1 : model == C941 ? 3 : 2;
        refillChoices(editor.place(rowOf<INK_TYPE>), {inkTypes, inkTypes + count}, CMYK);
    } else {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for item");
        return -1;
    }

    // Decoded again, because the removal or the refill above may have changed the ink: going from
    // a C941 with clear to a C942 falls back to CMYK.
    const int ink_type = decodeSettings(&options)[INK_TYPE];
    if (ink_type == CMYK) {
        editor.remove(rowOf<FIFTH_TONER_ON_TOP>.id);
        editor.remove(rowOf<INK_GENERATION>.id);
        return 0;
    }
    const std::string toner = ink_type == CMYK_AND_WHITE ? "White" : "Clear";
    refillChoices(editor.place(rowOf<FIFTH_TONER_ON_TOP>), {toner + " first", toner + " last"}, 0);
    USERGUIGADGET& generation = editor.place(rowOf<INK_GENERATION>);
    generation.label = toner + " Ink Generation";
    refillChoices(generation, generation.choices, 0);
    return 0;
}

}  // namespace

SETTINGS decodeSettings(const USEROPTIONS& options) { return withSheetSize(decodeOptions(options, table)); }

// A page that is not in colour gets black alone, whatever ink type is stored.
std::vector<BANDTYPE> tonersOf(const SETTINGS& settings, SERVER_COLOURSPACE page)
{
    if (!isUsedOn(page, COLOUR_PAGES)) return {BAND_BLACK};
    std::vector<BANDTYPE> toners{BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
    if (settings[INK_TYPE] != CMYK) toners.push_back(settings[INK_TYPE] == CMYK_AND_WHITE ? BAND_WHITE : BAND_CLEAR);
    return toners;
}

void describeOptions(OUTPUTDRIVERINFO& info)
{
    info.models = printersNamed("OKI ", printers);
    info.series_words = {"OKI"};
    info.model_option = idOfAny(table, {MODEL});
    info.paper_option = idOfAny(table, {PAPER_TYPE});
    info.ink_option = idOfAny(table, {INK_TYPE});
}

std::optional<USERGUI> getOptions(int item_id)
{
    USERGUI options = storedOrDefaultOptions(item_id, std::string(NAME) + " options", 3, table);
    return refresh(options, colourspaceOfItem(item_id)) == 0 ? std::optional(options) : std::nullopt;
}

// The rows are refreshed before they are stored; if that fails, nothing is written.
int putOptions(int item_id, USERGUI& options)
{
    return refresh(options, colourspaceOfItem(item_id)) == 0 ? KXOutputDriverPutCustomData(item_id, options) : -1;
}

int updateOptions(int, USERGUI& options, int colourspace) { return refresh(options, SERVER_COLOURSPACE(colourspace)); }

}  // namespace oki
