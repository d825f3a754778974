/*
 * Sets the two globals that identify this installation: a random 64-bit number kept in
 * etc/serverid, and the text from lib/built_from. KXInitialiseGetServerID has to run before either
 * is used; until then they are 0 and empty.
 */
#include "shared/daemon/daemon.h"

#include "kxlib/files/content.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/system/random.h"
#include "kxlib/system/text.h"

#include <charconv>
#include <filesystem>
#include <fstream>
#include <string>

std::uint64_t serverid = 0;
std::string built_from;

static std::uint64_t readServerID(const std::string& path)
{
    std::error_code error;
    // Exactly 16 bytes are accepted, so even a newline at the end makes the file invalid.
    if (std::filesystem::file_size(path, error) != 16 || error) return 0;
    const KXFILE file = KX_fopen(path, "rb");
    char text[16];
    if (!file || std::fread(text, 1, sizeof text, file.get()) != sizeof text) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open file %s for read", path.c_str());
        return 0;
    }
    std::uint64_t id = 0;
    const auto [end, wrong] = std::from_chars(text, text + sizeof text, id, 16);
    // from_chars stops at the first character that is no hex digit, hence the test that it reached
    // the end.
    return wrong == std::errc() && end == text + sizeof text ? id : 0;
}

// Of an installation without the file nobody knows what it prints: it is like no other.
static std::string readBuiltFrom(const std::string& path)
{
    std::string digest;
    if (std::ifstream(path) >> digest) return digest;
    KXLOG(LOG_LEVEL_ERROR, "Cannot read %s, so this machine can't work in a cluster", path.c_str());
    return "unknown sources " + KXHex64(KX_random64());
}

int KXInitialiseGetServerID()
{
    built_from = readBuiltFrom("lib/built_from");
    const std::string path = "etc/serverid";
    serverid = readServerID(path);
    // 0 means that there is no id, so a missing or damaged file leads to a new one, drawn until it
    // isn't 0.
    if (serverid) return 0;
    while (!serverid) serverid = KX_random64();
    if (KXReplaceFile(path, KXHex64(serverid)) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot open file %s for write", path.c_str());
    return -1;
}
