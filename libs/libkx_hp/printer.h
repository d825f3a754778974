#pragma once
// A printer as HP's raster library describes its model and its papers. A process reads the description once, and again
// when the printer has supplied other papers. Any thread may ask.

#include "kits/hpldrlgl/hpldrlgl.h"
#include "kxlib/usergui/papers.h"
#include "libs/hp_common/raster_format.h"

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace hpraster {

// The library's two words of feature bits, the second in the upper half.
enum CAPABILITY : std::uint64_t {
    CAN_CUT = 0x1,
    MEDIA_ID_WANTED = 0x2,
    MEDIA_ID_OPTIONAL = 0x4,
    MEDIA_ID_REFUSED = 0x8,
    HAS_DRYING_TIME = 0x10,
    HAS_INK_VOLUME = 0x20,
    TAKES_DEVICE_RGB = 0x200,
    TAKES_SRGB = 0x400,
    TAKES_ADOBE_RGB = 0x800,
    HAS_NO_MARGINS = 0x1000,
    HAS_SMALL_MARGINS = 0x2000,
    HAS_EXTENDED_MARGINS = 0x4000,
    CAN_CLIP = 0x8000,
    CAN_OVERSPRAY = 0x20000,
    HAS_ACCOUNTING = 0x40000,
    HAS_PRINT_AREA = 0x100000,
    HAS_EXTRA_PASSES = 0x2000000,
    HAS_GLOSS_ENHANCER = 0x4000000,
    HAS_ECONOMODE = 0x40000000,

    HAS_EXTENDED_MODES = 0x1ull << 32,
    HAS_BPP = 0x40ull << 32,
    HAS_INK_LEVEL = 0x80ull << 32,
    HAS_VERTICAL_RESOLUTION = 0x100ull << 32,
    HAS_SPEED = 0x800ull << 32,
    HAS_INK_SET = 0x2000ull << 32,
    HAS_TWO_SIDES = 0x10000ull << 32,
    TAKES_PREVIEW = 0x40000ull << 32,
    HAS_DESTINATIONS = 0x400000ull << 32,
    CAN_FOLD = 0x4000000ull << 32,
    HAS_INK_DENSITY = 0x8000000ull << 32,
    HAS_EFFICIENCY_MODE = 0x10000000ull << 32,
    HAS_PRIVACY = 0x20000000ull << 32,

    MANAGES_RGB = TAKES_DEVICE_RGB | TAKES_SRGB | TAKES_ADOBE_RGB,
    HAS_MARGIN_TYPES = HAS_NO_MARGINS | HAS_SMALL_MARGINS | HAS_EXTENDED_MARGINS
};

// The paper of print modes that name none.
constexpr const char* DEFAULT_MEDIA_ID = "1000";

enum class HPRASTERLIB_PRINTMODETYPE { STANDARD, CONTONE, HALFTONE };

// The resolution at which pages are rendered for a print mode whose two resolutions differ.
enum class RENDERRESOLUTION { AS_PRINTED, SMALLER };

// Which of a printer's print modes a driver uses, and how.
struct MODEUSE {
    HPRASTERLIB_PRINTMODETYPE type = HPRASTERLIB_PRINTMODETYPE::HALFTONE;
    RENDERRESOLUTION resolution = RENDERRESOLUTION::AS_PRINTED;
    bool sort_numerically = false;
};

// The print mode that the options choose, with the rows in which it takes a page's channels.
struct PRINTMODE {
    XMLELEMENT element;
    XMLELEMENT raster_element;  // without its id
    hp::RASTERFORMAT format;
    hp::RESOLUTION resolution;  // at which pages are rendered
};

// What the library says of a printer model.
struct DESCRIPTION {
    HPPRINTERINFO info{};
    XMLELEMENT document;
};

class HPRasterlib {
public:
    // The address, as the name of a file, tells whose papers count (see supplied_media.h). Nothing comes back (logged)
    // when the library isn't installed or doesn't know the model.
    static std::optional<HPRasterlib> open(const std::string& model, MODEUSE use, const std::string& address);

    const HpldrlglKit& kit() const { return *kit_; }
    // Starts a job of the library on this printer's papers. The result is 0 or the library's error code.
    int startJob(void** job, const std::string& document) const;
    const std::string& model() const { return model_; }
    HPRASTERLIB_PRINTMODETYPE printmodeType() const { return use_.type; }
    const HPPRINTERINFO& info() const { return description_->info; }
    std::span<const HPPAPERSOURCE> paperSources() const;
    // Tells whether the printer has at least one of these features.
    bool has(CAPABILITY features) const;

    std::vector<LISTEDPAPER> supportedMedia() const;
    // The print modes for a paper type (empty: for all), by the names that users see.
    std::map<std::string, const XMLELEMENT*> availablePrintmodes(const std::string& paper_type) const;

    // `channels` has a letter for each plane of the page. Nothing comes back without options, nor (logged) when no
    // print mode fits.
    std::optional<PRINTMODE> getPrintmode(const USERGUI* options, const std::string& channels) const;

    // For tests that change what the library says.
    static void forgetDescriptions();

private:
    HPRasterlib() = default;
    std::vector<const XMLELEMENT*> printmodes() const;
    std::string printmodeString(const XMLELEMENT& mode) const;
    hp::RESOLUTION renderResolution(const XMLELEMENT& mode) const;
    const XMLELEMENT* getRasterFormat(const PRINTMODE& mode, const std::string& channels) const;

    const HpldrlglKit* kit_ = nullptr;
    std::string model_;
    std::string papers_;  // the file of those that the printer has supplied
    MODEUSE use_;
    std::shared_ptr<const DESCRIPTION> description_;
};

}  // namespace hpraster
