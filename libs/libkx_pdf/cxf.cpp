/*
 * Turns a CxF document into a list of colours. XriteCXF first settles the element prefix and the
 * default wavelengths, then makes at most one colour of each Object, from its measured or its
 * device values. Over the whole list, spectra are then brought to fractions, missing L*a*b* values
 * are computed and colours that still lack them are dropped. SPOTINKS finally folds the
 * measurements of each spot ink into one header colour, finding them by the object Id that
 * colourFromObject stored as source_name. importCXF and importCXF_File run all this on a fresh
 * reader.
 */
#include "libs/libkx_pdf/cxf.h"

#include "kxapp/colour_text.h"
#include "kxapp/colours.h"
#include "kxlib/colour/measure.h"
#include "kxlib/threads/guarded.h"

#include <algorithm>
#include <map>

using namespace colour_text;
using namespace SwatchImporter;

namespace {

using COLOURS = std::vector<KXCOMBOCOLOUR>;

constexpr unsigned solid = 100;
// Brighteners reflect more than 1, but not this much: a document with a larger value holds percentages.
constexpr double largest_fraction = 5;
// The bound for the start and the step when computeMissingLab turns them into whole numbers.
constexpr unsigned longest_wavelength = 10000;  // nanometres

// The unit is decided once for the document, because a dark spectrum alone doesn't show it: next
// to a white of 100, a value of 4 means 4 % and becomes 0.04. If the largest value is 1.2, nothing
// changes. Each measurement must hold at least one value, as std::ranges::max requires.
void scaleSpectraToFractions(COLOURS& colours)
{
    double largest = 0;
    for (const KXCOMBOCOLOUR& colour : colours)
        for (const SPECTROMEASUREMENT& measurement : colour.measurements)
            largest = std::max(largest, std::ranges::max(measurement.values));
    if (largest <= largest_fraction) return;
    for (KXCOMBOCOLOUR& colour : colours)
        for (SPECTROMEASUREMENT& measurement : colour.measurements)
            for (double& value : measurement.values) value /= 100;
}

// Only the first measurement counts. A colour without measurements, such as one from device
// values, lacks nothing and so survives the filter in import.
bool lacksLab(const KXCOMBOCOLOUR& colour)
{
    return !colour.measurements.empty() && !(colour.measurements.front().flags & SPECTRO_HAS_LAB);
}

void computeMissingLab(KXCOMBOCOLOUR& colour)
{
    if (!lacksLab(colour)) return;
    SPECTROMEASUREMENT& measurement = colour.measurements.front();
    double lab[3];
    // Wavelengths that the conversion refuses leave the flag unset, and by that import recognises
    // the colour and drops it.
    if (!KXCMS_spectralToLab(measurement.values, wholeNumber(measurement.first_wavelength, longest_wavelength),
                             wholeNumber(measurement.wavelength_step, longest_wavelength), lab)) {
        KXLOG(LOG_LEVEL_WARNING, "Cannot compute L*a*b* from the wavelengths of %s", colour.name.c_str());
        return;
    }
    colour.L = lab[0];
    colour.a = lab[1];
    colour.b = lab[2];
    copyLab(colour, measurement);
    measurement.flags |= SPECTRO_HAS_LAB;
}

// This replaces the colours that are the tints of a spot ink by one header for the ink. Each colour serves once.
class SPOTINKS {
public:
    SPOTINKS(COLOURS colours, const std::string& prefix)
        : set_name_(prefix + "MeasurementSet"), measurement_name_(prefix + "Measurement")
    {
        for (KXCOMBOCOLOUR& colour : colours) {
            // The size before the insertion is the index that the colour is about to get. The Id
            // has to be copied before the colour is moved away.
            unused_.emplace(colour.source_name, places_.size());
            places_.emplace_back(std::move(colour));
        }
    }

