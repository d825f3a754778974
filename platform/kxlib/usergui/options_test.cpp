/*
 * Tests how option gadgets are built, placed, refilled, compared, copied and stored. Most tests
 * start from the same five rows, change something in the resulting USERGUI and compare ids, values
 * or texts with a table of cases; the text in `what` tells which case failed. The paper test
 * builds gadgets of its own, and the last test takes the options through JSON and a database in a
 * temporary folder. That one changes the working directory of the process while it runs.
 */
#include "kxlib/items/json.h"
#include "kxlib/items/output.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"
#include "kxlib/usergui/texts.h"

#include <QJsonArray>
#include <QJsonObject>
#include <filesystem>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

constexpr const char* colours[] = {"Red", "Green", "Blue"};
// Without a position, the rows get 0 to 4. The value of the UG_MULTINONEX row is a set of bits,
// one a box: 1 is Red, 2 is Green and 3 is both.
constexpr OPTIONROW rows[] = {
    {.id = 1, .label = "Colour", .choices = colours, .value = 2},
    {.kind = UG_INTEGER, .id = 2, .value = 5, .minimum = 0, .maximum = 10},
    {.kind = UG_FLOAT, .id = 3, .float_value = 0.5, .float_minimum = 0, .float_maximum = 1},
    {.kind = UG_MULTINONEX, .id = 4, .choices = std::span(colours).first(2), .value = 1},
    {.kind = UG_TEXT, .id = 5},
};
// Its id isn't among the rows above, so the first place() or keep() has to make the gadget.
constexpr OPTIONROW further{.id = 9, .label = "Mode", .choices = colours, .value = 1};

// The ids have one digit each, so a string such as "129345" shows the order without separators.
std::string ids(const USERGUI& options)
{
    std::string text;
    for (const USERGUIGADGET& gadget : options.gadgets) text += std::to_string(gadget.id);
    return text;
}

}  // namespace

TEST(Options, placesGadgetsThatDependOnOthers)
{
    const struct {
        const char* what;
        void (*edit)(OPTIONEDITOR&);
        const char* ids;
        // The position of gadget 9, or -1 when it isn't there, and where the counter stands after
        // the edit.
        int position, counter;
    } cases[] = {
        {"new, behind its anchor",
         [](OPTIONEDITOR& e) {
             // Gadget 2 has index 1, so the counter becomes 2. Gadget 9 goes there, and the
             // counter moves on to 3.
             e.after(2);
             e.place(further);
         },
         "129345", 2, 3},
        {"new, without an anchor",
         [](OPTIONEDITOR& e) {
             // Leaves the counter at 5, the end of the list, so the gadget is appended.
             EXPECT_FALSE(e.after(7));
             e.place(further);
         },
         "123459", 5, 6},
        {"moved forward",
         [](OPTIONEDITOR& e) {
             // Goes to the end at first, so that the second call finds the gadget at index 5 and
             // has to bring it forward to 1.
             e.place(further);
             e.after(1);
             e.place(further);
         },
         "192345", 1, 2},
        {"moved back, to the place that the counter names",
         [](OPTIONEDITOR& e) {
             e.after(1);
             e.place(further);
             // The list is 1 9 2 3 4 5 here, so the place behind gadget 3 is 4. Taking 9 out moves
             // the others forward by one, and index 4 of what remains lies behind gadget 4, not 3.
             e.after(3);
             e.place(further);
         },
         "123495", 4, 5},
        {"stays",
         [](OPTIONEDITOR& e) {
             e.after(1);
             e.place(further);
             // Names index 1 again, where the gadget already is, so the list isn't touched; only
             // the counter moves on.
             e.after(1);
             e.place(further);
         },
         "192345", 1, 2},
        {"kept where it is",
         [](OPTIONEDITOR& e) {
             e.after(1);
             e.place(further);
             // The counter stays at 2, as keep() uses it only for a gadget that it has to make.
             e.keep(further);
         },
         "192345", 1, 2},
        {"missing, so at the end", [](OPTIONEDITOR& e) { e.keep(further); }, "123459", 5, 6},
        {"removed",
         [](OPTIONEDITOR& e) {
             e.place(further);
             e.remove(9);
             // The second call finds nothing and must do no harm. The counter stays at 6, since
             // removing doesn't set it back.
             e.remove(9);
         },
         "12345", -1, 6},
    };
    for (const auto& c : cases) {
        USERGUI options = buildOptions("Heron", 1, rows);
        // Five gadgets, so the counter starts behind the last one.
        int counter = int(options.gadgets.size());
        OPTIONEDITOR editor(options, counter);
        c.edit(editor);
        EXPECT_EQ(ids(options), c.ids) << c.what;
        EXPECT_EQ(counter, c.counter) << c.what;
        const USERGUIGADGET* const gadget = KXUserGuiFindGadget(9, &options);
        EXPECT_EQ(gadget ? int(gadget->position) : -1, c.position) << c.what;
        // Compared as a whole, so a further flag would fail too.
        EXPECT_TRUE(!gadget || gadget->flags == GADGET_MAINTAINED) << c.what;
    }
}

