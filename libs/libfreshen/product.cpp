/*
 * Keeps the product's identity in step with the XML file that records it. setProductInformation()
 * starts from an identity the host supplies and creates or replaces the file when it doesn't
 * match, while setup() takes the identity from an existing file. product_changed_ marks additions
 * in memory that the file doesn't have yet; a successful read or write of the file clears it. Most
 * steps return an error code and also leave it in error_.
 */
#include "kxlib/system/start.h"
#include "libs/libfreshen/documents.h"
#include "libs/libfreshen/freshen.h"

#include <QDir>

using namespace freshen;

namespace {

const QString product_file_ending = "/etc/productinfo.xml";
const QString product_file_version = "1.1";

// A short name outside this map is shown as "OEM product", unless a product name has been set.
const std::map<QString, QString> own_products = {{"orvane", "Kelvaro Orvane"},
                                                 {"halvren", "Kelvaro Halvren"},
                                                 {"quenta", "Quenta"},
                                                 {"kxclient", "Kelvaro Client"},
                                                 {"j4", "J4 Client"}};

}  // namespace

Freshen::Freshen(QWidget* parent, const QString& shortName, int major, int minor, int point, std::int64_t buildTime)
    : parent_(parent)
{
    setProductInformation(shortName, major, minor, point, buildTime);
}

Freshen::~Freshen()
{
    // The task's thread has to end first, since its work may still use what is removed next.
    park();
    discardCatalogFile();
}

int Freshen::setProductInformation(const QString& shortName, int major, int minor, int point, std::int64_t)
{
    short_name_ = shortName;
    // A negative major or minor becomes -1, the value that disable() sets too: -5 gives -1. A
    // negative point version becomes 0.
    major_ = std::max(major, -1);
    minor_ = std::max(minor, -1);
    point_version_ = std::max(point, 0);
    // Cleared before the search, so enabled() is false if no etc directory turns up, even while
    // product_ still holds an older document.
    product_file_.clear();
    const std::optional<QString> etc = findEtcDirectory();
    return identityKnown() && etc ? setProductXmlFile(*etc + "/productinfo.xml") : setError(NOT_SET_UP);
}

int Freshen::setProductName(const QString& name)
{
    product_name_ = name;
    return setError(OK);
}

int Freshen::setup(const QString& productFile, const QString& catalogFile)
{
    // The earlier identity and both documents go first, so that a failure below can't leave them
    // mixed with the new file.
    disable();
    product_file_ = productFile;
    if (!productDir().isEmpty()) KXReadConfiguration((productDir() + "/etc/kx.conf").toStdString());
    if (reloadProductXmlFile() != OK) return error_;
    const QStringList version = productVersion().split('.');
    // Exactly two parts are accepted: "9.1" gives 9 and 1, but "9" and "9.1.2" end here.
    if (version.size() != 2) return setError(UNKNOWN_PRODUCT);
    major_ = version[0].toUShort();
    minor_ = version[1].toUShort();
    short_name_ = productShortname();
    product_name_ = productName();
    return catalogFile.isEmpty() ? setError(OK) : setUpdatesXmlFile(catalogFile);
}

bool Freshen::enabled() const { return identityKnown() && !product_file_.isEmpty() && !product_.isNull(); }

void Freshen::disable()
{
    major_ = minor_ = -1;
    for (QString* text : {&short_name_, &product_name_, &product_file_, &cache_directory_}) text->clear();
    product_.clear();
    catalog_.clear();
    product_changed_ = false;
    clearDownloadExtras();
    setError(NOT_SET_UP);
}

std::optional<QString> Freshen::findEtcDirectory()
{
    for (const char* candidate : {"etc", "../etc", "../../etc", "../../../etc"})
        if (QFile::exists(candidate)) return QFileInfo(candidate).canonicalFilePath();
    return std::nullopt;
}

int Freshen::setProductXmlFile(const QString& path)
{
    product_file_ = path;
    product_.clear();
    catalog_.clear();
    // A file just created is read back like an existing one, so both go through the same check.
    if (!QFile::exists(product_file_) && createDefaultProductXmlFile() != OK) return error_;
    return reloadProductXmlFile() == OK ? checkProductXmlFile() : error_;
}

