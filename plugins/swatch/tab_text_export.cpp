// The writer of colours as a table of text: a line of field names, which are those of CGATS and IS12642, and a line
// for each colour, with tabs between the fields.

#include "kxapp/colours.h"
#include "kxapp/records.h"
#include "kxapp/swatch.h"
#include "kxlib/colour/icc.h"
#include "kxlib/threads/guarded.h"

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <sstream>

using namespace KXCOMBOCOLOUR_CC;

namespace {

using COLOURS = std::vector<KXCOMBOCOLOUR>;

constexpr unsigned signature_cmyk = 0x434D594B, signature_lab = 0x4C616220, signature_rgb = 0x52474220;
// Numbers are written with so many significant digits.
constexpr int opacity_digits = 2, colour_digits = 3, spectral_digits = 6;
constexpr double opacity_offset = 101;  // with COLOUR_TRANSPARENT2

// The result is the number of channels of '1CLR' to 'GCLR', and 0 for any other signature.
unsigned nColourChannels(unsigned signature)
{
    for (unsigned channels = 1; channels <= 16; ++channels)
        if (signature == nclrSignature(channels)) return channels;
    return 0;
}

bool isColourSpaceSupported(unsigned signature)
{
    return signature == signature_cmyk || signature == signature_lab || signature == signature_rgb ||
           nColourChannels(signature) > 0;
}

bool isOfSpace(const KXCOMBOCOLOUR& colour, unsigned signature)
{
    switch (signature) {
    case signature_cmyk: return isCMYK(colour);
    case signature_lab: return isLab(colour);
    case signature_rgb: return isRGB(colour);
    default: return isNColour(colour);
    }
}

// Each tint of a spot ink becomes a solid colour of its own; the bare substrate is left out.
COLOURS withTintsSpreadOut(const COLOURS& colours)
{
    COLOURS spread;
    for (const KXCOMBOCOLOUR& colour : colours) {
        if (!isHeader(colour)) spread.push_back(colour);
        for (const KXCOMBOCOLOUR& tint : colour.substrate_tints)
            if (tint.tint != 0) spread.emplace_back(tint).tint = 100;
    }
    return spread;
}

// A name is one field, so it holds neither blanks nor tabs nor line ends.
std::string nameField(std::string name, unsigned sample_id)
{
    if (name.empty()) return "Untitled_" + std::to_string(sample_id);
    std::ranges::replace_if(
        name, [](unsigned char c) { return c <= ' '; }, '_');
    return name;
}

const char* paintMode(unsigned flags)
{
    if (flags & COLOUR_KNOCKOUT) return "KO";
    if (flags & COLOUR_BACKGROUND) return "BG";
    if (flags & COLOUR_OVERPRINT) return "OP";
    return flags & (COLOUR_TRANSPARENT | COLOUR_TRANSPARENT2) ? "TR" : "NA";
}

// The columns of one table, and the stream that it is written to.
struct TABLE {
    std::ostream& out;
    unsigned signature;
    bool extended;
    bool measured;
    const SPECTROMEASUREMENT* spectral_template;  // null if there are no spectral columns

    void writeHeader() const
    {
        out << "SAMPLE_ID\tSAMPLE_NAME";
        if (extended) out << "\tSAMPLE_ORIGINAL_NAME\tSAMPLE_PAINTMODE\tSAMPLE_OPACITY\tSAMPLE_TINT";
        if (signature == signature_cmyk) out << "\tCMYK_C\tCMYK_M\tCMYK_Y\tCMYK_K";
        if (signature == signature_rgb) out << "\tRGB_R\tRGB_G\tRGB_B";
        const unsigned channels = nColourChannels(signature);
        for (unsigned channel = 1; channel <= channels; ++channel) out << '\t' << channels << "CLR_" << channel;
        if (signature == signature_lab || measured) out << "\tLAB_L\tLAB_A\tLAB_B";
        if (signature == signature_lab && measured) out << "\tLAB_L0\tLAB_A0\tLAB_B0";
        for (const double wavelength : wavelengths()) out << "\tSPECTRAL_NM" << std::lround(std::trunc(wavelength));
        out << '\n';
    }

    void writeLine(const KXCOMBOCOLOUR& colour, unsigned sample_id) const
    {
        out << sample_id << '\t' << nameField(colour.name, sample_id);
        if (extended) {
            out << '\t' << nameField(colour.source_name, sample_id) << '\t' << paintMode(colour.flags);
            write(colour.opacity - (colour.flags & COLOUR_TRANSPARENT2 ? opacity_offset : 0), opacity_digits);
            out << '\t' << colour.tint;
        }
        writeDeviceValues(colour);
        if (signature == signature_lab || measured) writeLab(colour);
        if (signature == signature_lab && measured) writeLab(colour.measurements.front());
        if (spectral_template) writeSpectrum(colour.measurements.front());
        out << '\n';
    }

