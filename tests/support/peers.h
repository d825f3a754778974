#pragma once
// Programs from Debian that tests talk to. Servers listen on the loopback interface, keep their files in a directory
// that the test names and end with their object.

#include "kxlib/net/socket.h"
#include "kxlib/system/plain_text.h"
#include "kxlib/system/process.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

struct SHELLRESULT {
    int status;
    std::string output;  // and errors
};

inline SHELLRESULT shell(const std::string& command)
{
    FILE* const program = ::popen(("exec 2>&1; " + command).c_str(), "r");
    std::string output;
    for (int c; (c = std::fgetc(program)) != EOF;) output += static_cast<char>(c);
    return {::pclose(program), output};
}

inline std::size_t countOf(const std::string& text, const std::string& part)
{
    std::size_t found = 0;
    for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
    return found;
}

class PEERSERVER {
public:
    const std::filesystem::path directory;
    const unsigned port = freePort();
    const std::string address = "127.0.0.1:" + std::to_string(port);

    void stop() { server_.reset(); }

protected:
    explicit PEERSERVER(std::filesystem::path own) : directory(std::move(own))
    {
        std::filesystem::create_directories(directory);
    }

    // Returns when it answers; throws when it isn't installed or doesn't come up.
    void start(const KXPROGRAM& program)
    {
        server_ = KXCHILD::start(program);
        for (int i = 0; server_ && i < 3000 && !server_->wait(std::chrono::milliseconds(20), nullptr); ++i) {
            int socket = KX_connect("127.0.0.1", port, SOCK_STREAM, std::chrono::seconds(5));
            if (socket < 0) continue;
            KX_closesocket(socket);
            return;
        }
        throw std::runtime_error(program.path + " doesn't start");
    }

private:
    static unsigned freePort()
    {
        KXLISTENER listener;
        listener.open(0, 1);
        return listener.port();
    }
    std::unique_ptr<KXCHILD> server_;
};

// vsftpd, which gives the files below `files` to anybody.
class FTPSERVER : public PEERSERVER {
public:
    explicit FTPSERVER(std::filesystem::path own, unsigned bytes_a_second = 0) : PEERSERVER(std::move(own))
    {
        for (const auto& made : {files, directory / "empty"}) {
            std::filesystem::create_directories(made);
            std::filesystem::permissions(made, std::filesystem::perms(0755));
        }
        std::ofstream(directory / "vsftpd.conf")
            << "listen=YES\nbackground=NO\nlisten_address=127.0.0.1\nlisten_port=" << port
            << "\nanonymous_enable=YES\nlocal_enable=NO\n"
            << "seccomp_sandbox=NO\nisolate=NO\nisolate_network=NO\nanon_root=" << files.string()
            << "\nanon_max_rate=" << bytes_a_second
            << "\nxferlog_enable=YES\nlog_ftp_protocol=YES\nvsftpd_log_file=" << log.string()
            << "\nsecure_chroot_dir=" << (directory / "empty").string()
            << (::getuid() == 0 ? "\n" : "\nrun_as_launching_user=YES\n");
        start();
    }
    void start() { PEERSERVER::start({.path = "/usr/sbin/vsftpd", .arguments = {directory / "vsftpd.conf"}}); }

    const std::filesystem::path files = directory / "files", log = directory / "log";  // the log holds every command
};

// Python's mail server, which keeps every mail; one that says "greylisted" must come twice. It is in Debian 12's own
// Python: packages with another one bring fonts, and then documents that use the system's wouldn't go to render nodes
// any more.
class MAILSERVER : public PEERSERVER {
public:
    explicit MAILSERVER(std::filesystem::path own) : PEERSERVER(std::move(own))
    {
        constexpr const char* program = R"(
import asyncore, mailbox, os, smtpd, sys
os.fsync = lambda file: None  # a busy disk would hold up all mails
box = mailbox.Maildir(sys.argv[2])
class Server(smtpd.SMTPServer):
    knows_sender = False
    def process_message(self, peer, sender, recipients, data, **options):
        is_refused = b"greylisted" in data and not self.knows_sender
        self.knows_sender = True
        if is_refused: return "450 Come back later"
        box.add(data + b"\n")
host, port = sys.argv[1].rsplit(":", 1)
Server((host, int(port)), None)
asyncore.loop())";
        start({.path = "/usr/bin/python3", .arguments = {"-W", "ignore", "-c", program, address, directory / "box"}});
    }

    // Waits for so many mails and takes all out of the box: "recipient: subject" and the text of each, as Python's
    // parser reads them. A mail that it finds fault with ends the text with its complaint.
    std::string take(std::size_t wanted) const
    {
        const std::filesystem::path box = directory / "box/new";
        const auto arrived = [&] {
            return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(box), {}));
        };
        for (int i = 0; i < 3000 && arrived() < wanted; ++i)
            KX_sleepCancelAllowed(std::chrono::milliseconds(20), nullptr);
        constexpr const char* reader = R"(
import email, email.policy, glob, os, sys
for path in sorted(glob.glob(sys.argv[1] + "/*")):
    mail = email.message_from_binary_file(open(path, "rb"), policy=email.policy.strict)
    assert mail["Date"].datetime and mail["Message-ID"] and not any(field.defects for field in mail.values()), mail
    print(mail["To"] + ": " + mail["Subject"] + "\n" + mail.get_content(errors="strict").replace("\r\n", "\n"))
    os.remove(path))";
        return shell("PYTHONIOENCODING=utf8 /usr/bin/python3 -c " + KXShellWord(reader) + ' ' + KXShellWord(box))
            .output;
    }
};

// smbd with Debian's own settings, but for its address and directories, and the shares of a configuration file.
class SMBSERVER : public PEERSERVER {
public:
    SMBSERVER(std::filesystem::path own, const std::filesystem::path& shares) : PEERSERVER(std::move(own))
    {
        std::ofstream conf(directory / "smb.conf");
        conf << "include = /usr/share/samba/smb.conf\n[global]\nsmb ports = " << port
             << "\ninterfaces = lo\nbind interfaces only = yes\nlog file = " << (directory / "log").string() << '\n';
        for (const char* const kind :
             {"lock directory", "state directory", "cache directory", "pid directory", "ncalrpc dir", "private dir"})
            conf << kind << " = " << directory.string() << '\n';
        conf << "include = " << shares.string() << '\n';
        conf.close();
        start({.path = "/usr/sbin/smbd",
               .arguments = {"--foreground", "--no-process-group", "-s", directory / "smb.conf"}});
    }
    ~SMBSERVER()  // its helpers for printing have left its process group
    {
        [[maybe_unused]] const int none_found =
            std::system(("pkill -KILL -f -- '[-]-configfile=" + directory.string() + "/'").c_str());
    }
};
