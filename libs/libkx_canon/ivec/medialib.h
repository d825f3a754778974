#pragma once
// The catalogue of the media and print modes of one IVEC printer model. Its file holds a list of records for each
// printer, which the status monitor fetches, and where each printer was met last. Drivers build their options from the
// file; the options then carry the chosen medium's record, so a job doesn't depend on the file.
//
// An object is made for one call and belongs to one thread. Functions that return an int give 0 or -1. Without an open
// library every query gives its empty answer. Elements that are returned live until the next open.

#include "kxlib/items/keys.h"
#include "kxlib/usergui/papers.h"
#include "kxlib/xml/xml.h"

#include <ctime>
#include <cstdint>
#include <string>
#include <vector>

class OPTIONEDITOR;

namespace canon {

constexpr const char* MEDIA_DIRECTORY = "lib/media/canon";  // of the libraries and profiles of all models
// In a printer's list, with its id alone: a medium that was hidden at the panel, or whose record hasn't come yet. It
// isn't offered, but jobs and set-ups may name it.
constexpr const char* HIDDEN_MEDIUM = "hidden_papertype";

enum IVEC_MEDIALIB_PRINTMODETYPE : unsigned {
    IVEC_MEDIALIB_PRINTMODE_RGB = 0,
    IVEC_MEDIALIB_PRINTMODE_CMYK = 1,
    IVEC_MEDIALIB_PRINTMODE_HALFTONE = 2,
    IVEC_MEDIALIB_PRINTMODE_MONOCHROME = 3
};

// The gadgets that the library maintains among a driver's options.
enum : unsigned {
    IVEC_GADGET_PAPERTYPE = 8192,
    IVEC_GADGET_PRINTQUALITY = 8193,
    IVEC_GADGET_PRINTPURPOSE = 8194,
    IVEC_GADGET_PRINTMODE = 8195,  // hidden: the chosen medium's record, in Base64
    IVEC_GADGET_TONE_X = 8196,
    IVEC_GADGET_TONE_Y = 8197,
    IVEC_GADGET_BRIGHTNESS = 8198,
    IVEC_GADGET_CONTRAST = 8199,
    IVEC_GADGET_TONE = 8200,
    IVEC_GADGET_SERIALNUMBER = 8201,
    IVEC_GADGET_COLOURMANAGEMENT = 8202,
    IVEC_GADGET_CURRENTICC = 8203,  // hidden: the name of the print mode's profile, in Base64
    IVEC_GADGET_BLACKINK = 8204,
    IVEC_GADGET_MODEL = 8205  // hidden: the model whose library the gadgets come from
};

struct IVECMedia {
    std::string id, name;                // in English
    std::vector<std::string> blackInks;  // codes such as "MBK"

    // These turn a code into the name that users see, and back. Other texts stay as they are.
    static std::string blackInkName(const std::string& code);
    static std::string blackInkCode(const std::string& name);
};

class IVECMedialib {
public:
    IVECMedialib() = default;
    IVECMedialib(const IVECMedialib&) = delete;

    // What a driver reads after setPrintquality.
    double xResolution = 0, yResolution = 0;  // dots per inch
    unsigned bitsPerPixel = 0;
    std::string printqualityType, printPurpose;
    // The adjustments of black-and-white printing, as the options that were opened hold them.
    int brightness = 0, contrast = 0, toneX = 0, toneY = 0;

    // Opening and saving.

    // The library file of a model; empty if the model isn't a plain file name.
    static std::string medialibPath(const std::string& model);
    // Opens the file of a model, or a path that holds "lib/media/canon". A file that is missing, or in which no media
    // have arrived yet, fails without a message.
    int open(const std::string& model);
    // Opens the record that the options carry, or the model's file if they carry none.
    int open(const USERGUI* options, const std::string& model);
    // The same for stored options. It fails if the key isn't set.
    int open(KXKEY_ELEMENT options_key, const std::string& model);
    // Replaces one printer's papertype_info_list in the model's file, whole or not at all, and notes the address at
    // which it has answered, if one is given. `updated` is what lastUpdated gives afterwards. A list without media
    // never replaces one that has some.
    static int save(XMLELEMENT list, const std::string& model, const std::string& serial_number,
                    std::int64_t updated = std::time(nullptr), const std::string& address = {});

    // Selects a printer's list. "Any" and the empty text select the media of all printers.
    void setSerialNumber(const std::string& serial_number);
    // The printer that was met last at an address, which is given as the name of a file. Empty if none was met there,
    // or if it has listed no media.
    std::string serialNumberAt(const std::string& address) const;
    std::vector<std::string> serialNumbers() const;
    const XMLELEMENT& findPapertypeInfoList(const std::string& serial_number) const;
    std::string paperinfoVersion() const;
    static std::string paperinfoCurrentVersion() { return "1.0"; }
    // When a printer's list was saved, in seconds since 1970; the time of the file if the list doesn't tell.
    std::int64_t lastUpdated(const std::string& serial_number) const;

