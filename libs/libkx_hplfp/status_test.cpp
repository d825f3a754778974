/*
 * Feeds small hand-made XML documents to the readers of status.h and compares what they leave in a
 * PRINTERSTATUS. The helpers wrap ink slots or one alert in the elements that the readers look
 * for, and the messages that come out are flattened into one string, so that a single comparison
 * covers text, category, severity and number of lines. Ink tests keep one status over several
 * documents, because what survives from one to the next is part of the rule. Where alerts are to
 * change inks, the ink system is read before them.
 */
#include "libs/libkx_hplfp/status.h"

#include "kxlib/output/printerstatus.h"

#include <gtest/gtest.h>

using namespace hplfp;

namespace {

// All lines, each behind its severity and category.
std::string linesOf(const PRINTERSTATUS& status)
{
    std::string all;
    // Lines come out by severity, not in the order in which they were added: infos, then warnings,
    // then errors. A warning of category 3 with the text "Cyan Ink Low" gives "W3 Cyan Ink Low;".
    for (const auto& [severity, lines] : {std::pair{'I', status.infos}, {'W', status.warnings}, {'E', status.errors}})
        for (const PRINTERSTATUSLINE& line : lines)
            all += severity + std::to_string(line.category) + ' ' + line.text + ';';
    return all;
}

// `more` lands inside Overview, beside the status, which is where level and capacity belong.
std::string slot(const std::string& colour, const std::string& state, const std::string& more = "")
{
    return "<SlotGroup><Color>" + colour + "</Color><Overview><Status>" + state + "</Status>" + more +
           "</Overview></SlotGroup>";
}
XMLELEMENT inkSystem(const std::string& slots) { return KXXmlRead("<InkSystem>" + slots + "</InkSystem>"); }

// The name is "n" throughout, so an "n" in an expected line shows that the reader fell back on the
// alert's own name.
XMLELEMENT alert(const std::string& cardinal, const std::string& area, const std::string& severity = "Error",
                 const std::string& raised = "true")
{
    return KXXmlRead("<AlertCollection><Alert><Raised>" + raised + "</Raised><Name>n</Name><CardinalName>" + cardinal +
                     "</CardinalName><Area>" + area + "</Area><Severity>" + severity +
                     "</Severity></Alert></AlertCollection>");
}

TEST(Status, hasAnInkForEachSlot)
{
    PRINTERSTATUS status;
    ASSERT_TRUE(readInkSystem(
        inkSystem(slot("cyan", "Low level", "<LevelPercentage>12</LevelPercentage><Capacity>130</Capacity>") +
                  "<SlotGroup><Color>red</Color></SlotGroup>" +
                  slot("fixer", "Empty", "<Capacity units='pl'>1.3e11</Capacity>") +
                  slot("plaid", "Odd", "<LevelPercentage>nan</LevelPercentage><Capacity units='oz'>4</Capacity>")),
        status));
    // The red slot has no Overview and gives no ink. For fixer, 1.3e11 pl times 1e-9 makes 130,
    // and the missing level counts as 0. The last slot shows the fallbacks: an unknown colour is
    // "Unknown", an unknown state is INK_OK, "nan" becomes 0, and a capacity in an unknown unit
    // becomes 60.
    const std::vector<PRINTERINKINFO> inks = {{"Cyan", "", BAND_CYAN, INK_LOW, 12, 130},
                                              {"fixer", "", BAND_CLEAR, INK_EMPTY, 0, 1.3e11 * 1e-9},
                                              {"Unknown", "", BAND_UNKNOWN, INK_OK, 0, 60}};
    EXPECT_EQ(status.inks, inks);
    // The state "Odd" adds no line.
    EXPECT_EQ(linesOf(status), "W3 Cyan Ink Low;E3 fixer Empty;");

    resetPrinterstatus(status);
    // A document without slots has said nothing, hence false.
    EXPECT_FALSE(readInkSystem(inkSystem(""), status));
    ASSERT_TRUE(readInkSystem(inkSystem(slot("cyan", "Ok")), status));
    // Only cyan was named this time, so a count of 3 needs both the reset and the reader to leave
    // the earlier inks in place.
    EXPECT_EQ(status.inks.size(), 3u);
    EXPECT_EQ(status.inks[0].state, INK_OK);
    EXPECT_EQ(linesOf(status), "");

    // A printer with an error gets no jobs from a pool.
    readInkSystem(inkSystem(slot("cyan", "Non HP ink") + slot("red", "Need replace")), status);
    // Foreign ink is therefore just a warning, while a cartridge that needs replacing is an error.
    EXPECT_EQ(linesOf(status), "W3 Cyan Non HP ink;E3 Red Need replace;");
}

TEST(Status, isThatOfTheFirstActivity)
{
    const struct {
        std::vector<std::string> activities;
        // An empty list means ready, though the reader returns false for it. Empty names and "No
        // activity" are passed over, so "Printing" wins in the second case. An unknown name isn't
        // passed over: "Dancing" gives PRINTERSTATE_UNKNOWN, and the "Printing" behind it doesn't
        // count.
        PRINTERSTATE state;
    } cases[] = {{{}, PRINTERSTATE_READY},
                 {{"", "No activity", "Printing", "Scanning"}, PRINTERSTATE_PRINTING},
                 {{"Dancing", "Printing"}, PRINTERSTATE_UNKNOWN}};
    for (const auto& c : cases) {
        XMLELEMENT document{.name = "PrinterStatus"};
        XMLELEMENT& list = document.add("ActivityList");
        for (const std::string& name : c.activities) list.add("Activity").set("name", name);
        // No case expects DRYING, so a reader that left the state alone would fail in each of
        // them.
        PRINTERSTATUS status{.state = PRINTERSTATE_DRYING};
        EXPECT_EQ(readActivity(document, status), !c.activities.empty());
        EXPECT_EQ(status.state, c.state);
    }
}

// The cardinal name is a pattern whose %s and %d stand for parts of the area: CARTRIDGE_%s_%d
// against CARTRIDGE_light-magenta_3 yields "Light Magenta". An empty severity counts as an error.
// An unknown cardinal name is shown with the alert's name under category 1, unless it is merely
// informative.
TEST(Status, namesThePartThatAnAlertConcerns)
{
    // clang-format off
    const struct { const char *cardinal, *area, *severity, *line; } cases[] = {
        {"/IDS/CARTRIDGES/CARTRIDGE_%s_%d/LOW",                                  "/IDS/CARTRIDGES/CARTRIDGE_light-magenta_3",                 "Warning",     "W3 Low Light Magenta;"},
        {"/IDS/CARTRIDGE_GROUPS/CARTRIDGE_GROUP_%s_%d/CARTRIDGE_%d/EXPIRED",     "/IDS/CARTRIDGE_GROUPS/CARTRIDGE_GROUP_cyan_1/CARTRIDGE_2",  "",            "E3 Expired Cyan;"},
        {"/IDS/PRINTHEADS/PRINTHEAD_%d/REPLACE",                                 "/IDS/PRINTHEADS/PRINTHEAD_2",                               "Error",       "E3 Replace Printhead 2;"},
        {"/MEDIA/INPUT/INTRAY_%d_%s/OUT_OF_MEDIA",                               "/MEDIA/INPUT/INTRAY_1_roll1",                               "Error",       "E4 Paper out roll1;"},
        {"/MEDIA/INPUT/INTRAY_%d_%s/OUT_OF_MEDIA",                               "/",                                                         "Error",       "E4 Paper out ;"},
        {"/MEDIA/OUTPUT/OUTPUT_DEVICE_%d_%s/OUTBIN_%d_%s/FULL",                  "/MEDIA/OUTPUT/OUTPUT_DEVICE_1_stacker/OUTBIN_2_top",        "Warning",     "W4 Full stacker;"},
        {"/MAINTENANCE/PREVENTIVE_MAINTENANCE_KIT_%d_%s/THRESHOLD_REACHED",      "/MAINTENANCE/PREVENTIVE_MAINTENANCE_KIT_3_belt",            "Informative", "I1 Reached Preventative maintenance kit 3;"},
        {"/COVERS/COVER_%d/OPEN",                                                "/COVERS/COVER_13",                                          "Error",       "E1 Open Front cover;"},
        {"/COVERS/COVER_%d/OPEN",                                                "/COVERS/COVER_0",                                           "Error",       "E1 Open Unknown;"},
        {"/MEDIA/JAM",                                                           "/MEDIA",                                                    "Error",       "E4 Paper jam;"},
        {"/MEDIA/JAM",                                                           "",                                                          "Error",       ""},
        {"/MEDIA/JAMMED",                                                        "/MEDIA",                                                    "Error",       "E1 n /MEDIA/JAMMED;"},
        {"/MEDIA/JAMMED",                                                        "/MEDIA",                                                    "Informative", ""},
    };
    // clang-format on
    for (const auto& c : cases) {
        PRINTERSTATUS status;
        // An alert that isn't raised must leave no line either; the same status is used below,
        // where a leftover would show.
        EXPECT_FALSE(readAlerts(alert(c.cardinal, c.area, c.severity, "false"), status));
        // The reader returns true just when the row expects a line.
        EXPECT_EQ(readAlerts(alert(c.cardinal, c.area, c.severity), status), *c.line != 0) << c.cardinal;
        EXPECT_EQ(linesOf(status), c.line);
    }
}

TEST(Status, marksOnlyTheBlackThatIsEmpty)
{
    PRINTERSTATUS status;
    // Inks keep the order of their slots, so photo-black is at 0 and matte-black at 1.
    readInkSystem(inkSystem(slot("photo-black", "Ok") + slot("matte-black", "Ok")), status);
    readAlerts(alert("/IDS/CARTRIDGES/CARTRIDGE_%s_%d/EMPTY", "/IDS/CARTRIDGES/CARTRIDGE_matte-black_2"), status);
    EXPECT_EQ(status.inks.at(0).state, INK_OK);
    EXPECT_EQ(status.inks.at(1).state, INK_EMPTY);
}

}  // namespace
