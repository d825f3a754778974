// The reader of colour and measurement data in the XML form of ISO 28178: a description of the fields, and a table
// with a row for each colour.

#include "kits/bundle.h"
#include "kxapp/colour_text.h"
#include "kxapp/colours.h"
#include "kxapp/swatch.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/system/start.h"

#include <map>
#include <unistd.h>

using namespace colour_text;
using namespace SwatchImporter;

namespace {

using COLOUR = std::optional<KXCOMBOCOLOUR>;
using COLOURS = std::vector<KXCOMBOCOLOUR>;

// The root element's name is also the beginning of other names.
const std::string& rootName() { return KXGetVariables()->iso28178_root; }
std::string prefixed(const char* name) { return rootName() + '.' + name; }

class IsoExchangeImport final : public SwatchimportPlugin {
public:
    std::string name() override { return "ISO 28178"; }

    bool canImport(const std::string& path, unsigned) override
    {
        return guarded(false, [&] {
            const XMLELEMENT root = readXmlFile(path);
            return root.name == rootName() || root.name == prefixed("data_section");
        });
    }

    COLOURS import(const std::string& path, bool deviceValuesFirst, unsigned) override
    {
        return guarded(COLOURS(), [&] { return readDocument(readXmlFile(path), deviceValuesFirst); });
    }

private:
    COLOURS readDocument(const XMLELEMENT& root, bool deviceValuesFirst)
    {
        // One object can import several documents, and the fields of an earlier one must not be
        // found in this one.
        clear();
        const XMLELEMENT& section = root.child(prefixed("data_section"));
        const XMLELEMENT& data = section.child(prefixed("data_section_data"));
        if (root.name != rootName() || !section.child(prefixed("data_section_header"))) return {};
        // The rows can only be read once the positions of the fields are known, so this comes
        // before the loop.
        if (!readFields(data.child("data_format"))) return {};
        const std::optional<double> cells_per_row = decimal(tagValue(data, "number_of_fields"));
        // The number of sets only has to be there. It is not compared with the number of rows.
        if (!cells_per_row || tagValue(data, "number_of_sets").empty()) return {};

        COLOURS colours;
        for (const XMLELEMENT& row : data.child("table").all("tr")) {
            // The process functions take no row as an argument but read this member, so it must
            // hold exactly the current row when they are called.
            row_.clear();
            for (const XMLELEMENT& cell : row.all("td")) row_.push_back(cell.allText());
            // A row with more or fewer cells than stated is left out, and the rows after it are
            // still read.
            if (row_.empty() || row_.size() != *cells_per_row) continue;
            COLOUR colour = deviceValuesFirst ? processFromDeviceColorValues() : processFromColorValues();
            // The caller's preference decides only what is tried first. If the table has no such
            // values, the other kind is used.
            if (!colour) colour = deviceValuesFirst ? processFromColorValues() : processFromDeviceColorValues();
            if (colour) colours.push_back(std::move(*colour));
        }
        return colours;
    }

    void clear()
    {
        fields_.clear();
        spectral_positions_.clear();
        first_wavelength_ = wavelength_step_ = 0;
    }

    static std::string tagValue(const XMLELEMENT& element, const char* name) { return element.child(name).allText(); }

    // One field without a name or position, or one bad wavelength, makes the whole table
    // unreadable, as does a description without fields. If a name occurs twice, the later position
    // counts.
    bool readFields(const XMLELEMENT& format)
    {
        for (const XMLELEMENT& field : format.all("field_info")) {
            const std::string& name = field.attribute("name");
            if (name.empty() || field.attribute("pos").empty()) return false;
            // The position is used directly as an index into the row, so 0 is the first cell. Text
            // that is no number also becomes 0.
            const unsigned position = wholeNumber(decimal(field.attribute("pos")).value_or(0), UINT32_MAX);
            fields_[name] = position;
            if (name.starts_with("SPECTRAL_NM_") && !addSpectralField(name, position)) return false;
        }
        return !fields_.empty();
    }

    // The wavelengths must rise in even steps.
    bool addSpectralField(const std::string& name, unsigned position)
    {
        // The last three characters are the wavelength, as in SPECTRAL_NM_400. The prefix that the
        // caller has checked is longer than three characters, so the subtraction cannot wrap
        // round.
        const double wavelength = wholeNumber(decimal(name.substr(name.size() - 3)).value_or(0), 999);
        const std::size_t before = spectral_positions_.size();
        if (before == 0) first_wavelength_ = wavelength;
        if (before == 1) wavelength_step_ = wavelength - first_wavelength_;
        // The first two fields set the start and the step, and each later one must fit them. After
        // 400 and 410 the third must be 400 + 2 * 10 = 420, and 430 is refused. A second field
        // that is not above the first gives a step of 0 or less. The numbers are whole, so
        // comparing them exactly works.
        if (before > 0 && (wavelength_step_ <= 0 || wavelength != first_wavelength_ + before * wavelength_step_)) {
            KXLOG(LOG_LEVEL_ERROR, "Bad spectral data encountered, wavelengths are not monotonically increasing");
            return false;
        }
        spectral_positions_.push_back(position);
        return true;
    }