TEST(Options, findsTheOldChoiceAmongNewOnes)
{
    // The old choices are Red, Green and Blue, so a value of 2 looks for Blue. In the first four
    // cases the fallback differs from the expected number, so that a result wrongly taken from it
    // shows up. With no choices at all the fallback 4 is stored as it is.
    const struct {
        const char* what;
        std::vector<std::string> choices;
        int value, fallback;
        LOST lost;
        bool first;
        int expected;
    } cases[] = {
        {"by its text", {"Blue", "Green"}, 2, 1, LOST::KEEP_INDEX, false, 0},
        {"the last of several", {"Blue", "Blue"}, 2, 0, LOST::KEEP_INDEX, false, 1},
        {"the first of several", {"Blue", "Blue"}, 2, 1, LOST::KEEP_INDEX, true, 0},
        {"lost, the number stays", {"A", "B", "C"}, 2, 1, LOST::KEEP_INDEX, false, 2},
        {"lost, the number is too high", {"A", "B"}, 2, 1, LOST::KEEP_INDEX, false, 1},
        {"lost, the fallback is wanted", {"A", "B", "C"}, 2, 1, LOST::USE_FALLBACK, false, 1},
        {"nothing was chosen", {"Red"}, -1, 0, LOST::KEEP_INDEX, false, 0},
        {"no choices", {}, 2, 4, LOST::KEEP_INDEX, false, 4},
    };
    for (const auto& c : cases) {
        USERGUIGADGET gadget{.choices = {"Red", "Green", "Blue"}, .value = c.value};
        refillChoices(gadget, c.choices, c.fallback, c.lost, c.first);
        EXPECT_EQ(gadget.value, c.expected) << c.what;
        EXPECT_EQ(gadget.choices, c.choices) << c.what;
    }
}

TEST(Options, aPaperIsFoundAgainByItsIdOrGone)
{
    const LISTEDPAPER matte{"7", "Matte"}, gloss{"8", "Gloss"}, canvas{"9", "Canvas"};
    USERGUIGADGET chosen, preset;
    // A gadget that got its list but in which nobody has picked a paper; the two "nobody has
    // chosen" cases start from it.
    refillPapers(preset, {gloss, matte});
    chosen = preset;
    chosen.value = 1;
    // The second refill meets a value that differs from the one the first left, which makes Matte,
    // with id 7, a paper that was chosen.
    refillPapers(chosen, {gloss, matte});
    USERGUIGADGET stored_earlier = chosen;
    stored_earlier.choice_id.clear();
    // The same choice held in another form: id and name together in `text_value`, with the
    // character 1F between them, and `choice_id` empty.
    stored_earlier.text_value = "7\x1fMatte";
    const struct {
        const char* what;
        const USERGUIGADGET& before;
        std::vector<LISTEDPAPER> listed;
        // `paper` is what the gadget offers as selected, `remembered` the choice it still knows.
        // They differ when the paper is gone. The id goes before the name: when 8 is called Matte
        // and 7 Gloss, the choice follows 7 to Gloss. Only when id 7 is missing does the name
        // decide, as with Matte under id 10.
        std::string paper, remembered;
    } cases[] = {
        {"moved", chosen, {matte, gloss}, "Matte", "Matte"},
        {"renamed", chosen, {gloss, {"7", "Art"}}, "Art", "Art"},
        {"renamed, of an earlier version", stored_earlier, {gloss, {"7", "Art"}}, "Art", "Art"},
        {"its name is another's", chosen, {{"8", "Matte"}, {"7", "Gloss"}}, "Gloss", "Gloss"},
        {"under a new id", chosen, {gloss, {"10", "Matte"}}, "Matte", "Matte"},
        {"removed", chosen, {gloss, canvas}, "", "Matte"},
        {"no list", chosen, {}, "", "Matte"},
        {"nobody has chosen", preset, {canvas, matte}, "Canvas", "Canvas"},
        {"nobody has chosen, no list", preset, {}, "", ""},
    };
    for (const auto& c : cases) {
        // Copies the gadget, since several cases share the same one.
        USERGUI options{.gadgets = {c.before}};
        USERGUIGADGET& gadget = options.gadgets[0];
        refillPapers(gadget, c.listed);
        EXPECT_EQ(optionText(&options, gadget.id), c.paper) << c.what;
        EXPECT_EQ(chosenPaper(&gadget).name, c.remembered) << c.what;
        EXPECT_EQ(isPaperGone(&gadget), c.paper != c.remembered) << c.what;
        if (c.paper.empty() && !c.remembered.empty()) {
            // A paper that was gone must be selected again once the printer lists it, without a
            // new choice by the user.
            refillPapers(gadget, {gloss, matte});
            EXPECT_EQ(optionText(&options, gadget.id), "Matte") << c.what << ", and back";
        }
    }
}

