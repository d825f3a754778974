#include "kits/bundle.h"

#include <cstring>
#include <dlfcn.h>
#include <elf.h>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

Dl_info thisLibrary()
{
    Dl_info info{};
    ::dladdr(reinterpret_cast<void*>(&thisLibrary), &info);
    return info;
}

// This library lies in local/lib. The path is taken at loading, before a program changes its directory.
const fs::path installation = fs::weakly_canonical(thisLibrary().dli_fname).parent_path().parent_path().parent_path();

bool isCodeForThisMachine(const fs::path& file)
{
    Elf64_Ehdr header{};
    if (!std::ifstream(file, std::ios::binary).read(reinterpret_cast<char*>(&header), sizeof header)) return false;
    const auto* const ours = static_cast<const Elf64_Ehdr*>(thisLibrary().dli_fbase);
    // The magic number is followed by the word size and the byte order.
    return std::memcmp(header.e_ident, ours->e_ident, EI_VERSION) == 0 && header.e_machine == ours->e_machine;
}

}  // namespace

std::string pathInInstallation(const std::string& relative) { return installation / relative; }

std::string bundleBinary(const std::string& path)
{
    fs::path file = path.starts_with('\\') ? path.substr(1) : path;
    if (path.starts_with('\\') || file.is_relative()) file = installation / "lib/epson/plugins" / file.relative_path();
    if (!file.has_filename()) file = file.parent_path();

    std::error_code error;
    if (fs::is_directory(file, error) && (file.extension() == ".plugin" || file.extension() == ".bundle"))
        file /= file.stem().string() + ".so";
    return fs::is_regular_file(file, error) && isCodeForThisMachine(file) ? file.string() : std::string();
}