    // Media and print modes. The answers are those of the print-mode type, which is halftone at first.

    void setPrintmodeType(IVEC_MEDIALIB_PRINTMODETYPE type) { printmodeType = type; }
    // Selects the medium, black ink, purpose and quality that the options name, and sets the values above.
    int setPrintquality(const USERGUI* options);
    int setPrintquality(KXKEY_ELEMENT options_key);
    std::string mediaid() const;
    std::vector<std::string> blackInks() const;  // codes of those that the selected medium takes
    std::string medianame() const { return medianame(*currentMedia); }
    bool useMatteBlack() const;
    bool printerColourManagementAvailable() const;

    bool hasMedia() const { return bool(paperInfoList->child("ivec:papertype_info")); }
    std::vector<IVECMedia> supportedMedia() const;
    std::vector<LISTEDPAPER> listedPapers() const;             // also those that aren't offered
    std::vector<std::string> supportedPrintpurpose() const;    // of the selected medium, sorted
    std::vector<std::string> supportedPrintqualities() const;  // of the selected medium and purpose, sorted
    const XMLELEMENT& findMedia(const std::string& name) const;
    const XMLELEMENT& findMedia(const USERGUI* options) const;  // by its id, if the options have one
    const XMLELEMENT& findMediabyId(const std::string& id) const;
    const XMLELEMENT& findPrintquality(const std::string& name) const;
    static std::string medianame(const XMLELEMENT& media);
    static std::vector<std::string> availablePrintQualityTypes();
    // Removes from a medium element all but its black-and-white modes. False if it has none.
    static bool extractABWPMode(XMLELEMENT& medium);

    // Options.

    // Makes, moves, refills or removes the library's gadgets, from `position` on, which ends behind the last gadget.
    // They offer the media of the printer at that address, and those of the chosen serial number as long as it isn't
    // known, and the chosen one even if it is hidden. It fails if no library is open or it offers no medium. If the
    // library lacks the chosen medium, the options keep its record and what was chosen with it.
    int updateUSERGUI(USERGUI& options, int& position, const std::string& printer_address = {});
    // Options keep the papers that they were stored with while there is no library. Of another model's papers only the
    // choice is kept, and looked for when the library has come.
    static void notePapersOfModel(USERGUI& options, const std::string& model);
    static void removePapersOfOtherModel(USERGUI& options, const std::string& model);

    // The printer's ICC profiles, which all printers of a model share. Names that aren't plain file names are refused.

    static bool hasICC(const std::string& name, const std::string& model);
    // Stores a downloaded profile beside the library file.
    static int saveICC(const std::string& name, const std::string& model, const std::string& profile);
    // Copies a downloaded profile to where the colour pipeline finds it. One that is there already stays.
    static int installICC(const std::string& name, const std::string& model);
    // Switches the printer's colour management off, after logging, if the printer hasn't delivered the profile for it.
    static void checkICC(USERGUI& options, const std::string& model);
    // If the options ask for the printer's colour management, installs its profile and names it in the media set-up. If
    // only the former ones did (`was_wanted`), the printer's profile gives way to the installation's own.
    static int setupICC(int mediasetup_id, const USERGUI* options, const std::string& model, bool was_wanted = false);

private:
    int openfile(const std::string& installed);
    void useDocument(XMLELEMENT root);
    void selectPapertypeInfoList();
    void loadABWP(const USERGUI* options);

    std::vector<const XMLELEMENT*> borderlessModes(bool of_any_colour_mode) const;
    std::vector<const XMLELEMENT*> qualities(bool of_any_colour_mode) const;
    void selectPrintquality(const USERGUI* options);

    void addHiddenMedium(const USERGUI& options);
    void updatePapertypeUSERGUI(const USERGUI& options, OPTIONEDITOR& editor);
    void updatePrintqualityUSERGUI(const USERGUI& options, OPTIONEDITOR& editor);
    void updateABWPUSERGUI(const USERGUI& options, OPTIONEDITOR& editor);

    const XMLELEMENT none;
    XMLELEMENT document;   // the root element
    XMLELEMENT allMedia;   // a list of the media of all printers, if there are several, or with a hidden one
    XMLELEMENT keptMedia;  // a list of the one medium that the options carry, though the library lacks it
    // These point into one of them, or at `none`.
    const XMLELEMENT *paperInfoList = &none, *currentMedia = &none, *currentPrintquality = &none;
    std::string currentSerialNumber, blackInkType;
    IVEC_MEDIALIB_PRINTMODETYPE printmodeType = IVEC_MEDIALIB_PRINTMODE_HALFTONE;
    std::int64_t updatedTime = 0;
};

}  // namespace canon
