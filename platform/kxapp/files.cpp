#include "kxapp/files.h"

#include <filesystem>

namespace fs = std::filesystem;

std::string KXDir::findProgramLibResourceDirectory(const std::string& name)
{
    std::error_code error;
    const fs::path program = fs::read_symlink("/proc/self/exe", error);
    for (const fs::path& root : {program.parent_path().parent_path(), fs::current_path(error)})
        if (!root.empty() && fs::is_directory(root / name, error)) return (root / name).string();
    return {};
}
