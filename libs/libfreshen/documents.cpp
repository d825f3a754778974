#define KX_LOG_SOURCE "freshen"
#include "libs/libfreshen/documents.h"

#include "kxlib/log/log.h"

#include <QFile>
#include <QSaveFile>
#include <filesystem>

namespace freshen {

std::optional<QByteArray> readFile(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || file.size() > largest_document) return std::nullopt;
    return file.readAll();
}

bool replaceFile(const QString& path, const QByteArray& content)
{
    QSaveFile file(path);
    if (file.open(QIODevice::WriteOnly) && file.write(content) == content.size() && file.commit()) return true;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", qUtf8Printable(path), qUtf8Printable(file.errorString()));
    return false;
}

bool removeTree(const QString& path)
{
    std::error_code error;
    std::filesystem::remove_all(path.toStdString(), error);
    return !error;
}

QDomDocument newDocument(const QString& root, const QString& version)
{
    QDomDocument document;
    document.appendChild(document.createProcessingInstruction("xml", R"(version="1.0" encoding="UTF-8")"));
    document.appendChild(document.createElement(root)).toElement().setAttribute("version", version);
    return document;
}

void appendTextElement(QDomNode parent, const QString& tag, const QString& text)
{
    QDomDocument document = parent.ownerDocument();
    parent.appendChild(document.createElement(tag)).appendChild(document.createTextNode(text));
}

std::vector<QDomElement> elementsBelow(const QDomElement& parent, const QString& tag)
{
    std::vector<QDomElement> elements;
    const QDomNodeList found = parent.elementsByTagName(tag);
    for (int i = 0; i < found.size(); ++i) elements.push_back(found.at(i).toElement());
    return elements;
}

void detach(const QDomNode& node) { node.parentNode().removeChild(node); }

}  // namespace freshen
