#pragma once
// An update service on the loopback interface, with a CA and a signing key that openssl makes, and the updater's part.

#include "libs/libfreshen/freshen.h"
#include "tests/support/installation.h"
#include "tests/support/peers.h"

#include <QApplication>
#include <QPushButton>
#include <QTimer>

namespace freshen::fixture {

namespace fs = std::filesystem;

inline void writeFile(const fs::path& path, const std::string& content)
{
    // absolute() gives a bare file name a parent too; parent_path() alone would be empty for it.
    fs::create_directories(fs::absolute(path).parent_path());
    std::ofstream(path, std::ios::binary) << content;
}

inline std::string runIn(const fs::path& directory, const std::string& command)
{
    // With && the command doesn't run if the directory can't be entered, which matters for the rm
    // in reset(). The command goes to the shell as it is, so file names in it must need no
    // quoting.
    const SHELLRESULT result = shell("cd " + KXShellWord(directory) + " && " + command);
    if (result.status != 0) throw std::runtime_error(command + ": " + result.output);
    return result.output;
}

class UPDATESERVICE : public PEERSERVER {
public:
    static constexpr const char* product_catalog = "orvane/9.1/macosx/catalog.xml";
    static constexpr const char* extras_catalog = "extras/9.1/macosx/catalog.xml";

    explicit UPDATESERVICE(fs::path own) : PEERSERVER(std::move(own))
    {
        // The directory must be new, because mkdir fails on an existing `files` and the
        // constructor then throws. Clients connect to an IP address, so the server's certificate
        // names it as a subjectAltName. The public half of `foreign` isn't exported, so sign(name,
        // "foreign") makes a signature that doesn't fit the published key.
        runIn(directory, R"(mkdir files &&
            for key in ca server signing foreign; do openssl ecparam -name prime256v1 -genkey -noout -out $key.key; done &&
            openssl req -x509 -key ca.key -subj /CN=test-ca -days 60 -out ca.pem &&
            openssl req -x509 -key server.key -CA ca.pem -CAkey ca.key -subj /CN=127.0.0.1 -days 2 -out server.pem \
                -addext subjectAltName=IP:127.0.0.1 -addext basicConstraints=CA:FALSE &&
            openssl ec -in signing.key -pubout -out signing.pubkey)");
        start({.path = "/usr/bin/python3",
               .arguments = {KX_SOURCE "/libs/libfreshen/testing/service.py", std::to_string(port), directory}});
    }

    // Uses the base class's member, which is set before this one; the constructor's argument has
    // been moved from by then.
    const fs::path files = directory / "files";

    // Leaves the public key and two empty catalogs.
    void reset() const
    {
        // This removes the certificates too, so the public key has to be copied back before a
        // client can verify anything.
        runIn(directory, "rm -rf files/* requests");
        writeFile(files / "certificates/dongleCA.pubkey", contentOf(directory / "signing.pubkey"));
        publish(product_catalog, "");
        publish(extras_catalog, "");
    }

    // Gives an installation this service's address and CA, and an updater that only notes its arguments.
    void equip(const fs::path& root) const
    {
        writeFile(root / "etc/tls/kelvaro_freshen_ca.pem", contentOf(directory / "ca.pem"));
        // Appended, so that the installation's other settings stay.
        std::ofstream(root / "etc/kx.conf", std::ios::app) << "update_service = https://" << address << '\n';
        const fs::path updater = root / "Kelvaro Updater.app/Contents/MacOS/freshen";
        // Writes one argument per line. The text goes to another name first and is then renamed,
        // so playUpdater() can't find a half-written file.
        writeFile(updater, "#!/bin/sh\nprintf '%s\\n' \"$@\" >noted && mv noted updater_arguments\n");
        fs::permissions(updater, fs::perms::owner_all);
    }

