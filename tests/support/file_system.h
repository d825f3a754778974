#pragma once
// All disks of a test program are what the test says. For one of its files.

#include <dlfcn.h>
#include <sys/statfs.h>

static unsigned file_system = 0;  // 0: the real one
extern "C" int statfs(const char* path, struct statfs* info) noexcept
{
    static const auto real = reinterpret_cast<decltype(&statfs)>(::dlsym(RTLD_NEXT, "statfs"));
    const int result = real(path, info);
    if (file_system) info->f_type = file_system;
    return result;
}
