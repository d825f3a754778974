/*
 * Reads XML into a tree of XMLELEMENT values and writes such a tree as text. KXXmlRead trims the
 * document, counts the attributes of its tags and then turns the parser's events into elements by
 * means of a stack of open ones. Its own limits are raised as errors of the reader, so one test at
 * the end decides on success. KXXmlWrite hands one output string down the recursion of
 * writeElement; texts and attribute values are filtered and escaped on the way, names are written
 * as they are.
 */
#include "kxlib/xml/xml.h"

#include <QXmlStreamReader>
#include <algorithm>
#include <climits>

namespace {

// Trees are copied, written and freed by recursion, so a peer must not choose their depth.
constexpr std::size_t deepest_nesting = 100;
// The parser compares each attribute of a tag with all before it: a megabyte of them would take minutes.
constexpr std::size_t most_attributes = 2000;
// Exactly the characters that XML counts as white space; a no-break space, for example, is text.
constexpr std::string_view white_space = " \t\r\n";

// This looks at bytes, so it is exact for UTF-8 and for the encodings of one byte a character.
bool hasCrowdedTag(std::string_view document)
{
    bool in_tag = false;
    char open_quote = 0;
    std::size_t attributes = 0;
    for (const char c : document) {
        // Starting afresh here also ends a quote that was never closed, such as the apostrophe of
        // "don't" in a comment.
        if (c == '<') {  // it can't stand inside a tag, not even in quotes
            in_tag = true;
            open_quote = 0;
            attributes = 0;
        } else if (open_quote) {
            if (c == open_quote) open_quote = 0;
        } else if (c == '>' || c == '[') {  // the bracket begins a CDATA section
            // A ">" within quotes doesn't get here, as the branch for an open quote comes first,
            // so it doesn't end the tag.
            in_tag = false;
        } else if (in_tag && (c == '"' || c == '\'')) {
            open_quote = c;
            // Opening quotes stand for attributes, since each value has one. The 2000th still
            // passes, the next one doesn't.
            if (++attributes > most_attributes) return true;
        }
    }
    return false;
}

// The text as valid UTF-8, without the characters that XML 1.0 forbids.
std::string allowedCharacters(const std::string& text)
{
    if (std::ranges::all_of(text, [](unsigned char c) { return c >= 0x20 && c < 0x80; })) return text;
    QString allowed;
    // fromUtf8 puts U+FFFD for invalid bytes, which the test below lets through. Characters beyond
    // U+FFFF come as two surrogates, both of which pass, so they survive as a pair.
    for (const QChar character : QString::fromUtf8(text.data(), static_cast<int>(text.size()))) {
        const unsigned code = character.unicode();
        if (code < 0x20 ? code == '\t' || code == '\n' || code == '\r' : code < 0xFFFE) allowed += character;
    }
    return allowed.toStdString();
}

// Escaping ">" keeps "]]>" out of plain text, where XML forbids it. A parser would turn a raw
// carriage return into a line feed, and line feeds and tabs in an attribute into blanks; as
// character references they come back unchanged.
void writeEscaped(std::string& out, const std::string& text, bool in_attribute)
{
    for (const char c : allowedCharacters(text)) {
        if (c == '&') out += "&amp;";
        else if (c == '<') out += "&lt;";
        else if (c == '>') out += "&gt;";
        else if (c == '\r') out += "&#xd;";
        else if (in_attribute && c == '"') out += "&quot;";
        else if (in_attribute && c == '\n') out += "&#xa;";
        else if (in_attribute && c == '\t') out += "&#x9;";
        else out += c;
    }
}

void writeCDATA(std::string& out, const std::string& text)
{
    const std::string allowed = allowedCharacters(text);
    std::string_view rest = allowed;
    out += "<![CDATA[";
    // The cut falls between "]]" and ">", so neither section contains the end mark: "a]]>b"
    // becomes one section with "a]]" and another with ">b".
    for (std::size_t end = rest.find("]]>"); end != rest.npos; end = rest.find("]]>")) {
        out += rest.substr(0, end + 2);
        out += "]]><![CDATA[";
        rest.remove_prefix(end + 2);
    }
    out += rest;
    out += "]]>";
}

void writeElement(std::string& out, const XMLELEMENT& element, int indent, int depth)
{
    if (!element) return;
    const bool lines = indent >= 0;
    // The test matters as XML_ONE_LINE is negative: times the depth it would turn into a huge
    // length.
    const std::string margin(lines ? indent * depth : 0, ' ');
    out += margin + '<' + element.name;
    for (const auto& [name, value] : element.attributes) {
        out += ' ' + name + "=\"";
        writeEscaped(out, value, true);
        out += '"';
    }
    // The flag counts as text even when the text is empty, so an empty CDATA section isn't
    // shortened to an empty tag.
    const bool has_text = element.cdata || !element.text.empty();
    if (!has_text && element.children.empty()) {
        out += "/>";
    } else {
        out += '>';
        if (element.cdata) writeCDATA(out, element.text);
        else writeEscaped(out, element.text, false);
        // Line ends beside a text would become part of it.
        const bool child_lines = lines && !has_text;
        if (child_lines) out += '\n';
        for (const XMLELEMENT& child : element.children)
            writeElement(out, child, child_lines ? indent : XML_ONE_LINE, depth + 1);
        if (child_lines) out += margin;
        out += "</" + element.name + '>';
    }
    if (lines) out += '\n';
}

// An element is entered before its own descendants, which gives document order. The pointers lead
// into the tree, so they last only as long as its elements.
void collect(const XMLELEMENT& element, std::string_view name, std::vector<const XMLELEMENT*>& found)
{
    for (const XMLELEMENT& child : element.children) {
        if (child.name == name) found.push_back(&child);
        collect(child, name, found);
    }
}

// Printers put line ends before a document, and kits count the NUL behind it. UTF-16 is left as it is.
std::string_view withoutPadding(std::string_view document)
{
    // In little-endian UTF-16 a final ">" is the bytes 3E 00, and dropping the NUL would cut the
    // character in half.
    if (document.starts_with("\xFF\xFE")) return document;
    // An XML declaration is only allowed at the very start. For a document of nothing but white
    // space the search gives npos, which the minimum turns into the full size.
    document.remove_prefix(std::min(document.find_first_not_of(white_space), document.size()));
    while (document.ends_with('\0')) document.remove_suffix(1);
    return document;
}

}  // namespace

