/*
 * Reads the product's names from the item store at each call, with a fallback for a missing
 * record, and the host name from Qt.
 */
#include "programs/servercontrol/product.h"

#include "kxlib/store/settings.h"

#include <QObject>
#include <QSysInfo>

namespace manager {

QString productName()
{
    const std::optional<OEMINFO> info = KXGetOEMInfo();
    return info ? QString::fromStdString(info->product) : "Unknown";
}

QString productKey() { return QString::fromStdString(KXGetOEMInfo().value_or(OEMINFO()).product_key); }

QString productDescription()
{
    // The names are escaped because a < in one would otherwise start a tag.
    return QObject::tr("<b>%1 %2</b><br>Raster image processor and print server on %3")
        .arg(productName().toHtmlEscaped(), product_version, machineName().toHtmlEscaped());
}

QString machineName() { return QSysInfo::machineHostName(); }

}  // namespace manager
