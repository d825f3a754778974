#include "programs/ovserver/inputs/smb_printer.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/folder_owners.h"

#include <QString>
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>

namespace {

struct SHARE {
    int item_id;
    std::string name, comment, folder;
};
std::mutex smb_mutex;
std::vector<SHARE> shares;  // each keeps its name while it is published, also when the server starts anew
constexpr const char* shares_file = "lib/smb.conf";

// What can stand behind "=": a line end would begin another setting, and a backslash before one would swallow the next.
std::string oneLine(std::string text)
{
    std::erase_if(text, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
    text.erase(text.find_last_not_of("\\ ") + 1);
    return text;
}

// At most so many characters of the name; blanks and what no share's name may hold become underscores.
std::string shareName(const std::string& name, std::size_t characters)
{
    constexpr std::string_view forbidden = " []/\\%<>*?|+=;:\",#";
    std::string share;
    for (const char c : oneLine(name)) {
        if ((static_cast<unsigned char>(c) & 0xc0) != 0x80 && characters-- == 0) break;
        share += forbidden.find(c) == forbidden.npos ? c : '_';
    }
    return share;
}

// The share that an input of that name and folder had when the file was written; empty: none.
std::string formerShareName(const std::string& name, const std::string& folder)
{
    std::ifstream file(shares_file);
    const std::string comment = "comment = " + oneLine(name), path = "path = " + oneLine(folder);
    std::string share, before;
    for (std::string line; std::getline(file, line); before = line) {
        if (line.starts_with('[')) share = line.substr(1, line.size() - 2);
        if (line == path && before == comment) return share;
    }
    return {};
}

// Names that begin alike get a number. SMB makes no difference between capitals and small letters.
std::string freeShareNameLocked(const std::string& name, const std::string& folder)
{
    const auto taken = [](const std::string& share) {
        const QString wanted = QString::fromStdString(share);
        return std::ranges::any_of(shares, [&](const SHARE& other) {
            return wanted.compare(QString::fromStdString(other.name), Qt::CaseInsensitive) == 0;
        });
    };
    std::string share = formerShareName(name, folder);
    if (!share.empty() && !taken(share)) return share;
    share = shareName(name, 11) + '_';
    for (int number = 2; taken(share); ++number)
        share = shareName(name, 11 - std::to_string(number).size()) + std::to_string(number) + '_';
    return share;
}

// Relative paths would count from the SMB server's own directory.
std::string absolute(const std::string& directory)
{
    return std::filesystem::absolute(directory).lexically_normal().string();
}

std::string quotedForShell(const std::string& text)
{
    std::string quoted = "'";
    for (const char c : text) quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
    return quoted + '\'';
}

// False: the SMB server would read another path. It replaces "%" and a letter, and makes one blank of several.
bool canBeShared(const std::string& folder)
{
    const auto changes = [](unsigned char a, unsigned char b) {
        return (a == '%' && (std::isalpha(b) || b == '$')) || (a == ' ' && b == ' ');
    };
    return oneLine(folder) == folder && std::ranges::adjacent_find(folder, changes) == folder.end();
}

void writeSection(FILE* file, const SHARE& share, const std::string& settings)
{
    std::fprintf(file, "[%s]\ncomment = %s\npath = %s\nguest account = nobody\nonly guest = no\npublic = yes\n%s\n\n",
                 share.name.c_str(), oneLine(share.comment).c_str(), oneLine(share.folder).c_str(), settings.c_str());
}

void SMBConfigDisk(FILE* file, const std::string& directory, const char* name)
{
    writeSection(file, {0, shareName(name, 12), name, absolute(directory)},
                 "read only = no\nlocking = yes\ncreate mask = 0777\n");
}

}  // namespace

int SMBUpdateConfFile()
{
    const std::lock_guard lock(smb_mutex);
    KXREPLACEFILE file(shares_file);
    if (!file.stream()) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", shares_file);
        return -1;
    }
    const SERVERVARIABLES* const variables = KXGetVariables();
    SMBConfigDisk(file.stream(), variables->icc_monitor_dir, "ICC monitors");
    SMBConfigDisk(file.stream(), variables->icc_printer_dir, "ICC printer");
    SMBConfigDisk(file.stream(), variables->icc_match_dir, "ICC match");
    // The SMB server puts the spooled file in place of %s. It ignores these commands where it prints through CUPS,
    // which is the usual setting.
    for (const SHARE& share : shares)
        writeSection(file.stream(), share,
                     "print ok = yes\nprinting = bsd\nprint command = chmod 777 '%s'\nlpq command = ls -l " +
                         quotedForShell(share.folder) + '\n');
    return file.commit();
}

int SMBAddPrinter(const std::shared_ptr<KXINPUT>& input)
{
    const std::string folder = absolute(dropFolderPath(*input));
    if (!canBeShared(folder)) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot share %s: an SMB server can't be told of the folder %s", input->name.c_str(),
              folder.c_str());
        return -1;
    }
    const std::lock_guard lock(smb_mutex);
    shares.push_back({input->item_id, freeShareNameLocked(input->name, folder), input->name, folder});
    return 0;
}

void SMBRemovePrinter(KXINPUT& input)
{
    const std::lock_guard lock(smb_mutex);
    std::erase_if(shares, [&](const SHARE& share) { return share.item_id == input.item_id; });
}