const XMLELEMENT& XMLELEMENT::child(std::string_view child_name) const
{
    // Static, so that the returned reference outlives the call, and a further child() on it ends
    // here again.
    static const XMLELEMENT missing;
    const auto found = std::ranges::find(children, child_name, &XMLELEMENT::name);
    return found == children.end() ? missing : *found;
}

XMLELEMENT* XMLELEMENT::find(std::string_view child_name)
{
    const auto found = std::ranges::find(children, child_name, &XMLELEMENT::name);
    return found == children.end() ? nullptr : &*found;
}

std::vector<const XMLELEMENT*> XMLELEMENT::descendants(std::string_view descendant_name) const
{
    std::vector<const XMLELEMENT*> found;
    collect(*this, descendant_name, found);
    return found;
}

std::string XMLELEMENT::allText() const
{
    // Texts on both sides of a child were joined when read, so an element with "x", a child with
    // "y", then "z" yields "xzy".
    std::string whole = text;
    for (const XMLELEMENT& element : children) whole += element.allText();
    return whole;
}

const std::string& XMLELEMENT::attribute(std::string_view attribute_name) const
{
    static const std::string missing;
    for (const auto& [key, value] : attributes)
        if (key == attribute_name) return value;
    return missing;
}

XMLELEMENT& XMLELEMENT::set(std::string_view attribute_name, std::string value)
{
    const auto found =
        std::ranges::find_if(attributes, [&](const auto& entry) { return entry.first == attribute_name; });
    if (found == attributes.end()) attributes.emplace_back(attribute_name, std::move(value));
    else found->second = std::move(value);
    return *this;
}

