/*
 * Trees are built by hand or parsed from literal text, and the tests compare what KXXmlWrite and
 * KXXmlRead make of them. The first test fixes the exact output in both layouts, and the second
 * sends awkward texts through writing and reading. The other two cover searching a parsed tree and
 * the documents that are refused.
 */
#include "kxlib/xml/xml.h"

#include <gtest/gtest.h>

TEST(Xml, writesInOrderOnOneLineOrIndented)
{
    XMLELEMENT root{"cmd"};
    // Setting `z` again replaces its value but keeps its place, so z="2" still stands before
    // xmlns:a.
    root.set("z", "1").set("xmlns:a", "urn:a").set("z", "2");
    XMLELEMENT& list = root.add("a:list");
    root.add("blank", " ");
    list.add("n", -5);
    list.add("empty");
    list.addCDATA("name", "");
    EXPECT_EQ(KXXmlWrite(root), R"(<cmd z="2" xmlns:a="urn:a"><a:list><n>-5</n><empty/><name><![CDATA[]]></name>)"
                                "</a:list><blank> </blank></cmd>");
    EXPECT_EQ(KXXmlWrite(root, 1), "<cmd z=\"2\" xmlns:a=\"urn:a\">\n <a:list>\n  <n>-5</n>\n  <empty/>\n"
                                   "  <name><![CDATA[]]></name>\n </a:list>\n <blank> </blank>\n</cmd>\n");
    // Without `blank` no text consists of white space alone, so reading the indented form must
    // give an equal tree: indents don't become text.
    root.children.pop_back();
    EXPECT_EQ(KXXmlRead(KXXmlWrite(root, 1)), root);
}

TEST(Xml, textsFromOutsideStayTexts)
{
    // A "]]>" would end a CDATA section early. In the second case it appears only once \1 is
    // dropped, so dropping has to come before any splitting. The invalid byte \xFF becomes U+FFFD
    // instead.
    const struct {
        std::string given, read;
    } cases[] = {
        {"a]]><b", "a]]><b"},   {"]]]]>>]]\1>", "]]]]>>]]>"}, {"<&\"'> <\t\n", "<&\"'> <\t\n"},
        {"Grüße 😀", "Grüße 😀"}, {"a\1b\uFFFFc", "abc"},       {"a\xFF", "a\uFFFD"},
    };
    for (const auto& c : cases) {
        XMLELEMENT root{"r"};
        root.add("plain", c.given).set("key", c.given);
        root.addCDATA("section", c.given);
        const XMLELEMENT read = KXXmlRead(KXXmlWrite(root));
        EXPECT_EQ(read.child("plain").text, c.read);
        EXPECT_EQ(read.child("plain").attribute("key"), c.read);
        EXPECT_EQ(read.child("section").text, c.read);
    }
}

TEST(Xml, walksADocument)
{
    const XMLELEMENT root = KXXmlRead("\r\n<?xml version='1.0' encoding='ISO-8859-1'?>\n<p:r>\n <i>\xE4</i><!-- no -->"
                                      "<o><i>2</i></o> <i>3</i></p:r>\n");
    EXPECT_EQ(root.name, "p:r");
    EXPECT_EQ(root.allText(), "ä23");
    // `all` sees the two direct children, while `descendants` also finds the nested one, in
    // document order.
    EXPECT_EQ(std::ranges::distance(root.all("i")), 2);
    EXPECT_EQ(root.descendants("i").at(1)->text, "2");
    EXPECT_FALSE(root.child("none").child("i"));
}

TEST(Xml, refusesWhatIsBrokenOrDangerous)
{
    std::string deep;
    for (int level = 0; level < 200; ++level) deep = "<a>" + deep + "</a>";
    std::string crowded = "<a";
    // The '>' inside each quoted value doesn't end the tag.
    for (int i = 0; i < 3000; ++i) crowded += " b" + std::to_string(i) + "='>'";
    for (const std::string& document :
         {std::string(), std::string("<a><b></a>"), std::string("<a>"), deep, crowded + "/>", std::string("<a/><b/>"),
          std::string("<!DOCTYPE a [<!ENTITY e 'x'>]><a>&e;</a>")}) {
        std::string problem;
        EXPECT_FALSE(KXXmlRead(document, &problem)) << document;
        EXPECT_NE(problem, "");
    }
}
