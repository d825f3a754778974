#include "programs/ovserver/inputs/smb_printer.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/drop_folder.h"

#include <algorithm>
#include <filesystem>
#include <list>
#include <mutex>
#include <set>

namespace {

std::mutex smb_mutex;
std::list<std::shared_ptr<const KXINPUT>> shared_inputs;

std::string withoutControls(std::string text)
{
    std::erase_if(text, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
    return text;
}

// At most so many characters of the name; blanks and what would end the section's head become underscores.
std::string shareName(const std::string& name, std::size_t characters)
{
    std::string share;
    for (const char c : withoutControls(name)) {
        if ((static_cast<unsigned char>(c) & 0xc0) != 0x80 && characters-- == 0) break;
        share += c == ' ' || c == ']' || c == '[' || c == '/' || c == '\\' ? '_' : c;
    }
    return share;
}

// Relative paths would count from the SMB server's own directory.
std::string absolute(const std::string& directory)
{
    return withoutControls(std::filesystem::absolute(directory).lexically_normal().string());
}

std::string quotedForShell(const std::string& text)
{
    std::string quoted = "'";
    for (const char c : text) quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
    return quoted + '\'';
}

void SMBConfigDisk(FILE* file, const std::string& directory, const char* name)
{
    std::fprintf(file, "[%s]\ncomment = %s\npath = %s\nguest account = nobody\nonly guest = no\npublic = yes\nread only = no\nlocking = yes\ncreate mask = 0777\n\n\n",
                 shareName(name, 12).c_str(), name, absolute(directory).c_str());
}

}  // namespace

int SMBUpdateConfFile()
{
    const char* const path = "lib/smb.conf";
    const std::lock_guard lock(smb_mutex);
    KXREPLACEFILE file(path);
    if (!file.stream()) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", path);
        return -1;
    }
    const SERVERVARIABLES* const variables = KXGetVariables();
    SMBConfigDisk(file.stream(), variables->icc_monitor_dir, "ICC monitors");
    SMBConfigDisk(file.stream(), variables->icc_printer_dir, "ICC printer");
    SMBConfigDisk(file.stream(), variables->icc_match_dir, "ICC match");
    std::set<std::string> taken;
    for (const auto& input : shared_inputs) {
        std::string share = shareName(input->name, 11) + '_';
        for (int number = 2; !taken.insert(share).second; ++number)      // names that begin alike
            share = shareName(input->name, 11 - std::to_string(number).size()) + std::to_string(number) + '_';
        const std::string folder = absolute(dropFolderPath(*input));
        // The SMB server puts the spooled file in place of %s.
        std::fprintf(file.stream(),
                     "[%s]\ncomment = %s\npath = %s\nguest account = nobody\nonly guest = no\npublic = yes\nprint ok = yes\n"
                     "print command = chmod 777 '%%s'\nlpq command = ls -l %s\n\n\n",
                     share.c_str(), withoutControls(input->name).c_str(), folder.c_str(), quotedForShell(folder).c_str());
    }
    return file.commit();
}

int SMBAddPrinter(const std::shared_ptr<KXINPUT>& input)
{
    // A page set-up that publishes its drop folder too has one already, which serves both.
    if (!isDropFolderServed(*input) && DropFolderAdd(input) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to create input");
        return -1;
    }
    {
        const std::lock_guard lock(smb_mutex);
        shared_inputs.push_back(std::make_shared<const KXINPUT>(*input));
    }
    SMBUpdateConfFile();
    return 0;
}

void SMBRemovePrinter(KXINPUT& input)
{
    {
        const std::lock_guard lock(smb_mutex);
        shared_inputs.remove_if([&](const auto& shared) { return shared->item_id == input.item_id; });
    }
    SMBUpdateConfFile();
}
