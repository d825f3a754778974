#include "kxlib/files/allowed.h"

#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <filesystem>
#include <sstream>
#include <vector>

namespace fs = std::filesystem;

namespace {

// Empty: it can't be resolved.
fs::path resolved(const std::string& path)
{
    if (path.empty() || path.find('\0') != path.npos) return {};
    std::error_code error;
    fs::path walked;
    for (const fs::path& name : fs::absolute(path, error)) {
        walked /= name;
        // Whoever makes the folder "missing/../new" makes "missing" too, wherever that is.
        if (name == ".." && !fs::is_directory(walked, error)) return {};
    }
    return resolvedPath(walked);
}

std::vector<std::string> allowedDirectories()
{
    std::vector<std::string> directories{KXGetVariables()->drop_dir, "prints", "lib/logos"};
    if (runningAsSlave()) directories.push_back("lib/icc");  // where it keeps the logos of its masters
    std::istringstream listed(KXGetVariables()->allowed_directories);
    for (std::string directory; std::getline(listed, directory, ':');) directories.push_back(directory);
    return directories;
}

fs::path resolvedPath(const fs::path& path, int most_links)
{
    if (most_links < 0) return {};
    std::error_code error;
    const fs::path whole = fs::absolute(path, error);
    fs::path real = fs::weakly_canonical(whole, error), link;
    if (error) real = whole;  // a network drive may give errors while it is away
    for (const fs::path& name : real)
        if (fs::is_symlink(link /= name, error))
            return resolvedPath(link.parent_path() / fs::read_symlink(link, error) / real.lexically_relative(link),
                                most_links - 1);
    return (real.lexically_normal() / "").parent_path();
}

}  // namespace

fs::path resolvedPath(const fs::path& path)
{
    constexpr int most_links = 40;  // as the kernel follows
    return resolvedPath(path, most_links);
}

std::string allowedPath(const std::string& path)
{
    const fs::path real = resolved(path);
    std::vector<std::string> directories = allowedDirectories();
    // First the one that the path begins with: others may be on network drives that hang.
    std::ranges::stable_partition(directories, [&](const std::string& directory) {
        std::error_code error;
        return (real / "").native().starts_with((fs::absolute(directory, error) / "").native());
    });
    for (const std::string& directory : directories) {
        const fs::path root = resolved(directory);
        if (!root.empty() && std::mismatch(root.begin(), root.end(), real.begin(), real.end()).first == root.end())
            return real;
    }
    KXLOG(LOG_LEVEL_ERROR, "%s", notAllowedText(path).c_str());
    return {};
}

std::string notAllowedText(const std::string& path)
{
    return path + " lies outside the allowed directories. To allow it, add its directory to the line "
                  "\"allowed_directories =\" of etc/kx.conf (\":\" separates several) and restart the server";
}
