#pragma once
// What the drivers take from the media library of a printer model: the options that depend on the media, and the
// print quality that they choose.

#include "plugins/drivers/canon/ivec/common/model.h"

#include <string>

namespace ivec {

struct PRINTQUALITY {
    std::string media_id, name, purpose;  // as the printer calls them
    unsigned bits = 0;                    // of a pixel of each plane that the printer gets
    double x_resolution = 0, y_resolution = 0;
    bool matte_black = false;
    int brightness = 0, contrast = 0, tone_x = 0, tone_y = 0;  // of monochrome prints
};

// The file of the media of the printer that the stored options choose, from the installation's root.
std::string mediaLibraryOf(KXKEYTO<TYPE_USERGUI> key);

// `settings` are the `chosen` options, decoded. The result is empty after logging, also when the printer at that
// address lacks the paper; `failure` is the message when the library is there but has no such quality.
std::optional<PRINTQUALITY> chosenQuality(const SETTINGS& settings, const USEROPTIONS& chosen,
                                          SERVER_COLOURSPACE colourspace, const std::string& printer_address,
                                          const char* failure = "Cannot configure printquality");

// Adds or refills the media library's options, with the papers of the printer at that address if it is known there.
// Without a library the options stay as they are, but for the papers of another model, which go; that is no failure.
int refreshOptions(USERGUI& options, SERVER_COLOURSPACE colourspace, const std::string& printer_address);

// Stores the options of a media set-up, which names the printer's profile where they ask for the printer's colour
// management. Without that profile they are stored with the colour management off.
int storeOptions(int media_id, USERGUI& options);

}  // namespace ivec
