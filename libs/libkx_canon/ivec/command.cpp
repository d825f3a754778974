/*
 * Builds the XML command documents as text: the operation and its parameters are put in a tree
 * under a cmd root, which is then written behind the declaration.
 */
#include "libs/libkx_canon/ivec/command.h"

#include "kxlib/output/page_data.h"

namespace canon {

namespace {

std::string namespaceNamed(const char* name)
{
    return KXMakerValues().canon_namespace_host + "/ns/cmd/2008/07/" + name;
}

}  // namespace

std::string ivecNamespace() { return namespaceNamed("common/"); }

std::string ivecCommandDocument(IVECCOMMAND command, int indent)
{
    XMLELEMENT root{"cmd"};
    root.set("xmlns:ivec", ivecNamespace());
    if (command.vendor_namespace) root.set("xmlns:vcn", namespaceNamed("canon/"));
    XMLELEMENT& contents = root.add("ivec:contents");
    contents.add("ivec:operation", command.operation);
    // The service type is set on the parameter set after it has moved into the tree, since
    // command.parameters is no longer of use then.
    contents.append(std::move(command.parameters)).set("servicetype", command.servicetype);

    std::string document = IVEC_DECLARATION + KXXmlWrite(root, indent);
    if (document.ends_with('\n')) document.pop_back();
    return document;
}

std::string withoutLineEnds(std::string text)
{
    std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
    return text;
}

}  // namespace canon
