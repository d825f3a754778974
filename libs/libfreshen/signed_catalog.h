#pragma once
// A catalog counts only when its signature holds. These run on a task's thread.

#include "libs/libfreshen/errors.h"
#include "libs/libfreshen/transfer.h"

#include <QDomDocument>

namespace freshen {

struct CATALOG {
    int result = OK;
    QString problem;  // what the user is told of a failure, in rich text; empty: the result's own text
    bool proxy_wants_password = false;
    QDomDocument document;  // null after a failure
};

CATALOG fetchCatalog(const QString& url, const CHANNEL& channel);
// An update file is an archive of a catalog, its signature and its packages. It is unpacked into the directory.
CATALOG unpackUpdateFile(const QString& file, const QString& directory, const CHANNEL& channel);

// What the user is told of a transfer that has failed, in rich text. The number is HTTP's, or else that of the network
// library.
QString describeFailure(const QString& failure, const QString& url, const ANSWER& answer);

}  // namespace freshen
