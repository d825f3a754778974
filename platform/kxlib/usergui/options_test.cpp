#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <gtest/gtest.h>

namespace {

constexpr const char* colours[] = {"Red", "Green", "Blue"};
constexpr OPTIONROW rows[] = {
    {.id = 1, .label = "Colour", .choices = colours, .value = 2},
    {.kind = UG_INTEGER, .id = 2, .value = 5, .minimum = 0, .maximum = 10},
    {.kind = UG_FLOAT, .id = 3, .float_value = 0.5, .float_minimum = 0, .float_maximum = 1},
    {.kind = UG_MULTINONEX, .id = 4, .choices = std::span(colours).first(2), .value = 1},
    {.kind = UG_TEXT, .id = 5},
};
constexpr OPTIONROW further{.id = 9, .label = "Mode", .choices = colours, .value = 1};

std::string ids(const USERGUI& options)
{
    std::string text;
    for (const USERGUIGADGET& gadget : options.gadgets) text += std::to_string(gadget.id);
    return text;
}

} // namespace

TEST(Options, placesGadgetsThatDependOnOthers)
{
    const struct {
        const char* what;
        void (*edit)(OPTIONEDITOR&);
        const char* ids;
        int position, counter;
    } cases[] = {
        {"new, behind its anchor", [](OPTIONEDITOR& e) { e.after(2); e.place(further); }, "129345", 2, 3},
        {"new, without an anchor", [](OPTIONEDITOR& e) { EXPECT_FALSE(e.after(7)); e.place(further); }, "123459", 5, 6},
        {"moved forward", [](OPTIONEDITOR& e) { e.place(further); e.after(1); e.place(further); }, "192345", 1, 2},
        {"moved back, to the place that the counter names", [](OPTIONEDITOR& e) { e.after(1); e.place(further); e.after(3); e.place(further); }, "123495", 4, 5},
        {"stays", [](OPTIONEDITOR& e) { e.after(1); e.place(further); e.after(1); e.place(further); }, "192345", 1, 2},
        {"kept where it is", [](OPTIONEDITOR& e) { e.after(1); e.place(further); e.keep(further); }, "192345", 1, 2},
        {"missing, so at the end", [](OPTIONEDITOR& e) { e.keep(further); }, "123459", 5, 6},
        {"removed", [](OPTIONEDITOR& e) { e.place(further); e.remove(9); e.remove(9); }, "12345", -1, 6},
    };
    for (const auto& c : cases) {
        USERGUI options = buildOptions("Heron", 1, rows);
        int counter = int(options.gadgets.size());
        OPTIONEDITOR editor(options, counter);
        c.edit(editor);
        EXPECT_EQ(ids(options), c.ids) << c.what;
        EXPECT_EQ(counter, c.counter) << c.what;
        const USERGUIGADGET* const gadget = KXUserGuiFindGadget(9, &options);
        EXPECT_EQ(gadget ? int(gadget->position) : -1, c.position) << c.what;
        EXPECT_TRUE(!gadget || gadget->flags == GADGET_MAINTAINED) << c.what;
    }
}

TEST(Options, findsTheOldChoiceAmongNewOnes)
{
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
        {"choice by text", 1, [](USERGUIGADGET& g) { g.choices = {"Green"}; g.value = 0; }, 1, 0, ""},
        {"choice by number", 1, [](USERGUIGADGET& g) { g.choices = {"Mauve"}; g.value = 0; }, 0, 0, ""},
        {"choice outside", 1, [](USERGUIGADGET& g) { g.value = 7; }, 2, 0, ""},
        {"integer", 2, [](USERGUIGADGET& g) { g.value = 7; }, 7, 0, ""},
        {"integer beyond its limits", 2, [](USERGUIGADGET& g) { g.value = 70; }, 10, 0, ""},
        {"decimal beyond its limits", 3, [](USERGUIGADGET& g) { g.float_value = -4; }, 0, 0, ""},
        {"boxes that are gone", 4, [](USERGUIGADGET& g) { g.value = 6; }, 2, 0, ""},
        {"text", 5, [](USERGUIGADGET& g) { g.text_value = "host"; }, 0, 0, "host"},
        {"another kind", 2, [](USERGUIGADGET& g) { g.kind = UG_CHOICE; g.value = 7; }, 5, 0, ""},
    };
    for (const auto& c : cases) {
        USERGUI fresh = buildOptions("Heron", 2, rows), stored = buildOptions("Heron", 1, rows);
        c.change(*KXUserGuiFindGadget(c.id, &stored));
        KXUserGuiCopySettings(fresh, stored);
        const USERGUIGADGET& gadget = *KXUserGuiFindGadget(c.id, &fresh);
        EXPECT_EQ(gadget.value, c.value) << c.what;
        EXPECT_EQ(gadget.float_value, c.float_value) << c.what;
        EXPECT_EQ(gadget.text_value, c.text) << c.what;
    }
}