    // Solid, 25 % and 50 % on the substrate plus a solid over black become one header with three
    // substrate tints and one black tint. Without a solid on the substrate the list keeps its
    // colours as they are.
    void gather(const XMLELEMENT& characterisation)
    {
        const std::string& ink = characterisation.attribute("SpotInkName");
        if (ink.empty()) return;
        // This uses the objects up even if no solid turns up below, so a later ink can't claim
        // them.
        std::vector<TINT> tints = takeTints(characterisation);
        const auto full =
            std::ranges::find_if(tints, [](const TINT& t) { return t.percent == solid && !t.over_black; });
        if (full == tints.end()) return;  // its colours stay plain ones

        // A copy, because the solid is also moved into the tints by the loop below.
        KXCOMBOCOLOUR header = *places_[full->place];
        header.name = ink;
        header.tint = solid;
        // Read before the sort: the header goes where the ink's first listed measurement was, not
        // where its lightest tint was.
        const std::size_t header_place = tints.front().place;
        // Substrate and black tints are sorted together and parted in the loop, so each list comes
        // out ascending. Equal percentages keep the order of the document.
        std::ranges::stable_sort(tints, {}, &TINT::percent);
        for (const TINT& tint : tints) {
            // The place is sure to be filled, since takeTints hands out each one once. Emptying it
            // keeps the tint from also appearing as a plain colour.
            KXCOMBOCOLOUR colour = *std::exchange(places_[tint.place], std::nullopt);
            colour.tint = tint.percent;
            KXCOMBOCOLOUR_CC::setLabMultiTintName(colour, ink);
            (tint.over_black ? header.black_tints : header.substrate_tints).push_back(std::move(colour));
        }
        // This has to follow the loop, which empties this place as well.
        places_[header_place] = std::move(header);
    }

    // The colours are moved out, so this is called once, after the last gather.
    COLOURS takeColours()
    {
        COLOURS colours;
        for (std::optional<KXCOMBOCOLOUR>& place : places_)
            if (place) colours.push_back(std::move(*place));
        return colours;
    }

private:
    struct TINT {
        std::size_t place;
        unsigned percent;
        bool over_black;
    };

    // Lists the usable measurements of one ink in the document's order, and strikes their objects
    // off unused_. Sets on a background other than the two known ones are passed over and leave
    // their objects free.
    std::vector<TINT> takeTints(const XMLELEMENT& characterisation)
    {
        std::vector<TINT> tints;
        for (const XMLELEMENT& set : characterisation.all(set_name_)) {
            const bool over_black = set.attribute("Background") == "Process_Black";
            if (!over_black && set.attribute("Background") != "Substrate") continue;
            for (const XMLELEMENT& measurement : set.all(measurement_name_)) {
                const std::string &level = measurement.attribute("TintLevel"), &id = measurement.attribute("ObjectRef");
                // Of several objects with the same Id, lower_bound finds the earliest one left, so
                // a second reference to that Id gets the second object. If none is left, the
                // reference is skipped.
                const auto object = unused_.lower_bound(id);
                if (level.empty() || object == unused_.end() || object->first != id) continue;
                // Adding a half rounds to the nearest percent: 24.5 gives 25, and 99.6 gives 100
                // and so counts as a solid. A level that isn't a number counts as 0.
                tints.push_back({object->second, wholeNumber(decimal(level).value_or(0) + 0.5, INT32_MAX), over_black});
                unused_.erase(object);
            }
        }
        return tints;
    }

    const std::string set_name_, measurement_name_;
    std::vector<std::optional<KXCOMBOCOLOUR>> places_;  // in the document's order; empty where a tint was taken
    std::multimap<std::string, std::size_t> unused_;    // from an object's Id to its place
};

}  // namespace

XriteCXF::XriteCXF() = default;

// Nothing of an earlier document is kept. The answer is false if this one isn't CxF.
bool XriteCXF::beginDocument(const XMLELEMENT& root)
{
    *this = XriteCXF();
    // A root without the prefix switches it off for all CxF elements of the document. The prefix
    // for spot inks stays.
    if (root.name == "CxF") prefix_.clear();
    return root.name == prefix_ + "CxF";
}

