/*
 * Turns the short names of a driver's printers into full model records, each with the name, the
 * choice that selects it and the widest roll in inches. Both public functions join series and name
 * first, since the width is looked up by the whole name. A width that the name itself tells goes
 * before the table, and a model that neither knows gets 0. Nothing is kept between calls, and the
 * results stand in the order of the input.
 */
#include "plugins/drivers/common/printers.h"

#include "kxlib/plugins/model_names.h"

#include <algorithm>
#include <fnmatch.h>
#include <iterator>

namespace {

// By patterns of whole names, of which the first that fits counts. Where the widest roll isn't known for certain, there
// is no row: pages that are too wide for it are turned.
// clang-format off
constexpr struct { const char* names; int inches; } widest_rolls[] = {
    {"* SC-P[67]0?",           13},
    {"* SC-P[89]0?",           17},
    {"* SC-P5??0",             17},
    {"* SC-P[67]??0*",         24},
    {"* SC-P[89]??0*",         44},
    {"* SC-P10000",            44},
    {"* SC-P20???",            64},
    {"* SC-T3???*",            24},
    {"* SC-T5???*",            36},
    {"* SC-T7???*",            44},
    {"* SC-F6???*",            44},
    {"* SC-F[79]???*",         64},
    {"* SC-R5???",             64},
    {"* SC-S[468]0???*",       64},
    {"* imagePROGRAF iPF6*",   24},
    {"* imagePROGRAF iPF7*",   36},
    {"* imagePROGRAF iPF8*",   44},
    {"* imagePROGRAF *-2*",    24},
    {"* imagePROGRAF *-52*",   24},
    {"* imagePROGRAF *-3*",    36},
    {"* imagePROGRAF *-53*",   36},
    {"* imagePROGRAF *-4*",    44},
    {"* imagePROGRAF *-54*",   44},
    {"* imagePROGRAF *-6*",    60},
    {"* imagePROGRAF *-56*",   60},
    {"HP Design?et T120",      24},
    {"HP Design?et T2[135]0",  24},
    {"HP Design?et Z2600",     24},
    {"HP Design?et T520",      36},
    {"HP Design?et T6[35]0",   36},
    {"HP Design?et T[789]30*", 36},
    {"HP Design?et T920",      36},
    {"HP Design?et T15[03]0",  36},
    {"HP Design?et T25[03]0",  36},
    {"HP Design?et T[12]600*", 36},
    {"HP Design?et T3500",     36},
    {"HP Design?et XL 3600*",  36},
    {"HP Design?et T7200",     42},
    {"HP Design?et T79[05]",   44},
    {"HP Design?et T[12]300",  44},
    {"HP Design?et T1700*",    44},
    {"HP Design?et Z[23]?00",  44},
    {"HP Design?et Z5?00",     44},
    {"HP Design?et Z6?00",     60},
    {"HP PageWide XL *",       40},
    {"HP Latex 110",           54},
    {"HP Latex 31?",           54},
    {"HP Latex 3[367]?",       64},
    {"HP Latex 5[67]0",        64},
    {"HP Stitch S[35]00",      64},
    {"Mimaki JV400-130*",      54},
    {"Mimaki JV400-160*",      64},
};
// clang-format on

DRIVERMODEL modelNamed(const std::string& name, int choice)
{
    const auto roll =
        std::ranges::find_if(widest_rolls, [&](const auto& row) { return ::fnmatch(row.names, name.c_str(), 0) == 0; });
    // 0 from widthIn means that the name tells no width; only then does the row count.
    const int told = widthIn(name);
    return {name, choice, told || roll == std::end(widest_rolls) ? told : roll->inches};
}

}  // namespace

std::vector<DRIVERMODEL> printersNamed(const std::string& series, std::span<const PRINTERNAME> printers)
{
    std::vector<DRIVERMODEL> models;
    for (const PRINTERNAME& printer : printers) models.push_back(modelNamed(series + printer.name, printer.choice));
    return models;
}

std::vector<DRIVERMODEL> printersOfOption(const std::string& series, std::span<const char* const> choices)
{
    std::vector<DRIVERMODEL> models;
    // The size before the push is the index of the name, so the first name gets choice 0.
    for (const char* const name : choices) models.push_back(modelNamed(series + name, int(models.size())));
    return models;
}
