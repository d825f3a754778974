#pragma once
// XML documents as plain values. Attributes and children keep their order, so equal trees give equal bytes.
// Names are taken as they are written, with their prefix; namespaces aren't resolved. All texts are UTF-8.

#include <list>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// An element without a name stands for one that is missing. It has no children, attributes or text, so a walk needs
// no test on its way: root.child("a").child("b").text. A copy is deep, and references to children survive adding more.
struct XMLELEMENT {
    std::string name;
    std::string text;  // what stands directly in the element; it is written before the children
    std::vector<std::pair<std::string, std::string>> attributes;
    std::list<XMLELEMENT> children;
    bool cdata = false;  // the text is written as a CDATA section, also when it is empty

    explicit operator bool() const { return !name.empty(); }
    bool operator==(const XMLELEMENT&) const = default;

    // The first child of that name, or the missing element.
    const XMLELEMENT& child(std::string_view child_name) const;
    // The first child of that name, to be changed; null if there is none.
    XMLELEMENT* find(std::string_view child_name);
    // The children of that name, for a loop. The name must outlive the loop.
    auto all(std::string_view child_name) const
    {
        return children | std::views::filter([child_name](const XMLELEMENT& e) { return e.name == child_name; });
    }
    // The elements of that name at any depth below this one, in the order of the document.
    std::vector<const XMLELEMENT*> descendants(std::string_view descendant_name) const;
    // The element's own text, followed by that of everything in it.
    std::string allText() const;

    // The attribute's value; empty if it is missing.
    const std::string& attribute(std::string_view attribute_name) const;
    // Replaces the attribute's value or appends the attribute, and returns this element.
    XMLELEMENT& set(std::string_view attribute_name, std::string value);

    // These append a child and return it.
    XMLELEMENT& add(std::string child_name, std::string child_text = {});
    XMLELEMENT& add(std::string child_name, long long number);
    XMLELEMENT& addCDATA(std::string child_name, std::string child_text);
    XMLELEMENT& append(XMLELEMENT element);
};

// The root element of a document. It is the missing element, and `problem` tells why, if the document isn't
// well-formed, has a DOCTYPE or is nested more than 100 deep. Comments and texts that are only white space are dropped.
XMLELEMENT KXXmlRead(std::string_view document, std::string* problem = nullptr);

constexpr int XML_ONE_LINE = -1;

// The element as text, without a declaration; the missing element gives nothing. With an indent of 0 or more blanks a
// level, each element has a line of its own, the last one ended too. An element without content is written <name/>.
// Texts and attribute values are escaped, a CDATA section is split at "]]>", and characters that XML forbids are
// dropped.
std::string KXXmlWrite(const XMLELEMENT& element, int indent = XML_ONE_LINE);
