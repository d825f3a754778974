#pragma once
// Small files and XML documents, for the library's own use.

#include <QDomDocument>
#include <optional>
#include <vector>

namespace freshen {

// The directory that an update file is unpacked into. A catalog in a directory of this name has its packages beside it.
inline const QString local_directory_name = "kx_tmp_freshen_dir";

// Catalogs, signatures and trust files are held in memory before anything has vouched for them.
constexpr qint64 largest_document = 16 << 20;  // bytes

// The result is empty if the file is unreadable or larger than that.
std::optional<QByteArray> readFile(const QString& path);
// The old file stays unless the new one is complete. A failure is logged.
bool replaceFile(const QString& path, const QByteArray& content);
// A link is removed, not followed.
bool removeTree(const QString& path);

QDomDocument newDocument(const QString& root, const QString& version);
void appendTextElement(QDomNode parent, const QString& tag, const QString& text);
// Unlike a QDomNodeList, the result stays as it is while the document changes.
std::vector<QDomElement> elementsBelow(const QDomElement& parent, const QString& tag);
void detach(const QDomNode& node);

}  // namespace freshen
