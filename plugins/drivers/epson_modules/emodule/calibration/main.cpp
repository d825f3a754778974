// Has an E-module fetch a printer's calibration data. The module keeps its caller waiting while the printer is silent,
// so it works in a process of its own, which can be ended at any time.
#include "plugins/drivers/epson_modules/emodule/common/binding.h"

#include "kxlib/files/unique_fd.h"

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/file.h>
#include <sys/prctl.h>

namespace fs = std::filesystem;

// The result is 0 when the folder holds the data of the printer at that address.
int main(int argc, char** argv)
{
    if (argc != 6) return 2;
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);  // a server that was killed leaves nobody who holds the folder
    const char *const bundle = argv[1], *const xio = argv[2], *const tool = argv[3], *const address = argv[4];
    const fs::path folder = argv[5], arriving = folder.string() + ".part", marker = "calibdata_ok";
    const auto begun = fs::file_time_type::clock::now();
    const UniqueFd held(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!held || ::flock(held.get(), LOCK_EX) != 0) return 1;
    std::error_code error;
    const bool has_data = fs::exists(folder / marker, error);
    if (has_data && fs::last_write_time(folder / marker, error) > begun) return 0;  // another process was quicker

    // Pages begin at any moment and read the folder, so it is empty or holds all data. Earlier versions left a part.
    const auto clear = [&] {
        for (const auto& leftover : fs::directory_iterator(folder, error)) fs::remove_all(leftover, error);
    };
    if (!has_data) clear();
    fs::remove_all(arriving, error);
    fs::create_directory(arriving, error);
    emodule::CSallyDLL module;
    tag_CalibDataReq_1 request{.one = 1, .tool = tool, .one2 = 1, .address = address, .folder = arriving.c_str()};
    if (module.Load(bundle) != 0 || module.GetCalibData(request, xio) != 0 || !std::ofstream(arriving / marker))
        return 1;
    if (::renameat2(AT_FDCWD, arriving.c_str(), AT_FDCWD, folder.c_str(), RENAME_EXCHANGE) != 0) {
        clear();  // network drives can't exchange folders
        if (::rename(arriving.c_str(), folder.c_str()) != 0) return 1;
    }
    fs::remove_all(arriving, error);  // the former data
    return 0;
}
