#pragma once
// A small media library for tests, and the pieces in which a printer hands it out.
//
// Media: "Plain Paper" (black inks MBK and PBK) and "Glossy Photo" (PBK). Both have the purposes "photo" and "poster",
// and these qualities, of which "draft" is offered first:
//
//   quality   type  dpi   halftone bits  RGB, CMYK and monochrome bits
//   draft     1     300   1              8
//   high      4     600   2              10
//   highest   5     600   (none)         12, only for the purpose "photo"
//
// The RGB and CMYK qualities name the profile "<medium's key>.icc".

#include <filesystem>
#include <fstream>
#include <string>

namespace canon::fixture {

struct MEDIUM {
    std::string key, name, black_inks;
    std::string checksum = "1";
    bool hidden = false;
    std::string id() const { return "custom-media-type-canon-00000000-0000-" + key; }
};
inline const MEDIUM plain_paper{"plain", "Plain Paper", "MBK,PBK"};
inline const MEDIUM glossy_photo{"glossy", "Glossy Photo", "PBK"};

inline std::string quality(const std::string& kind, const std::string& name, int type, int dpi, int bits,
                           const std::string& profile = "")
{
    return "<printquality_" + kind + " threeposition='" + name + "' type='" + std::to_string(type) + "'><bit>" +
           std::to_string(bits) + "</bit><availableresolution>" + std::to_string(dpi) + "</availableresolution>" +
           (profile.empty() ? "" : "<output_icc>" + profile + "</output_icc>") + "</printquality_" + kind + ">";
}

// The medium element of the type "halftone", "contone" or "abwp".
inline std::string printModes(const MEDIUM& medium, const std::string& type)
{
    std::string for_all, for_photos;
    const std::string profile = type == "contone" ? medium.key + ".icc" : "";
    const auto addContone = [&](const char* kind) {
        for_all += quality(kind, "high", 4, 600, 10, profile) + quality(kind, "draft", 1, 300, 8, profile);
        for_photos += quality(kind, "highest", 5, 600, 12, profile);
    };
    if (type == "halftone") for_all = quality("index", "high", 4, 600, 2) + quality("index", "draft", 1, 300, 1);
    if (type != "halftone") addContone("rgb");
    if (type == "contone") addContone("cmyk_4DLUT");
    const std::string flag = "<operationflag>0001</operationflag>";
    return "<medium type='" + type + "'><bk_ink_type>" + medium.black_inks + "</bk_ink_type><printcolormode type='" +
           (type == "abwp" ? "monochrome" : "color") +
           "'><borderlessprint><availableprint_purpose>poster,photo</availableprint_purpose><print_purpose type='all'>" +
           flag + for_all + "</print_purpose><print_purpose type='photo'>" + flag + for_photos +
           "</print_purpose></borderlessprint></printcolormode></medium>";
}

inline std::string mediaName(const MEDIUM& medium)
{
    return "<medianame><medianame_item language='DE'>Papier</medianame_item><medianame_item language='EN'>" +
           medium.name + "</medianame_item></medianame>";
}

// The entry of a printer's media list, with more content.
inline std::string mediaEntry(const MEDIUM& medium, const std::string& content = "")
{
    return "<ivec:papertype_info id='" + medium.id() + "'><ivec:visible>" + (medium.hidden ? "OFF" : "ON") +
           "</ivec:visible><ivec:checksum>" + medium.checksum + "</ivec:checksum>" + content + "</ivec:papertype_info>";
}

inline std::string mediaRecord(const MEDIUM& medium)
{
    return mediaEntry(medium, mediaName(medium) + printModes(medium, "abwp") + printModes(medium, "contone") +
                                  printModes(medium, "halftone"));
}

// Writes the library of a model, with one printer "SN1", into an installation.
inline void writeMediaLibrary(const std::filesystem::path& root, const std::string& model)
{
    const std::filesystem::path directory = root / "lib/media/canon" / model;
    std::filesystem::create_directories(directory);
    std::ofstream(directory / "medialib.xml")
        << "<device_list><papertype_info_list xmlns:ivec='urn:ivec' model='" << model
        << "' serialnumber='SN1' version='1.0'>" << mediaRecord(plain_paper) << mediaRecord(glossy_photo)
        << "</papertype_info_list></device_list>";
}

}  // namespace canon::fixture