XMLELEMENT& XMLELEMENT::add(std::string child_name, std::string child_text)
{
    return append({.name = std::move(child_name), .text = std::move(child_text)});
}

XMLELEMENT& XMLELEMENT::add(std::string child_name, long long number)
{
    return add(std::move(child_name), std::to_string(number));
}

XMLELEMENT& XMLELEMENT::addCDATA(std::string child_name, std::string child_text)
{
    return append({.name = std::move(child_name), .text = std::move(child_text), .cdata = true});
}

// A std::list leaves its other elements in place when it grows; KXXmlRead relies on this for its
// pointers to open elements.
XMLELEMENT& XMLELEMENT::append(XMLELEMENT element) { return children.emplace_back(std::move(element)); }

XMLELEMENT KXXmlRead(std::string_view document, std::string* problem)
{
    document = withoutPadding(document);
    const int size = static_cast<int>(std::min<std::size_t>(document.size(), INT_MAX));
    // fromRawData doesn't copy, so the bytes behind the view must last as long as the reader.
    QXmlStreamReader reader(QByteArray::fromRawData(document.data(), size));
    // Otherwise a prefix that isn't declared would be an error.
    reader.setNamespaceProcessing(false);
    // An error raised now makes atEnd() true at once, so the loop never starts and the parser
    // doesn't touch the crowded tag.
    if (hasCrowdedTag(document)) reader.raiseError("An element has too many attributes.");

    XMLELEMENT top;
    // The nameless top takes the root as its child, so open.back() is valid before the first
    // element and after the last.
    std::vector<XMLELEMENT*> open{&top};
    std::string text;  // the reader hands a text over in pieces
    // White space can be judged only once the pieces are joined: in "a", " ", "b" the blank must
    // stay. Hence this runs just where a text ends, at a tag or a CDATA section.
    const auto endText = [&] {
        if (text.find_first_not_of(white_space) != text.npos) open.back()->text += text;
        text.clear();
    };
    while (!reader.atEnd()) {
        switch (reader.readNext()) {
        case QXmlStreamReader::DTD: reader.raiseError("A document type declaration is not allowed."); break;
        case QXmlStreamReader::StartElement:
            endText();
            open.push_back(&open.back()->add(reader.qualifiedName().toString().toStdString()));
            for (const QXmlStreamAttribute& attribute : reader.attributes())
                open.back()->attributes.emplace_back(attribute.qualifiedName().toString().toStdString(),
                                                     attribute.value().toString().toStdString());
            // The top doesn't count, hence the 1: a hundred nested elements pass, the next one is
            // refused.
            if (open.size() - 1 > deepest_nesting) reader.raiseError("The elements are nested too deeply.");
            break;
        case QXmlStreamReader::EndElement:
            endText();
            open.pop_back();
            break;
        case QXmlStreamReader::Characters:
            if (reader.isCDATA()) {
                // The plain text before the section is settled first, to keep the order. The
                // section's own text bypasses the white space test, so blanks in it are kept.
                endText();
                open.back()->cdata = true;
                open.back()->text += reader.text().toString().toStdString();
            } else {
                text += reader.text().toString().toStdString();
            }
            break;
        default: break;
        }
    }
    // After an error the tree may be half built, so it is given up as a whole. Moving the root out
    // spares a deep copy.
    if (!reader.hasError() && !top.children.empty()) return std::move(top.children.front());
    // Lines are counted from the trimmed start, so blank lines before the document aren't
    // included.
    if (problem) *problem = "line " + std::to_string(reader.lineNumber()) + ": " + reader.errorString().toStdString();
    return {};
}

std::string KXXmlWrite(const XMLELEMENT& element, int indent)
{
    std::string out;
    writeElement(out, element, indent, 0);
    return out;
}
