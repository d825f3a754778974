/*
 * Reads a file into a string in pieces of 64 KB, or replaces one through a KXREPLACEFILE, whose
 * `commit` gives the result.
 */
#include "kxlib/files/content.h"

#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"

#include <filesystem>

std::optional<std::string> KXReadFile(const std::string& path)
{
    const KXFILE file = KX_fopen(path, "r");
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s for read", path.c_str());
        return std::nullopt;
    }
    std::string bytes;
    char piece[1 << 16];
    while (const std::size_t got = std::fread(piece, 1, sizeof piece, file.get())) bytes.append(piece, got);
    // `fread` gives 0 at the end and on an error alike. Without this check a file read in part
    // would pass for a whole one; an empty file is a valid, empty text.
    if (!std::ferror(file.get())) return bytes;
    KXLOG(LOG_LEVEL_ERROR, "Error while reading from %s", path.c_str());
    return std::nullopt;
}

int KXReplaceFile(const std::string& path, std::string_view content)
{
    std::error_code ignored;  // the file then can't be made, which is logged
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    KXREPLACEFILE file(path);
    if (!file.stream()) return -1;
    std::fwrite(content.data(), 1, content.size(), file.stream());
    return file.commit();
}
