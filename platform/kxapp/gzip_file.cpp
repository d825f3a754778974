#include "kxapp/files.h"
#include "kxlib/log/log.h"

#include <cstdio>
#include <fcntl.h>
#include <fstream>
#include <unistd.h>
#include <zlib.h>

namespace {

// zlib reads and writes plain files through the same calls, so one loop serves both directions.
int copy(const std::string& destination, const std::string& source, bool compress, const GOON& go_on = {})
{
    const std::unique_ptr<gzFile_s, int (*)(gzFile)> from(gzopen(source.c_str(), "rbe"), gzclose);
    const UniqueFd file(::open(destination.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    const gzFile to = from && file ? gzdopen(::dup(file.get()), compress ? "wb" : "wbT") : nullptr;
    bool copied = false, cancelled = false;
    if (to) {
        std::vector<char> buffer(1 << 18);
        int length = 0;
        while ((length = gzread(from.get(), buffer.data(), static_cast<unsigned>(buffer.size()))) > 0) {
            cancelled = go_on && !go_on();
            if (cancelled || gzwrite(to, buffer.data(), static_cast<unsigned>(length)) != length) break;
        }
        int read_error = Z_OK;
        gzerror(from.get(), &read_error);
        copied = gzclose(to) == Z_OK && length == 0 && read_error == Z_OK && (!compress || ::fsync(file.get()) == 0);
    }
    if (copied) return 0;
    if (!cancelled)
        KXLOG(LOG_LEVEL_ERROR, "Cannot %s %s into %s", compress ? "compress" : "decompress", source.c_str(),
              destination.c_str());
    if (file) ::unlink(destination.c_str());
    return -1;
}

}  // namespace

bool gzipFile::isGzipFile(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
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
