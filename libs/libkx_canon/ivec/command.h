#pragma once
// The XML documents by which an IVEC printer is told what to do, in a print file or over HTTP.

#include "kxlib/xml/xml.h"

#include <string>

namespace canon {

// The first line of command documents and of the media library file.
constexpr const char* IVEC_DECLARATION = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n";

// The value of xmlns:ivec. Its host is the setting canon_namespace_host.
std::string ivecNamespace();

struct IVECCOMMAND {
    std::string operation;
    std::string servicetype = "print";
    bool vendor_namespace = false;  // the root also declares xmlns:vcn
    XMLELEMENT parameters{"ivec:param_set"};
};

// The whole document, from its declaration to "</cmd>".
std::string ivecCommandDocument(IVECCOMMAND command, int indent = XML_ONE_LINE);

// A text of a printer's document without the CR and LF characters that printers scatter in it.
std::string withoutLineEnds(std::string text);

}  // namespace canon
