#pragma once
// Writing print files and the files of maintenance jobs. An int is 0 or, after logging why, -1.

#include "kxlib/log/log.h"

#include <cstdio>
#include <span>
#include <string>
#include <string_view>

int writePrintData(FILE* file, std::string_view bytes);

// A stream keeps its first error, so this tells of all bytes that were written unchecked. Each Close ends with it.
int checkPrintFile(FILE* file);

// `failure` is logged when the file can't be made.
int writeMaintenanceFile(const std::string& path, std::string_view bytes, const char* failure);

// The row of a driver's table that a client has picked, or null after logging.
template <class Function> const Function* findPrinterFunction(std::span<const Function> functions, unsigned index)
{
    if (index < functions.size())
        return &functions[index];
    KXLOG(LOG_LEVEL_ERROR, "Requested function with id %u is not currently implemented", index);
    return nullptr;
}