int Freshen::createDefaultProductXmlFile()
{
    catalog_.clear();
    // The document starts anew: lists that recordList() added to the old one aren't carried over.
    product_ = newDocument("productinfo", product_file_version);
    appendTextElement(productRoot(), "name", thisProductName());
    appendTextElement(productRoot(), "shortname", short_name_);
    appendTextElement(productRoot(), "version", thisProductVersion());
    appendTextElement(productRoot(), "platform", thisProductPlatform());
    appendTextElement(productRoot(), "architecture", thisProductArchitecture());
    return updateProductXmlFile();
}

int Freshen::checkProductXmlFile()
{
    // A file of another format, product, version or platform is replaced. On a match, error_ is
    // still the OK that reloadProductXmlFile() has just set.
    const bool describes_this = productRoot().attribute("version") == product_file_version &&
                                productShortname() == short_name_ && productName() == thisProductName() &&
                                productVersion() == thisProductVersion() && productPlatform() == thisProductPlatform();
    return describes_this ? error_ : createDefaultProductXmlFile();
}

int Freshen::reloadProductXmlFile()
{
    if (product_file_.isEmpty()) return setError(NOT_SET_UP);
    createCache();
    const std::optional<QByteArray> content = readFile(product_file_);
    if (!content) return setError(UNKNOWN_PRODUCT);
    // Text that doesn't parse leaves product_ null, yet the result is OK. setProductXmlFile() then
    // compares the content and writes a new file.
    if (!product_.setContent(*content)) product_.clear();
    product_changed_ = false;
    updateDownloadExtrasList();
    return setError(OK);
}

// The updater installs additional software while the host runs; the host's next write must keep those records.
void Freshen::catchUpWithProductFile()
{
    // Additions not yet written take precedence, as reading the file would lose them.
    if (!enabled() || product_changed_) return;
    // Parsed into a document of its own, so a missing or broken file leaves product_ as it was.
    QDomDocument current;
    if (current.setContent(readFile(product_file_).value_or(QByteArray()))) product_ = current;
}

int Freshen::updateProductXmlFile()
{
    if (product_file_.isEmpty() || product_.isNull()) return setError(UNKNOWN_PRODUCT);
    // After a failed write product_changed_ keeps its value, so unsaved records stay protected
    // from catchUpWithProductFile().
    if (!replaceFile(product_file_, product_.toByteArray(1))) return setError(NOT_WRITTEN);
    product_changed_ = false;
    return setError(OK);
}

QDomElement Freshen::recordList(const QString& tag)
{
    const QDomElement list = productRoot().firstChildElement(tag);
    if (!list.isNull()) return list;
    // Even an empty new list counts as a change. Otherwise catchUpWithProductFile() could replace
    // the document that the returned element belongs to.
    product_changed_ = true;
    return productRoot().appendChild(product_.createElement(tag)).toElement();
}

QString Freshen::productDir() const
{
    // For example, "/opt/x/etc/productinfo.xml" gives "/opt/x". Any path without that ending gives
    // an empty string, and setup() then reads no kx.conf.
    return product_file_.endsWith(product_file_ending) ? product_file_.chopped(product_file_ending.size()) : QString();
}

QString Freshen::productPlatformArchitecture() const
{
    if (productArchitecture().isEmpty()) return {};
    const QString platform = productPlatform();
    // "windows" with "x86_64" gives "win64", and "linux" with any other architecture gives
    // "linux32". "macosx" carries no bits, and an unknown platform gives an empty string.
    const QString bits = productArchitecture() == "x86_64" ? "64" : "32";
    if (platform == "windows") return "win" + bits;
    if (platform == "linux") return "linux" + bits;
    return platform == "macosx" ? platform : QString();
}

QString Freshen::thisProductName() const
{
    if (!product_name_.isEmpty() || short_name_.isEmpty()) return product_name_;
    return isKelvaroProduct() ? own_products.at(short_name_) : "OEM product";
}

QString Freshen::thisProductVersion() const { return QString("%1.%2").arg(major_).arg(minor_); }

bool Freshen::isKelvaroProduct() const { return own_products.contains(short_name_); }