    std::vector<double> wavelengths() const  // of the spectral columns
    {
        std::vector<double> all;
        for (std::size_t i = 0; spectral_template && i < spectral_template->values.size(); ++i)
            all.push_back(spectral_template->first_wavelength + i * spectral_template->wavelength_step);
        return all;
    }

    // Another instrument may have measured other wavelengths. A field without a value stays empty.
    void writeSpectrum(const SPECTROMEASUREMENT& measurement) const
    {
        for (const double wavelength : wavelengths()) {
            const double place = (wavelength - measurement.first_wavelength) / measurement.wavelength_step;
            const bool is_there = place > -0.5 && place < measurement.values.size() - 0.5;
            if (is_there) write(measurement.values[std::size_t(std::lround(place))], spectral_digits);
            else out << '\t';
        }
    }

    void writeDeviceValues(const KXCOMBOCOLOUR& colour) const
    {
        const bool wide = is16bit(colour);
        if (isCMYK(colour))
            for (const double percent : KXColourUtil::decodeCMYKToPercent(colour.device, wide))
                write(percent, colour_digits);
        if (isRGB(colour))
            for (const unsigned value : KXColourUtil::decodeRGB(colour.device, wide))
                write(wide ? value / 257.0 : value, colour_digits);
        const unsigned channels = nColourChannels(signature);
        for (unsigned channel = 0; channel < channels; ++channel) {
            const double value = channel < colour.ncolour.size() ? colour.ncolour[channel] : 0;
            write(value / (wide ? 65535 : 255) * 100, colour_digits);
        }
    }

    template <class Record> void writeLab(const Record& record) const
    {
        for (const double value : {record.L, record.a, record.b}) write(value, colour_digits);
    }

    void write(double value, int digits) const { out << '\t' << std::setprecision(digits) << value; }
};

int writeTable(std::ostream& sink, const COLOURS& list, unsigned signature, bool extended)
{
    if (!isColourSpaceSupported(signature)) return SWATCH_UNSUPPORTED_SPACE;
    const COLOURS colours = withTintsSpreadOut(list);
    const SPECTROMEASUREMENT* spectral_template = nullptr;
    if (allMeasuredSpectral(colours)) {
        const auto first = std::ranges::find_if(colours, [](const KXCOMBOCOLOUR& colour) {
            return !isHeader(colour) && !colour.measurements.front().values.empty();
        });
        if (first == colours.end()) {
            KXLOG(LOG_LEVEL_ERROR, "Not spectral data found");
            return -1;
        }
        spectral_template = &first->measurements.front();
    }

    // The text is formatted apart, so that the locale and the settings of the host's stream play no part.
    std::ostringstream text;
    text.imbue(std::locale::classic());
    const TABLE table{text, signature, extended, allMeasured(colours), spectral_template};
    table.writeHeader();
    unsigned sample_id = 0;
    for (const KXCOMBOCOLOUR& colour : colours)
        if (isOfSpace(colour, signature)) table.writeLine(colour, ++sample_id);

    if (text && sink.write(text.view().data(), text.view().size()).flush()) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write the table of colours");
    return -1;
}

int writeChart(std::ostream& sink, const CALCHECKCHART& chart, const CALCHECKRESULTS& results)
{
    COLOURS colours = CALCHECKCHART_CC::toCombos(chart, results);
    if (colours.empty()) return -1;
    if (chart.flags & CALCHECK_RGB) return writeTable(sink, colours, signature_rgb, false);
    if (chart.flags & CALCHECK_CMYK) return writeTable(sink, colours, signature_cmyk, false);
    // Patches of other device values are listed by their measured L*a*b*.
    for (KXCOMBOCOLOUR& colour : colours) colour.flags |= COLOUR_LAB;
    return writeTable(sink, colours, signature_lab, false);
}

class TabTextExport final : public SwatchexportPlugin {
public:
    std::string name() override { return "Tab Delimited"; }
    std::string extension() override { return "txt"; }

    int exportColours(std::ostream& sink, const SPECTROPHOTOMETERINFO*, const COLOURS& colours, unsigned signature,
                      bool extended, const std::string&) override
    {
        return guarded(-1, [&] { return writeTable(sink, colours, signature, extended); });
    }

    int exportChart(std::ostream& sink, const CALCHECKCHART* chart, const CALCHECKRESULTS* results) override
    {
        return guarded(-1, [&] { return chart && results ? writeChart(sink, *chart, *results) : -1; });
    }
};

}  // namespace

SwatchexportPlugin* kxSwatchexportPlugin() { return new (std::nothrow) TabTextExport; }
