/*
 * Compresses files with gzip and unpacks them again. Both ways run through copy(), which takes
 * blocks from GZIPREADER and hands them to zlib until the source ends. After a failure or a cancel
 * the destination is deleted, so a result of 0 goes with a whole file.
 */
#include "kxapp/gzip_reader.h"

#include "kxapp/files.h"
#include "kxlib/log/log.h"

#include <cstdio>
#include <fcntl.h>
#include <fstream>
#include <unistd.h>

namespace {

// zlib reads and writes plain files through the same calls, so one loop serves both directions.
int copy(const std::string& destination, const std::string& source, bool compress, const GOON& go_on = {})
{
    const char* const action = compress ? "compress" : "decompress";
    GZIPREADER from(source);
    const UniqueFd file(::open(destination.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    // gzclose() closes the descriptor it was given, so it gets a duplicate and the original stays
    // open for fsync(). "T" writes the bytes without compressing them.
    const gzFile to = file ? gzdopen(::dup(file.get()), compress ? "wb" : "wbT") : nullptr;
    int length = 0, error = errno;
    bool written = to, cancelled = false;
    const auto check = [&](bool succeeded) {
        // Keeps the first error, as later calls may fail only in consequence.
        if (written && !succeeded) error = errno;
        written = written && succeeded;
    };
    while (written && !cancelled && (length = from.read()) > 0) {
        cancelled = go_on && !go_on();
        if (!cancelled) check(gzwrite(to, from.block(), static_cast<unsigned>(length)) == length);
    }
    if (to) check(gzclose(to) == Z_OK);
    if (written && compress) check(::fsync(file.get()) == 0);
    // A cancel or a failed write leaves the length above 0, so only the true end of the source
    // counts.
    if (written && length == 0) return 0;

    if (length < 0) KXLOG(LOG_LEVEL_ERROR, "Cannot %s %s: %s", action, source.c_str(), from.problem().c_str());
    else if (!cancelled)
        KXLOG(LOG_LEVEL_ERROR, "Cannot %s %s into %s: %s", action, source.c_str(), destination.c_str(),
              std::strerror(error));
    if (file) ::unlink(destination.c_str());
    return -1;
}

}  // namespace

bool gzipFile::isGzipFile(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    // gzip data starts with these two bytes. An empty file gives the end mark instead and so
    // false.
    return file.get() == 0x1f && file.get() == 0x8b;
}

int gzipFile::zipFile(const std::string& destination, const std::string& source, const GOON& go_on)
{
    return copy(destination, source, true, go_on);
}

int gzipFile::unzipFile(const std::string& destination, const std::string& source)
{
    return isGzipFile(source) ? copy(destination, source, false) : -1;
}