const XMLELEMENT& XriteCXF::child(const XMLELEMENT& parent, const char* name) const
{
    return parent.child(prefix_ + name);
}

std::string XriteCXF::tagValue(const XMLELEMENT& element, const std::string& child_name)
{
    return element.child(child_name).allText();
}

// Only the root's name decides. The reader's prefix and wavelengths are reset by this, as by an
// import.
bool XriteCXF::canImport(const char* path, unsigned) { return path && beginDocument(readXmlFile(path)); }

COLOURS XriteCXF::import(const char* path, bool prefer_device, unsigned)
{
    return path ? import(readXmlFile(path), prefer_device, 0) : COLOURS();
}

COLOURS XriteCXF::import(const XMLELEMENT& root, bool prefer_device, unsigned)
{
    if (!beginDocument(root)) return {};
    const XMLELEMENT& resources = child(root, "Resources");
    // This must come before the objects, since each spectrum takes its wavelengths from the
    // members set here.
    parseColorSpecification(child(resources, "ColorSpecificationCollection"));

    COLOURS colours;
    const std::string object_name = prefix_ + "Object";
    for (const XMLELEMENT& object : child(resources, "ObjectCollection").all(object_name))
        if (COLOUR colour = colourFromObject(object, prefer_device)) colours.push_back(std::move(*colour));
    // The order matters: L*a*b* is computed from fractions, and only what has none after that is
    // dropped. The inks come last, so a tint that refers to a dropped colour is skipped.
    scaleSpectraToFractions(colours);
    std::ranges::for_each(colours, computeMissingLab);
    std::erase_if(colours, lacksLab);  // they would be black

    SPOTINKS inks(std::move(colours), spot_prefix_);
    const std::string ink_name = spot_prefix_ + "SpotInkCharacterisation";
    for (const XMLELEMENT& ink : child(root, "CustomResources").all(ink_name)) inks.gather(ink);
    return inks.takeColours();
}

void XriteCXF::parseColorSpecification(const XMLELEMENT& collection)
{
    const std::string specification_name = prefix_ + "ColorSpecification";
    for (const XMLELEMENT& specification : collection.all(specification_name)) {
        const XMLELEMENT& range = child(child(specification, "MeasurementSpec"), "WavelengthRange");
        // A missing or unreadable number keeps the value so far. After 380 by 10, a range that
        // gives only a start of 400 leaves 400 by 10.
        first_wavelength_ = decimal(range.attribute("StartWL")).value_or(first_wavelength_);
        wavelength_step_ = decimal(range.attribute("Increment")).value_or(wavelength_step_);
    }
}

XriteCXF::COLOUR XriteCXF::colourFromObject(const XMLELEMENT& object, bool prefer_device) const
{
    const std::string &name = object.attribute("Name"), &id = object.attribute("Id");
    if (object.attribute("ObjectType").empty() || name.empty() || id.empty()) return std::nullopt;
    COLOUR measured = processFromColorValues(name, child(object, "ColorValues"));
    COLOUR device = processFromDeviceColorValues(name, child(object, "DeviceColorValues"));
    // Device values win if they are preferred or there is nothing else; with the preference set
    // but no device values, the measured colour is still taken. With neither, the result is empty.
    COLOUR colour = std::move(device && (prefer_device || !measured) ? device : measured);
    if (colour) colour->source_name = id;
    return colour;
}

XriteCXF::COLOUR XriteCXF::processFromColorValues(const std::string& name, const XMLELEMENT& values) const
{
    return joinLabAndSpectrum(colourFromColorCIELab(name, values), colourFromReflectanceSpectrum(name, values));
}

XriteCXF::COLOUR XriteCXF::colourFromColorCIELab(const std::string& name, const XMLELEMENT& values) const
{
    const auto lab = childNumbers(child(values, "ColorCIELab"), prefix_, {"L", "A", "B"});
    if (!lab) return std::nullopt;
    return getComboLAB(name, lab->at(0), lab->at(1), lab->at(2));
}

