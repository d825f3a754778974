#pragma once
// Plug-ins that read and write files of colours. The host deletes the object before it unloads the module.

#include "kxlib/draw/calcheck.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/plugin_info.h"

#include <cstddef>
#include <iosfwd>
#include <span>
#include <string>
#include <vector>

class SwatchimportPlugin {
public:
    virtual ~SwatchimportPlugin();
    // The colours come in the file's order; there are none if the file can't be read.
    virtual std::vector<KXCOMBOCOLOUR> import(const std::string& path, bool deviceValuesFirst, unsigned) = 0;
    virtual bool canImport(const std::string& path, unsigned) = 0;
    // These two read bytes in memory, by way of a scratch file.
    virtual std::vector<KXCOMBOCOLOUR> import(std::span<const std::byte> data, bool, unsigned);
    virtual bool canImport(std::span<const std::byte> data, unsigned);
    virtual std::string name() = 0;
    virtual std::string extension();  // "txt"
};

// An export answers 0, -1 for a failure (a failed write is one), or SWATCH_UNSUPPORTED_SPACE.
// A file is left as it was unless the colours could be formatted.
constexpr int SWATCH_UNSUPPORTED_SPACE = -2;
class SwatchexportPlugin {
public:
    virtual ~SwatchexportPlugin();
    // The colour space is an ICC signature; that of 16 channels is 'GCLR'.
    virtual int exportColours(const std::string& path, const SPECTROPHOTOMETERINFO*, const std::vector<KXCOMBOCOLOUR>&,
                              unsigned signature, bool extended, const std::string& name);
    virtual int exportChart(const std::string& path, const CALCHECKCHART*, const CALCHECKRESULTS*);
    virtual int exportColours(std::ostream&, const SPECTROPHOTOMETERINFO*, const std::vector<KXCOMBOCOLOUR>&,
                              unsigned signature, bool extended, const std::string& name) = 0;
    virtual int exportChart(std::ostream&, const CALCHECKCHART*, const CALCHECKRESULTS*) = 0;
    virtual std::string name() = 0;
    virtual std::string extension() = 0;
};

KX_PLUGIN SwatchimportPlugin* kxSwatchimportPlugin();  // each module exports one of the two
KX_PLUGIN SwatchexportPlugin* kxSwatchexportPlugin();