TEST(Options, tellWhatHasChanged)
{
    USERGUI before = buildOptions("Heron", 1, rows), after = before;
    // From 2 to 0, thus from Blue to Red.
    after.gadgets[0].value = 0;
    after.gadgets[0].label = "Colour";
    // A new caption alone is no changed setting, so no line is expected for it.
    after.gadgets[1].label = "Passes";
    // From 1 to 2: the bit for Red goes and the one for Green comes, which gives two lines, each
    // with the caption of its box.
    after.gadgets[3].value = 2;
    // Comes after the changes by index, since it moves the later gadgets forward.
    after.gadgets.erase(after.gadgets.begin() + 2);
    // The option that is gone is named by its old label, so this one is set in `before`. Its line
    // comes last, behind those for the gadgets that `after` has.
    before.gadgets[2].label = "Speed";
    appendOption(after, further);
    EXPECT_EQ(changedSettings(before, after),
              (std::vector<std::string>{"Colour is now Red", "Red is now off", "Green is now on", "Mode is now Green",
                                        "Speed is no longer offered; it was 0.5"}));
    EXPECT_TRUE(changedSettings(after, after).empty());
}

TEST(Options, takesOverStoredValues)
{
    const struct {
        const char* what;
        unsigned id;
        void (*change)(USERGUIGADGET&);
        int value;
        double float_value;
        const char* text;
    } cases[] = {
        {"choice by text", 1,
         [](USERGUIGADGET& g) {
             // Green is number 0 in the stored list but 1 in the fresh one, so the text has to win
             // over the number.
             g.choices = {"Green"};
             g.value = 0;
         },
         1, 0, ""},
        {"choice by number", 1,
         [](USERGUIGADGET& g) {
             // No fresh choice has this text, so the stored number 0 is taken, which is Red in the
             // fresh list.
             g.choices = {"Mauve"};
             g.value = 0;
         },
         0, 0, ""},
        {"choice outside", 1, [](USERGUIGADGET& g) { g.value = 7; }, 2, 0, ""},
        {"integer", 2, [](USERGUIGADGET& g) { g.value = 7; }, 7, 0, ""},
        {"integer beyond its limits", 2, [](USERGUIGADGET& g) { g.value = 70; }, 10, 0, ""},
        {"decimal beyond its limits", 3, [](USERGUIGADGET& g) { g.float_value = -4; }, 0, 0, ""},
        {"boxes that are gone", 4, [](USERGUIGADGET& g) { g.value = 6; }, 2, 0, ""},
        {"text", 5, [](USERGUIGADGET& g) { g.text_value = "host"; }, 0, 0, "host"},
        {"another kind", 2,
         [](USERGUIGADGET& g) {
             // 7 would lie within the limits of the integer, but it was stored for another kind,
             // so the fresh value 5 stays.
             g.kind = UG_CHOICE;
             g.value = 7;
         },
         5, 0, ""},
    };
    for (const auto& c : cases) {
        // Both come from the same rows, so only the change can make them differ. Numbers beyond
        // the limits are brought to the nearest one, 70 to 10 and -4 to 0. Of the boxes 6, the
        // bits 2 and 4, only 2 remains, since the fresh gadget has just two boxes.
        USERGUI fresh = buildOptions("Heron", 2, rows), stored = buildOptions("Heron", 1, rows);
        c.change(*KXUserGuiFindGadget(c.id, &stored));
        KXUserGuiCopySettings(fresh, stored);
        const USERGUIGADGET& gadget = *KXUserGuiFindGadget(c.id, &fresh);
        EXPECT_EQ(gadget.value, c.value) << c.what;
        EXPECT_EQ(gadget.float_value, c.float_value) << c.what;
        EXPECT_EQ(gadget.text_value, c.text) << c.what;
    }
}

