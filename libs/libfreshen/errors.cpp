#include "libs/libfreshen/freshen.h"

#include <span>

using namespace freshen;

namespace {

struct ERRORTEXT {
    int number;
    const char* text;
};

// clang-format off
// result, text
constexpr ERRORTEXT result_texts[] = {
    {DAMAGED_ARCHIVE,     QT_TRANSLATE_NOOP("Freshen", "Archive is damaged for")},
    {NOT_EXTRACTED,       QT_TRANSLATE_NOOP("Freshen", "Failed to exctract")},
    {UNKNOWN_PRODUCT,     QT_TRANSLATE_NOOP("Freshen", "Unknown product encountered while installing")},
    {NOT_WRITTEN,         QT_TRANSLATE_NOOP("Freshen", "Database update failed while installing")},
    {NOT_DECOMPRESSED,    QT_TRANSLATE_NOOP("Freshen", "Decompression of archive failed while installing")},
    {DOWNLOAD_FAILED,     QT_TRANSLATE_NOOP("Freshen", "Failed to download update file while installing")},
    {NO_CATALOG,          QT_TRANSLATE_NOOP("Freshen", "Failed to download catalog while installing")},
    {NOT_SET_UP,          QT_TRANSLATE_NOOP("Freshen", "No product configured encountered while installing")},
    {BAD_URL,             QT_TRANSLATE_NOOP("Freshen", "Bad URL encountered while installing")},
    {UPDATER_NOT_STARTED, QT_TRANSLATE_NOOP("Freshen", "Failed to launch the Software Update program")},
    {UPDATER_NOT_FOUND,   QT_TRANSLATE_NOOP("Freshen", "Could not find the Software Update program")},
    {OTHER_PRODUCT,       QT_TRANSLATE_NOOP("Freshen", "The selected update file is for a different product")},
    {OTHER_PLATFORM,      QT_TRANSLATE_NOOP("Freshen", "The selected update file is for a different operating system")},
    {WRONG_DIGEST,        QT_TRANSLATE_NOOP("Freshen", "SHA256 checksum verification failed for")},
    {NO_DIRECTORY,        QT_TRANSLATE_NOOP("Freshen", "Creation of a directory failed")},
    {WRONG_SIGNATURE,     QT_TRANSLATE_NOOP("Freshen", "Signature verification failed.")},
    {NO_LOCAL_CATALOG,    QT_TRANSLATE_NOOP("Freshen", "Failed to load catalog from file")},
};

// QNetworkReply::NetworkError, text
constexpr ERRORTEXT network_texts[] = {
    {1, QT_TRANSLATE_NOOP("Freshen", "The remote server refused the connection (the server is not accepting requests)")},
    {2, QT_TRANSLATE_NOOP("Freshen", "The remote server closed the connection prematurely, before the entire reply was received and processed")},
    {3, QT_TRANSLATE_NOOP("Freshen", "The remote host name was not found (invalid hostname)")},
    {4, QT_TRANSLATE_NOOP("Freshen", "The connection to the remote server timed out")},
    {5, QT_TRANSLATE_NOOP("Freshen", "The operation was canceled via calls to abort() or close() before it was finished.")},
    {6, QT_TRANSLATE_NOOP("Freshen", "The SSL/TLS handshake failed and the encrypted channel could not be established.")},
    {7, QT_TRANSLATE_NOOP("Freshen", "The connection was broken due to disconnection from the network, however the system has initiated roaming to another access point.")},
    {8, QT_TRANSLATE_NOOP("Freshen", "The connection was broken due to disconnection from the network or failure to start the network.")},
    {9, QT_TRANSLATE_NOOP("Freshen", "The background request is not currently allowed due to platform policy.")},
    {10, QT_TRANSLATE_NOOP("Freshen", "Too many redicrects encountered.")},
    {11, QT_TRANSLATE_NOOP("Freshen", "Insecure redirect encountered.")},
    {99, QT_TRANSLATE_NOOP("Freshen", "an unknown network-related error was detected")},
    {101, QT_TRANSLATE_NOOP("Freshen", "The connection to the proxy server was refused (the proxy server is not accepting requests)")},
    {102, QT_TRANSLATE_NOOP("Freshen", "The proxy server closed the connection prematurely, before the entire reply was received and processed")},
    {103, QT_TRANSLATE_NOOP("Freshen", "The proxy host name was not found (invalid proxy hostname)")},
    {104, QT_TRANSLATE_NOOP("Freshen", "The connection to the proxy timed out or the proxy did not reply in time to the request sent")},
    {105, QT_TRANSLATE_NOOP("Freshen", "The proxy requires authentication in order to honour the request but did not accept any credentials offered")},
    {199, QT_TRANSLATE_NOOP("Freshen", "an unknown proxy-related error was detected")},
    {201, QT_TRANSLATE_NOOP("Freshen", "The access to the remote content was denied (similar to HTTP error 401)")},
    {202, QT_TRANSLATE_NOOP("Freshen", "The operation requested on the remote content is not permitted")},
    {203, QT_TRANSLATE_NOOP("Freshen", "The remote content was not found at the server (similar to HTTP error 404)")},
    {204, QT_TRANSLATE_NOOP("Freshen", "The remote server requires authentication to serve the content but the credentials provided were not accepted (if any)")},
    {205, QT_TRANSLATE_NOOP("Freshen", "The request needed to be sent again, but this failed for example because the upload data could not be read a second time.")},
    {206, QT_TRANSLATE_NOOP("Freshen", "The request could not be completed due to a conflict with the current state of the resource.")},
    {207, QT_TRANSLATE_NOOP("Freshen", "The requested resource is no longer available at the server.")},
    {299, QT_TRANSLATE_NOOP("Freshen", "an unknown error related to the remote content was detected")},
    {301, QT_TRANSLATE_NOOP("Freshen", "he Network Access API cannot honour the request because the protocol is not known")},
    {302, QT_TRANSLATE_NOOP("Freshen", "The requested operation is invalid for this protocol")},
    {399, QT_TRANSLATE_NOOP("Freshen", "a breakdown in protocol was detected (parsing error, invalid or unexpected responses, etc.)")},
    {401, QT_TRANSLATE_NOOP("Freshen", "The server encountered an unexpected condition which prevented it from fulfilling the request.")},
    {402, QT_TRANSLATE_NOOP("Freshen", "The server does not support the functionality required to fulfill the request.")},
    {403, QT_TRANSLATE_NOOP("Freshen", "The server is unable to handle the request at this time.")},
    {499, QT_TRANSLATE_NOOP("Freshen", "an unknown error related to the server response was detected.")},
};
// clang-format on

QString textOf(std::span<const ERRORTEXT> table, int number)
{
    const auto row = std::ranges::find(table, number, &ERRORTEXT::number);
    return row == table.end() ? QString() : Freshen::tr(row->text);
}

}  // namespace

