#pragma once
// Walking the XML documents in which HP's kits describe printers. Names are compared as written, prefix included.

#include <QDomElement>
#include <string>
#include <vector>

namespace hp {

// The child elements of that name, or all child elements, in document order. A null parent has none.
inline std::vector<QDomElement> children(const QDomNode& parent, const QString& name = {})
{
    std::vector<QDomElement> found;
    for (auto child = parent.firstChildElement(name); !child.isNull(); child = child.nextSiblingElement(name))
        found.push_back(child);
    return found;
}

// Both give UTF-8, and an empty text for what is missing.
inline std::string attribute(const QDomElement& element, const char* name)
{
    return element.attribute(name).toStdString();
}
inline std::string childText(const QDomNode& parent, const char* name)
{
    return parent.firstChildElement(name).text().toStdString();
}

}  // namespace hp