TEST(Options, areDecodedWithAnAnswerForWhatIsMissingOrOutside)
{
    USERGUI options = buildOptions("Heron", 1, rows);
    EXPECT_EQ(options.title, "Heron options");
    // The answers -1 and -2 differ, so that a missing gadget and a value outside can be told
    // apart. The stored value is 2: within a count of 3, outside a count of 2.
    EXPECT_EQ(optionChoice(&options, 1, 3, -1, -2), 2);
    EXPECT_EQ(optionChoice(&options, 1, 2, -1, -2), -2);
    EXPECT_EQ(optionChoice(&options, 7, 3, -1, -2), -1);
    EXPECT_EQ(optionChoice(nullptr, 1, 3, -1, -2), -1);
    EXPECT_EQ(optionText(&options, 1), "Blue");
    options.gadgets[0].value = -1;
    EXPECT_EQ(optionChoice(&options, 1, 3, -1, -2), -2);
    EXPECT_EQ(optionText(&options, 1), "");
}

// As a client does it: it gets the options of a printer as JSON, changes values and sends them back.
TEST(Options, areReadEditedAndStoredThroughJson)
{
    // The process id keeps test runs at the same time out of each other's folder.
    const std::filesystem::path folder = testing::TempDir() + "options_test_" + std::to_string(::getpid());
    std::filesystem::create_directories(folder / "lib");
    // The database is opened by a relative path.
    std::filesystem::current_path(folder);
    ASSERT_EQ(KXInitDB("lib/defaultkx", KXDB_OWNER, {}), 0);
    const int printer = KXPutNewDBFile<TYPE_PRINTER>("Heron", {})->id;
    // A new printer has no options yet, and the answer is empty rather than a default record.
    EXPECT_FALSE(KXOutputDriverGetCustomData(printer));
    EXPECT_EQ(KXOutputDriverPutCustomData(0, {}), -1);
    ASSERT_EQ(KXOutputDriverPutCustomData(printer, buildOptions("Heron", 1, rows)), 0);
    // Kept to show at the end that storing again changes the item instead of making another.
    const auto key = KXGetDBFileUsingId<TYPE_PRINTER>(printer)->driver_options_key;

    QJsonObject json = toJson(PACKETITEM::make<TYPE_USERGUI>(*KXOutputDriverGetCustomData(printer))).toObject();
    QJsonArray gadgets = json["gadgets"].toArray();
    EXPECT_EQ(gadgets[0].toObject()["choices"].toArray(), (QJsonArray{"Red", "Green", "Blue"}));
    // Qt hands out copies of nested values, so the changed object has to be put back into the
    // array, and the array into `json` further down.
    const auto edit = [&](int place, const char* field, const QJsonValue& value) {
        QJsonObject gadget = gadgets[place].toObject();
        gadget[field] = value;
        gadgets[place] = gadget;
    };
    edit(0, "value", 1);
    edit(1, "value", 9);
    edit(2, "float_value", 0.25);
    edit(3, "value", 3);
    edit(4, "text_value", "Süd");
    json["gadgets"] = gadgets;
    std::string error;
    const auto edited = fromJson(TYPE_USERGUI, json, error, {});
    ASSERT_TRUE(edited) << error;
    ASSERT_EQ(KXOutputDriverPutCustomData(printer, *edited->get<TYPE_USERGUI>()), 0);

    USERGUI without_paper{.gadgets = {{.choices = {"Gloss"}}}};
    // Makes Gloss the remembered paper; the next list lacks both its id and its name, so the paper
    // is gone. Such options are refused, and the checks below show that those stored before have
    // stayed.
    refillPapers(without_paper.gadgets[0], {{"7", "Gloss"}});
    refillPapers(without_paper.gadgets[0], {{"8", "Matte"}});
    EXPECT_EQ(KXOutputDriverPutCustomData(printer, without_paper), -1);

    // Closed and opened again, so that the values have to come from the files and not from memory.
    KXCloseDB();
    ASSERT_EQ(KXInitDB("lib/defaultkx", KXDB_OWNER, {}), 0);
    const auto stored = KXOutputDriverGetCustomData(printer);
    ASSERT_TRUE(stored);
    EXPECT_EQ(optionText(&*stored, 1), "Green");
    EXPECT_EQ(optionValue(&*stored, 2, 0), 9);
    // 0.25 has an exact binary form, so it can be compared without a tolerance.
    EXPECT_EQ(optionFloat(&*stored, 3, 0), 0.25);
    EXPECT_EQ(optionValue(&*stored, 4, 0), 3);
    EXPECT_EQ(optionText(&*stored, 5), "Süd");
    EXPECT_EQ(KXGetDBFileUsingId<TYPE_PRINTER>(printer)->driver_options_key, key) << "they are still the same item";
    KXCloseDB();
    // Leaves the folder before it is deleted, so that the process doesn't stay in a directory that
    // is gone.
    std::filesystem::current_path("/");
    std::filesystem::remove_all(folder);
}