QString Freshen::networkErrorString(QNetworkReply::NetworkError error) { return textOf(network_texts, error); }

QString Freshen::errorMessage(const QString& detail) const
{
    if (error_ == OK || error_ == CANCELLED) return {};
    QString text = textOf(result_texts, error_);
    if (text.isEmpty()) text = tr("Unknown error while installing");
    if (error_ == UPDATER_NOT_STARTED || error_ == UPDATER_NOT_FOUND) return text;
    if (!detail.isEmpty()) text += ' ' + detail.toHtmlEscaped();
    if (error_ != NOT_EXTRACTED) return text;
    return text + (detail.isEmpty() ? "<br>" : " <br>") +
           tr("Check that the software you are trying to update is not running and that you have adminitrative rights. "
              "Then try again");
}

void Freshen::displayError(const QString& detail) const
{
    displayError({}, errorMessage(detail), QMessageBox::Critical);
}

void Freshen::displayError(const QString& title, const QString& text, QMessageBox::Icon icon) const
{
    if (text.isEmpty()) return;
    const QString heading = thisProductName() + ": " + (title.isEmpty() ? tr("Software update") : title);
    QMessageBox box(icon, heading, heading, QMessageBox::Ok, parent_);
    box.setInformativeText("<p>" + text + "</p>");
    box.exec();
}
