/*
 * Adds a directory to LD_LIBRARY_PATH and replaces the process by a new run of the same program,
 * because the dynamic loader reads the variable only at the start. The new run finds the path in
 * the environment and returns early, which prevents an endless restart.
 */
#include "kxapp/launch.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <unistd.h>

void appendToDYLDSearchPath(const char* directory, char** argv)
{
    std::error_code error;
    if (!directory || !std::filesystem::exists(directory, error)) return;
    const std::string path = std::filesystem::absolute(directory, error).string();
    if (error) return;

    constexpr const char *mark = "KX_LD_LIBRARY_PATH", *search = "LD_LIBRARY_PATH";
    const char* marked = std::getenv(mark);
    const char* searched = std::getenv(search);
    if ((marked && std::strstr(marked, path.c_str())) || (searched && std::strstr(searched, path.c_str()))) return;
    // An empty value is replaced, not extended: an empty item would stand for the current
    // directory.
    const std::string value = searched && *searched ? std::string(searched) + ':' + path : path;
    for (const char* name : {mark, search})
        if (setenv(name, value.c_str(), 1) != 0) {
            std::fprintf(stderr, "Failed to set %s\n", name);
            return;
        }

    // By its real path, so that the process keeps its name.
    static std::string program = std::filesystem::read_symlink("/proc/self/exe", error).string();
    // If the program file was deleted while running, the link's text names no existing file, but
    // the link itself can still be executed.
    if (error || !std::filesystem::exists(program, error)) program = "/proc/self/exe";
    if (!std::strchr(argv[0], '/')) argv[0] = program.data();
    execv(program.c_str(), argv);
    std::fprintf(stderr, "%d:%s execve failed\n", static_cast<int>(getpid()), __func__);
}