    // A cell outside the row is empty.
    std::string cellAt(unsigned position) const { return position < row_.size() ? row_[position] : std::string(); }
    // A cell that is absent or holds no number counts as 0, and the row is still used.
    double numberAt(unsigned position) const { return decimal(cellAt(position)).value_or(0); }

    std::string sampleName() const
    {
        const auto field = fields_.find("Sample_Name");
        // A table without names still gives its colours, with empty names.
        return field == fields_.end() ? std::string() : cellAt(field->second);
    }

    // The result is the row's numbers in these fields, or nothing if the table lacks one of the fields.
    std::optional<std::vector<double>> numbers(std::initializer_list<const char*> names) const
    {
        std::vector<double> values;
        for (const char* const name : names) {
            const auto field = fields_.find(name);
            // A field that the table lacks is something else than an unreadable cell. It makes the
            // result empty, which lets the caller turn to another kind of value, while the cell
            // merely counts as 0.
            if (field == fields_.end()) return std::nullopt;
            values.push_back(numberAt(field->second));
        }
        return values;
    }

    COLOUR processFromColorValues() const
    {
        // Either of the two may be empty, and a row can have both.
        return joinLabAndSpectrum(colourFromColorCIELab(), colourFromReflectanceSpectrum());
    }

    COLOUR processFromDeviceColorValues() const
    {
        // If the table has CMYK fields, its RGB fields are not looked at.
        if (COLOUR colour = colourFromColorCMYK()) return colour;
        return colourFromColorRGB();
    }

    COLOUR colourFromColorCMYK() const
    {
        const auto cmyk = numbers({"CMYK_C", "CMYK_M", "CMYK_Y", "CMYK_K"});
        if (!cmyk) return std::nullopt;
        return getComboCMYKFromPercent(sampleName(), cmyk->at(0), cmyk->at(1), cmyk->at(2), cmyk->at(3), true);
    }

    COLOUR colourFromColorRGB() const
    {
        const auto rgb = numbers({"RGB_R", "RGB_G", "RGB_B"});
        if (!rgb) return std::nullopt;
        // The channels are whole numbers up to 255 here and are passed on without scaling.
        const auto channel = [&](int i) { return wholeNumber(rgb->at(i), 255); };
        return getComboRGB(sampleName(), channel(0), channel(1), channel(2), false);
    }

    COLOUR colourFromColorCIELab() const
    {
        const auto lab = numbers({"LAB_L", "LAB_A", "LAB_B"});
        if (!lab) return std::nullopt;
        return getComboLAB(sampleName(), lab->at(0), lab->at(1), lab->at(2));
    }

    COLOUR colourFromReflectanceSpectrum() const
    {
        // A row with fewer cells than there are wavelengths holds no spectrum.
        if (spectral_positions_.empty() || spectral_positions_.size() > row_.size()) return std::nullopt;
        std::vector<double> values;
        // The positions are in the order of the wavelengths, so the values come out in that order
        // too, however the columns are arranged. The start and the step then describe them
        // completely.
        for (const unsigned position : spectral_positions_) values.push_back(numberAt(position));
        return getComboSpectrum(sampleName(), first_wavelength_, wavelength_step_, std::move(values));
    }

    double first_wavelength_ = 0, wavelength_step_ = 0;  // nanometres
    std::vector<unsigned> spectral_positions_;           // in the order of their wavelengths
    std::map<std::string, unsigned> fields_;             // from a field's name to its position in a row
    // The cells of the row being read, replaced for each row by readDocument().
    std::vector<std::string> row_;
};

}  // namespace

SwatchimportPlugin* kxSwatchimportPlugin()
{
    // The type is written out because nullptr alone does not tell which pointer is meant.
    return guarded<SwatchimportPlugin*>(nullptr, [] {
        // A client program may have read no configuration yet, but the root element's name stands there.
        const std::string configuration = pathInInstallation("etc/kx.conf");
        // An empty root is the sign that no configuration has been read. This has to happen before
        // the importer is used, as rootName() takes the element's name from there. If the file
        // cannot be read, the importer is made all the same.
        if (KXGetVariables()->root.empty() && ::access(configuration.c_str(), R_OK) == 0)
            KXReadConfiguration(configuration);
        return new IsoExchangeImport;
    });
}
