#include "tests/support/added_printer.h"

#include <fstream>
#include <set>

namespace fs = std::filesystem;

namespace {

std::string forShell(const std::string& text)
{
    std::string word = " '";
    for (const char c : text) word += c == '\'' ? std::string("'\\''") : std::string(1, c);
    return word + '\'';
}

std::string freshName()
{
    static int made = 0;
    return "Printer" + std::to_string(++made);
}

std::string addCommand(const std::string& name, const std::string& driver, const PRINTERCHOICES& choices)
{
    std::string command = "addprinter " + name + forShell(driver);
    if (!choices.address.empty()) command += forShell(choices.address);
    if (!choices.colours.empty()) command += " --colours" + forShell(choices.colours);
    if (!choices.resolution.empty()) command += " --resolution" + forShell(choices.resolution);
    for (const std::string& option : choices.options) command += " --set" + forShell(option);
    return command;
}

// The pictures that kxclient puts beside them are left out.
std::set<fs::path> printFiles(const fs::path& folder)
{
    std::set<fs::path> files;
    std::error_code none_yet;
    for (const auto& entry : fs::directory_iterator(folder, none_yet))
        if (entry.path().extension() != ".png") files.insert(entry.path());
    return files;
}

}  // namespace

ADDEDPRINTER::ADDEDPRINTER(const INSTALLATION& installation, const std::string& driver, const PRINTERCHOICES& choices)
    : name(freshName()), said(installation.client(addCommand(name, driver, choices))), installation_(installation)
{
}

PRINTOUT ADDEDPRINTER::print(const fs::path& file) const
{
    if (!added()) return {.messages = said};
    const fs::path folder = installation_.root / "prints";
    const std::set<fs::path> before = printFiles(folder);
    PRINTOUT out{.messages = installation_.client("print --to " + name + forShell(file) + " 2>&1 && echo all printed")};
    out.printed = out.messages.ends_with("all printed\n");
    std::set<std::pair<fs::file_time_type, fs::path>> delivered;
    for (const fs::path& path : printFiles(folder))
        if (!before.contains(path)) delivered.emplace(fs::last_write_time(path), path);
    for (const auto& [time, path] : delivered) out.files.push_back(contentOf(path));
    return out;
}

PRINTOUT ADDEDPRINTER::printDocument(const std::string& content) const
{
    const fs::path file = installation_.root / "page";
    std::ofstream(file, std::ios::binary) << content;
    return print(file);
}
