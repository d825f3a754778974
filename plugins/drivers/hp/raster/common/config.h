#pragma once
// The options that a driver has of its own, and the printer that they name.

#include "plugins/drivers/hp/raster/common/model.h"

#include "kxlib/items/keys.h"

namespace hpraster {

class PRINTER_CONFIG {
public:
    // Options that were never stored, and choices that don't exist, count as the defaults.
    explicit PRINTER_CONFIG(KXKEYTO<TYPE_USERGUI> stored);
    explicit PRINTER_CONFIG(std::optional<USERGUI> options) : options_(std::move(options)) {}

    const USERGUI* options() const { return options_ ? &*options_ : nullptr; }
    const PRINTERMODEL& printerModel() const;

    // `failure` is logged when the library doesn't open.
    std::optional<HPRasterlib> open(const char* failure = "Cannot initialise HP raster library") const;

    // The library's letters for planes, in their order: those of a paper profile, or those that the driver's own
    // profile has for pages in a colour space.
    std::string channels(const std::vector<PAPERPROFILEBAND>& planes) const;
    std::string channels(SERVER_COLOURSPACE page) const;

    // The print mode for pages in that colour space; nothing after logging.
    std::optional<PRINTMODE> printmode(SERVER_COLOURSPACE page) const;

private:
    char letterOf(BANDTYPE plane) const;

    std::optional<USERGUI> options_;
};

// The planes that the driver's own paper profile has for pages in that colour space.
std::vector<BANDTYPE> planesOf(SERVER_COLOURSPACE page);

std::optional<USERGUI> getOptions(int item_id);
int putOptions(int item_id, USERGUI& options);
int updateOptions(int item_id, USERGUI& options, int colourspace);

}  // namespace hpraster
