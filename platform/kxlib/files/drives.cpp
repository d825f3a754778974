/*
 * Compares the mount points that /etc/fstab plans with those mounted now, to tell whether the
 * drive that should hold a path is absent.
 */
#include "kxlib/files/drives.h"

#include "kxlib/files/allowed.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <memory>
#include <mntent.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

std::vector<fs::path> mountPointsIn(const char* table)
{
    std::vector<fs::path> places;
    const std::unique_ptr<FILE, int (*)(FILE*)> file(::setmntent(table, "re"), ::endmntent);
    mntent entry;
    std::array<char, 16384> texts;
    // Without a trailing slash, so that entries of both tables can be compared as equal.
    while (file && ::getmntent_r(file.get(), &entry, texts.data(), texts.size()))
        places.push_back((fs::path(entry.mnt_dir).lexically_normal() / "").parent_path());
    return places;
}

}  // namespace

std::string KXMissingDriveOf(const std::string& path)
{
    const fs::path real = resolvedPath(path);
    fs::path nearest;
    for (const fs::path& place : mountPointsIn("/etc/fstab")) {
        const bool holds_path =
            place.is_absolute() && std::ranges::mismatch(place, real).in1 == place.end();  // "none" is a swap disk's
        // The longest mount point wins: of "/" and "/mnt/nas", the path /mnt/nas/a belongs to the
        // second. If none holds the path, it counts as there.
        if (holds_path && place.native().size() > nearest.native().size()) nearest = place;
    }
    const bool is_there =
        nearest.empty() || nearest == "/" || std::ranges::count(mountPointsIn("/proc/thread-self/mounts"), nearest) > 0;
    return is_there ? std::string() : nearest.string();
}