    void sign(const std::string& name, const std::string& key = "signing") const
    {
        // Signs the file's present bytes, so it must be called again after each change to the
        // file.
        runIn(files, "openssl dgst -sha256 -sign ../" + key + ".key " + name + " | openssl base64 >" + name + ".sig");
    }

    void publish(const std::string& name, const std::string& packages) const
    {
        writeFile(files / name, "<freshen version='1.0'>" + packages + "</freshen>");
        sign(name);
    }

    // The catalog's element for a file that lies in `files`.
    std::string package(const std::string& file, const std::string& attributes,
                        const std::string& version = "9.1") const
    {
        // The file must exist already, and its hash is taken now: changing it afterwards gives a
        // package whose hash doesn't match. sha256sum prints 64 hex digits before the name. The
        // size is always 2048, whatever the file holds.
        return "<package " + attributes + "><name>" + file + "</name><version>2</version><versionRequired>" + version +
               "</versionRequired><productRequired>orvane</productRequired><platformRequired>macosx</platformRequired>"
               "<size>2048</size><postdate>1725324240</postdate><URL>https://" +
               address + '/' + file + "</URL><sha256>" + runIn(files, "sha256sum " + file).substr(0, 64) +
               "</sha256></package>";
    }

    std::string requests() const { return contentOf(directory / "requests"); }
};

// Answers every message box with Yes or OK, unless told otherwise, and keeps their texts.
class USER {
public:
    USER()
    {
        // A modal box runs an event loop of its own in which the timer still fires, so act() can
        // answer it while the tested code waits.
        QObject::connect(&timer_, &QTimer::timeout, [this] { act(); });
        timer_.start(5);
    }

    std::string seen;
    QMessageBox::StandardButton answer = QMessageBox::Yes;
    std::function<void()> on_message;         // before each answer
    std::function<void(QWidget&)> on_window;  // gets every other visible window

private:
    void act()
    {
        for (QWidget* const window : QApplication::topLevelWidgets()) {
            if (!window->isVisible()) continue;
            if (auto* const box = qobject_cast<QMessageBox*>(window)) {
                if (on_message) on_message();
                // Noted before the click, which may close the box. If the wanted button is
                // missing, the first one is clicked: with Yes wanted, a box that has just OK gets
                // OK.
                seen += (box->text() + " | " + box->informativeText() + '\n').toStdString();
                (box->button(answer) ? box->button(answer) : box->buttons().first())->click();
            } else if (on_window) on_window(*window);
        }
    }
    QTimer timer_;
};

// Does what the updater program would do with the arguments that its stand-in has noted in the working directory.
// The result is that of the first package that fails.
inline int playUpdater(const TIMING& timing = {})
{
    if (!waitUntil([] { return fs::exists("updater_arguments"); }, std::chrono::seconds(30)))
        throw std::runtime_error("the updater was not started");
    // Each argument ends with a line break, so "a\nb\n" splits into "a", "b" and an empty string.
    // With a single argument, at(1) is that empty string and setup() loads no catalog.
    const QStringList arguments = QString::fromStdString(contentOf("updater_arguments")).split('\n');
    // Removed so that the next call waits for the next start of the updater.
    fs::remove("updater_arguments");
    // Starts without an identity; setup() takes it from the product file.
    Freshen updater(nullptr, {}, -1, -1, 0, 0);
    updater.setTiming(timing);
    if (const int result = updater.setup(arguments.at(0), arguments.at(1)); result != OK) return result;
    const QDomNodeList updates = updater.updatesAvailable();
    for (int i = 0; i < updates.size(); ++i) {
        if (updater.updateInstalled(updates.at(i))) continue;
        bool cancelled = false;
        const QString file = updater.download(updates.at(i), cancelled);
        // An empty name means that there is no file, and the flag tells the user's cancellation
        // from an error.
        if (file.isEmpty()) return cancelled ? CANCELLED : updater.errorCode();
        if (const int result = updater.install(updates.at(i), file); result != OK) return result;
    }
    return OK;
}

}  // namespace freshen::fixture
