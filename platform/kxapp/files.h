#pragma once

#include <string>

namespace KXDir {
// "<installation>/<name>", found from the program's own path, else from the working directory; empty when missing.
std::string findProgramLibResourceDirectory(const std::string& name);
}