XriteCXF::COLOUR XriteCXF::colourFromReflectanceSpectrum(const std::string& name, const XMLELEMENT& values) const
{
    const XMLELEMENT& spectrum = child(values, "ReflectanceSpectrum");
    std::vector<double> reflectances;
    std::string_view text = spectrum.text;
    for (std::string_view word = takeWord(text); !word.empty(); word = takeWord(text))
        reflectances.push_back(decimal(word).value_or(0));
    if (reflectances.empty()) return std::nullopt;
    const double own_start = decimal(spectrum.attribute("StartWL")).value_or(0);
    // A start that is absent, unreadable or not positive gives way to that of the specification.
    // The step is always the specification's.
    return getComboSpectrum(name, own_start > 0 ? own_start : first_wavelength_, wavelength_step_,
                            std::move(reflectances));
}

XriteCXF::COLOUR XriteCXF::processFromDeviceColorValues(const std::string& name, const XMLELEMENT& values) const
{
    // The first model that yields a colour wins, in the order CMYK, CMYK with spot colours, RGB.
    if (COLOUR colour = colourFromColorCMYK(name, values)) return colour;
    if (COLOUR colour = colourFromColorCMYKPlusN(name, values)) return colour;
    return colourFromColorRGB(name, values);
}

XriteCXF::COLOUR XriteCXF::colourFromColorCMYK(const std::string& name, const XMLELEMENT& values) const
{
    const auto cmyk = childNumbers(child(values, "ColorCMYK"), prefix_, {"Cyan", "Magenta", "Yellow", "Black"});
    if (!cmyk) return std::nullopt;
    return getComboCMYKFromPercent(name, cmyk->at(0), cmyk->at(1), cmyk->at(2), cmyk->at(3), true);
}

XriteCXF::COLOUR XriteCXF::colourFromColorCMYKPlusN(const std::string& name, const XMLELEMENT& values) const
{
    const XMLELEMENT& inks = child(values, "ColorCMYKPlusN");
    auto percents = childNumbers(inks, prefix_, {"Cyan", "Magenta", "Yellow", "Black"});
    if (!percents) return std::nullopt;
    const std::string spot_name = prefix_ + "SpotColor";
    for (const XMLELEMENT& spot : inks.all(spot_name)) {
        const auto percent = childNumbers(spot, prefix_, {"Percentage"});
        // Spot channels follow the four process inks in the document's order. One without a name
        // or a percentage gets no channel, so those after it move up.
        if (percent && !tagValue(spot, prefix_ + "Name").empty()) percents->push_back(percent->front());
    }
    std::vector<std::uint16_t> channels;
    std::ranges::transform(*percents, std::back_inserter(channels), KXColourUtil::percentTo16bit);
    return getComboNColour(name, std::move(channels), true);
}

XriteCXF::COLOUR XriteCXF::colourFromColorRGB(const std::string& name, const XMLELEMENT& values) const
{
    const auto rgb = childNumbers(child(values, "ColorRGB"), prefix_, {"R", "G", "B"});
    if (!rgb) return std::nullopt;
    // Fractions are cut off and values limited to the range: 1.9 becomes 1, and -4 becomes 0.
    return getComboRGB(name, wholeNumber(rgb->at(0), 255), wholeNumber(rgb->at(1), 255), wholeNumber(rgb->at(2), 255),
                       false);
}

COLOURS importCXF(const char* text)
{
    // A null text gives an empty list. For a null path, importCXF_File leaves that to import.
    return guarded(COLOURS(), [&] { return text ? XriteCXF().import(KXXmlRead(text), false, 0) : COLOURS(); });
}

COLOURS importCXF_File(const char* path)
{
    return guarded(COLOURS(), [&] { return XriteCXF().import(path, false, 0); });
}
