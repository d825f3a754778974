/*
 * Makes a scratch file, opens it and removes its name, leaving the returned descriptor as its only
 * owner.
 */
#include "kxlib/files/nameless_file.h"

#include "kxlib/files/files.h"
#include "kxlib/system/start.h"

#include <fcntl.h>

UniqueFd KXNamelessFile()
{
    const std::string path = GetScratchFile(KXGetVariables()->print_dir + "/page", ".raw");
    if (path.empty()) return {};
    UniqueFd file(::open(path.c_str(), O_RDWR | O_CLOEXEC));
    ::unlink(path.c_str());
    return file;
}
