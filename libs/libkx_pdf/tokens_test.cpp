/*
 * Checks the token functions on short texts: cutting text into tokens, decoding strings to UTF-8,
 * and reading dictionaries, reference arrays and rectangles, along with input that is broken off
 * or of the wrong kind.
 */
#include "libs/libkx_pdf/tokens.h"

#include <gtest/gtest.h>

TEST(Tokens, areCutOutOfText)
{
    // A '|' follows each expected token. The last row opens over a million brackets and expects
    // them back as one token, which guards against recursion in the tokenizer.
    const struct {
        std::string text, tokens;
    } cases[] = {
        {"  /Type /Catalog/A#20B#zz", "/Type|/Catalog|/A B#zz|"},
        {"<</A<</B<41>>>/C(>>)>> 12", "<</A<</B<41>>>/C(>>)>>|12|"},
        {R"x((a(b)c)(\)\\)<4 1>)x", R"x((a(b)c)|(\)\\)|<4 1>|)x"},
        {"[1 [(])] % ]\n2]x % y\r) > ] } z", "[1 [(])] \n2]|x|z|"},
        {"(never closed\\", "(never closed\\|"},
        {std::string(1 << 20, '['), std::string(1 << 20, '[') + '|'},
    };
    for (const auto& c : cases) {
        const char* text = c.text.c_str();
        int remaining = static_cast<int>(c.text.size());
        std::string tokens, token;
        while (!(token = KX_pdfNextObject(&text, &remaining)).empty()) tokens += token + '|';
        EXPECT_EQ(tokens, c.tokens);
        // Both sides are pointers, so this compares addresses: the text must be used up exactly.
        EXPECT_EQ(text, c.text.c_str() + c.text.size());
    }
}

TEST(Tokens, stringsBecomeUtf8)
{
    const struct {
        const char *token, *value;
    } cases[] = {
        {"(caf\\351 \\(1\\)\\\\\\t\\0533\\\r\n!)", "café (1)\\\t+3!"},
        {"(\x80\x9F\x7F~\xA0)", "•~€"},
        {"<FEFF 0041 d83d DE00>", "A😀"},
        {"<FFFE4100AC20>", "A€"},
        {"<EFBBBF41E282AC>", "A€"},
        {"<414>", "414"},
        {"(open", "(open"},
    };
    for (const auto& c : cases) EXPECT_EQ(KX_pdfStringVal(c.token), c.value) << c.token;
}

TEST(Tokens, dictionariesArraysAndRectanglesAreRead)
{
    const std::string source = "(a\\051)<</A 1/B[2]/A(x)>>";
    const char* text = source.c_str();
    int remaining = static_cast<int>(source.size());
    // The text begins with a string, so this call must leave the position alone for the next one.
    EXPECT_TRUE(KX_pdfParseDictionaryObject(&text, &remaining).empty());
    EXPECT_EQ(KX_pdfNextStringObject(&text, &remaining), "a)");
    const std::map<std::string, std::string> entries{{"/A", "(x)"}, {"/B", "[2]"}};
    EXPECT_EQ(KX_pdfParseDictionaryObject(&text, &remaining), entries);

    // The 9 shows that numbers are appended to what the list already holds.
    std::list<unsigned> numbers{9};
    EXPECT_EQ(KX_pdfParseObjectArray("[1 0 R\n2 0 R]", numbers), 0);
    EXPECT_EQ(KX_pdfParseObjectArray("3 0 R", numbers), -1);
    EXPECT_EQ(numbers, (std::list<unsigned>{9, 1, 2}));

    PDFRECT box;
    const std::string crop = "/CropBox[-.5 +0 612. 792.25]";
    EXPECT_TRUE(KX_pdfParseCropBox("/CropBox", crop.c_str(), crop.size(), &box));
    EXPECT_FALSE(KX_pdfParseCropBox("/Crop", crop.c_str(), crop.size(), nullptr));
    // Three numbers are too few, so `box` must keep the values read from the crop box.
    EXPECT_FALSE(KX_pdfParseRect("[1 2 3] 4", &box));
    EXPECT_EQ(box, (PDFRECT{-0.5, 0, 612, 792.25}));
}
