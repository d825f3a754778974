#pragma once
// The reader of CxF colour data, with its spot-ink characterisations. Names of elements are matched as they are
// written: with the prefix "cc:" or without any, and "sic:" for spot inks.
//
// An import gives the colours in the document's order, and none for a document that isn't CxF. Spectra are fractions of
// 1. A spot ink that was measured at several tints is one colour, a copy of its solid, with its tints attached.

#include "kxlib/colour/colours.h"
#include "kxlib/xml/xml.h"

#include <optional>
#include <string>
#include <vector>

// One object may read several documents, one after the other. The unnamed arguments are ignored.
class XriteCXF {
public:
    using COLOUR = std::optional<KXCOMBOCOLOUR>;

    XriteCXF();

    // Of an object with both measured and device values the measured ones are taken, unless `prefer_device` is set.
    std::vector<KXCOMBOCOLOUR> import(const XMLELEMENT& root, bool prefer_device, unsigned);
    std::vector<KXCOMBOCOLOUR> import(const char* path, bool prefer_device, unsigned);
    bool canImport(const char* path, unsigned);

    // The result is the text of the first child of that name.
    static std::string tagValue(const XMLELEMENT& element, const std::string& child_name);
    // This takes the wavelengths from a ColorSpecificationCollection; the last ones given hold for every spectrum.
    void parseColorSpecification(const XMLELEMENT& collection);

    // These read a ColorValues element.
    COLOUR processFromColorValues(const std::string& name, const XMLELEMENT& values) const;
    COLOUR colourFromColorCIELab(const std::string& name, const XMLELEMENT& values) const;
    COLOUR colourFromReflectanceSpectrum(const std::string& name, const XMLELEMENT& values) const;
    // These read a DeviceColorValues element; the first tries the others in turn.
    COLOUR processFromDeviceColorValues(const std::string& name, const XMLELEMENT& values) const;
    COLOUR colourFromColorCMYK(const std::string& name, const XMLELEMENT& values) const;
    COLOUR colourFromColorCMYKPlusN(const std::string& name, const XMLELEMENT& values) const;
    COLOUR colourFromColorRGB(const std::string& name, const XMLELEMENT& values) const;

private:
    bool beginDocument(const XMLELEMENT& root);
    const XMLELEMENT& child(const XMLELEMENT& parent, const char* name) const;
    COLOUR colourFromObject(const XMLELEMENT& object, bool prefer_device) const;

    std::string prefix_ = "cc:";
    std::string spot_prefix_ = "sic:";
    double wavelength_step_ = 10;    // nanometres
    double first_wavelength_ = 380;  // nanometres
};

extern "C" {
std::vector<KXCOMBOCOLOUR> importCXF(const char* text);
std::vector<KXCOMBOCOLOUR> importCXF_File(const char* path);
}
