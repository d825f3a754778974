#pragma once
// Writing print files and the files of maintenance jobs. An int is 0 or, after logging why, -1.

#include "kxlib/log/log.h"
#include "kxlib/threads/parallel.h"

#include <cstdio>
#include <span>
#include <string>
#include <string_view>

// A stream keeps its first error, so this tells of all bytes that were written unchecked. Each Close ends with it.
int checkPrintFile(FILE* file);

inline void putLittleEndian(std::string& stream, std::uint32_t value, unsigned bytes)
{
    for (unsigned i = 0; i < bytes; ++i) stream.push_back(char(value >> 8 * i & 0xFF));
}

// Collects a page's bytes and writes them on another core, since a file takes them no faster than the driver makes
// them. For one thread. Nothing else may be written to the file until `finish`, and the file must outlive the object.
class WRITEBEHIND {
public:
    std::string& bytes() { return collected_; }  // to append to
    int passOn(FILE* file);                      // now and then; tells of an earlier write that has failed
    int finish(FILE* file);                      // writes the rest and ends with checkPrintFile

private:
    std::string collected_, passed_;
    int result_ = 0;
    KXTASKGROUP writing_;  // last: it ends before what it uses
};

// `failure` is logged when the file can't be made.
int writeMaintenanceFile(const std::string& path, std::string_view bytes, const char* failure);

// The row of a driver's table that a client has picked, or null after logging.
template <class Function> const Function* findPrinterFunction(std::span<const Function> functions, unsigned index)
{
    if (index < functions.size()) return &functions[index];
    KXLOG(LOG_LEVEL_ERROR, "Requested function with id %u is not currently implemented", index);
    return nullptr;
}
