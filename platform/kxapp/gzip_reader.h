#pragma once

#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <vector>
#include <zlib.h>

// Reads a file, whether gzip has compressed it or not, and tells damaged data from the end.
class GZIPREADER {
public:
    explicit GZIPREADER(const std::string& path) : file_(gzopen(path.c_str(), "rbe"), gzclose)
    {
        if (!file_) problem_ = std::strerror(errno);
    }

    // Fills block() with the next bytes. Their number; 0 at the end, -1 after an error.
    int read()
    {
        if (!file_) return -1;
        const int length = gzread(file_.get(), block_.data(), static_cast<unsigned>(block_.size()));
        const int number = errno;
        int error = Z_OK;
        gzerror(file_.get(), &error);
        if (length > 0 || (length == 0 && error == Z_OK)) return length;
        problem_ = error == Z_ERRNO ? std::strerror(number) : "it is damaged or incomplete";
        return -1;
    }
    const char* block() const { return block_.data(); }
    const std::string& problem() const { return problem_; }

private:
    std::unique_ptr<gzFile_s, int (*)(gzFile)> file_;
    std::vector<char> block_ = std::vector<char>(1 << 18);
    std::string problem_;
};
