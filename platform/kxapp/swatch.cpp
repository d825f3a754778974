/*
 * Lets plug-ins that read files also take bytes in memory, and those that format into a stream
 * also write files. Import copies the bytes to a scratch file and calls the overload for a path;
 * export collects the text in memory and writes the file last. A plug-in has to supply only the
 * pure virtual overloads.
 */
#include "kxapp/swatch.h"

#include "kxapp/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"

#include <cerrno>
#include <cstring>
#include <sstream>

namespace {

int writeFile(const std::string& path, std::span<const std::byte> data)
{
    KXFILE file = KX_fopen(path, "wb");
    // An empty span may hold a null pointer, which fwrite must not get; the file is still created.
    if (file && !data.empty()) std::fwrite(data.data(), 1, data.size(), file.get());
    if (file && KX_fclose(file) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", path.c_str(), std::strerror(errno));
    return -1;
}

// A file that holds the bytes for as long as the object lives.
struct SCRATCHCOPY {
    explicit SCRATCHCOPY(std::span<const std::byte> data) : written(writeFile(path, data) == 0) {}
    ~SCRATCHCOPY() { std::remove(path.c_str()); }

    // Must stay above written: members are initialised in the order of declaration, and writeFile
    // needs the path.
    const std::string path = KXFileInfo::scratchfile();
    const bool written;
};

template <class Export> int exportToFile(const std::string& path, const Export& write)
{
    std::ostringstream text;
    // Keeps the decimal point a point, whatever the program's global locale is.
    text.imbue(std::locale::classic());
    // A plug-in's own code, such as -2, goes back unchanged, and the file isn't opened.
    if (const int result = write(text); result != 0) return result;
    return text ? writeFile(path, std::as_bytes(std::span(text.view()))) : -1;
}

}  // namespace

SwatchimportPlugin::~SwatchimportPlugin() = default;

std::vector<KXCOMBOCOLOUR> SwatchimportPlugin::import(std::span<const std::byte> data, bool deviceValuesFirst,
                                                      unsigned options)
{
    const SCRATCHCOPY copy(data);
    if (!copy.written) return {};
    // The scratch file is removed only after this call has returned.
    return import(copy.path, deviceValuesFirst, options);
}

bool SwatchimportPlugin::canImport(std::span<const std::byte> data, unsigned options)
{
    const SCRATCHCOPY copy(data);
    return copy.written && canImport(copy.path, options);
}

std::string SwatchimportPlugin::extension() { return "txt"; }

SwatchexportPlugin::~SwatchexportPlugin() = default;

int SwatchexportPlugin::exportColours(const std::string& path, const SPECTROPHOTOMETERINFO* instrument,
                                      const std::vector<KXCOMBOCOLOUR>& colours, unsigned signature, bool extended,
                                      const std::string& name)
{
    return exportToFile(
        path, [&](std::ostream& out) { return exportColours(out, instrument, colours, signature, extended, name); });
}

int SwatchexportPlugin::exportChart(const std::string& path, const CALCHECKCHART* chart, const CALCHECKRESULTS* results)
{
    return exportToFile(path, [&](std::ostream& out) { return exportChart(out, chart, results); });
}
