#pragma once
// Small PDF files and CxF documents, written by hand.

#include "kxlib/files/membuf.h"

#include <memory>
#include <string>
#include <vector>

namespace pdf::fixture {

// The entry of a cross-reference table for an object in use.
inline std::string entryAt(std::size_t offset)
{
    const std::string digits = std::to_string(offset);
    return std::string(10 - digits.size(), '0') + digits + " 00000 n \n";
}

// This appends objects that are numbered from `first`, their cross-reference table and a trailer with these entries.
inline std::string withSection(std::string file, unsigned first, const std::vector<std::string>& objects,
                               const std::string& trailer)
{
    std::string table = "xref\n" + std::to_string(first) + ' ' + std::to_string(objects.size()) + '\n';
    for (const std::string& object : objects) {
        table += entryAt(file.size());
        file += std::to_string(first++) + " 0 obj\n" + object + "\nendobj\n";
    }
    return file + table + "trailer\n<< " + trailer + " /Size " + std::to_string(first) + " >>\nstartxref\n" +
           std::to_string(file.size()) + "\n%%EOF\n";
}

// The objects are numbered from 1.
inline std::string pdfOf(const std::vector<std::string>& objects, const std::string& trailer = "/Root 1 0 R")
{
    return withSection("%PDF-1.4\n", 1, objects, trailer);
}

// The result is the trailer entry with which an update of the file names the section before it.
inline std::string previousOf(const std::string& file)
{
    return "/Prev " + std::to_string(std::stoul(file.substr(file.rfind("startxref") + 9)));
}

inline std::string streamOf(const std::string& data, const std::string& entries = {})
{
    return "<< /Length " + std::to_string(data.size()) + ' ' + entries + " >>\nstream\n" + data + "\nendstream";
}

// The result is the buffer's content without its final NUL, or "null".
inline std::string textOf(const std::unique_ptr<KXMEMBUF>& buffer)
{
    if (!buffer) return "null";
    const std::string text(buffer->ptr(), buffer->ptr() + buffer->size());
    return text.ends_with('\0') ? text.substr(0, text.size() - 1) : "no NUL at the end";
}

inline std::string cxfOf(const std::string& objects, const std::string& specifications = {},
                         const std::string& inks = {})
{
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<cc:CxF xmlns:cc=\"http://colorexchangeformat.com/CxF3-core\">"
           "<cc:Resources><cc:ObjectCollection>" +
           objects + "</cc:ObjectCollection><cc:ColorSpecificationCollection>" + specifications +
           "</cc:ColorSpecificationCollection></cc:Resources><cc:CustomResources>" + inks +
           "</cc:CustomResources></cc:CxF>";
}

// The object's Id is its name with an 'i' before it.
inline std::string cxfObject(const std::string& name, const std::string& content)
{
    return "<cc:Object ObjectType=\"Target\" Name=\"" + name + "\" Id=\"i" + name + "\">" + content + "</cc:Object>";
}

// The result is the ColorValues of an L*a*b* colour with that lightness.
inline std::string cxfLab(int lightness, const std::string& spectrum = {})
{
    return "<cc:ColorValues><cc:ColorCIELab ColorSpecification=\"s\"><cc:L>" + std::to_string(lightness) +
           "</cc:L><cc:A>-1.5</cc:A><cc:B>20.25</cc:B></cc:ColorCIELab>" + spectrum + "</cc:ColorValues>";
}

}  // namespace pdf::fixture
