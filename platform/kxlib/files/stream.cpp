#include "kxlib/files/stream.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <cerrno>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>

KXFILE KX_fopen(const std::string& path, const char* mode)
{
    KXFILE file(std::fopen(path.c_str(), (std::string(mode) + 'e').c_str()));
    if (file && mode[0] != 'r') {
        constexpr std::size_t size = 1 << 20;
        file.get_deleter().buffer.reset(new char[size]);
        std::setvbuf(file.get(), file.get_deleter().buffer.get(), _IOFBF, size);
    }
    return file;
}

int KX_fclose(KXFILE& file)
{
    if (!file) return -1;
    const bool failed = std::fflush(file.get()) != 0 || std::ferror(file.get());
    return std::fclose(file.release()) != 0 || failed ? -1 : 0;
}

KXFILE OpenSpoolFile(const std::string& extension, std::string& path)
{
    path = GetScratchFile(KXGetVariables()->spool_dir + "/spool", extension);
    if (path.empty()) return nullptr;
    KXFILE file = KX_fopen(path, "wb");
    if (!file) KXLOG(LOG_LEVEL_ERROR, "Cannot open spool file %s: %s", path.c_str(), std::strerror(errno));
    return file;
}

bool GetLineLevel2(FILE* file, std::string& line)
{
    line.clear();
    int c;
    while ((c = getc_unlocked(file)) != EOF && c != '\n' && c != '\r') line.push_back(static_cast<char>(c));
    if (c == '\r')
        if (const int next = getc_unlocked(file); next != '\n') std::ungetc(next, file);
    return c != EOF || !line.empty();
}

KXREPLACEFILE::KXREPLACEFILE(const std::string& path) : path_(path), file_(KX_fopen(path + ".part", "wb"))
{
    if (!file_) KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", path.c_str(), std::strerror(errno));
    else ::fchmod(::fileno(file_.get()), 0660);
}

KXREPLACEFILE::~KXREPLACEFILE()
{
    if (!file_) return;
    file_.reset();
    ::unlink((path_ + ".part").c_str());
}

int KXREPLACEFILE::commit()
{
    if (!file_) return -1;
    const std::string beside = path_ + ".part";
    if (KX_fclose(file_) == 0 && std::rename(beside.c_str(), path_.c_str()) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", path_.c_str(), std::strerror(errno));
    ::unlink(beside.c_str());
    return -1;
}
