/*
 * Checks the two swatch readers and the writer of tab-delimited tables through their plugin
 * interfaces. The suite's set-up installs a locale with a decimal comma, so that a number read or
 * written by the locale's rules shows up as a wrong colour or a wrong text. Each test gets its
 * plugins from the fixture, which opens the built modules and closes them after the test body. The
 * readers are fed files built from strings and their colours are compared whole; the writer's
 * output is compared as text, with expected numbers that follow from its rounding.
 */
#include "kxapp/swatch.h"

#include "kxapp/colours.h"
#include "kxlib/system/start.h"
#include "tests/support/colour_files.h"
#include "tests/support/peers.h"

#include <clocale>

using namespace SwatchImporter;

namespace {

using COLOURS = std::vector<KXCOMBOCOLOUR>;

// Packs four ASCII characters with the first in the highest byte, so "Lab " gives 0x4C616220. The
// text needs at least four characters, which is why short names are padded with a blank.
constexpr unsigned signature(std::string_view s) { return s[0] << 24 | s[1] << 16 | s[2] << 8 | s[3]; }

// Streams get their comma from this, since a std::locale made by name leaks the C library's copy of LOCPATH.
class DecimalComma : public std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
};

// The tests load the built modules as a host does, and run in a locale with a decimal comma.
class Swatch : public ColourFileTest {
protected:
    static void SetUpTestSuite()
    {
        const std::string folder = KXFileInfo::scratchfile();
        std::filesystem::create_directory(folder);
        const SHELLRESULT made = shell("localedef -i de_DE -f ISO-8859-1 " + KXShellWord(folder + "/de_DE"));
        ASSERT_EQ(made.status, 0) << made.output;
        ::setenv("LOCPATH", folder.c_str(), 1);
        // LOCPATH has to be set by now, as it is where the C library looks for the locale just
        // compiled. The folder can go only after this call has loaded it.
        std::setlocale(LC_ALL, "de_DE");
        std::locale::global(std::locale(std::locale::classic(), new DecimalComma));
        std::filesystem::remove_all(folder);
    }
    // The result of setlocale isn't looked at above. If it failed, the point would still be a full
    // stop and the tests would pass without trying the comma, so each test stops here instead.
    void SetUp() override { ASSERT_STREQ(std::localeconv()->decimal_point, ","); }
    void TearDown() override
    {
        // A plugin's code, its destructor included, lies in its module. The tests hold plugins as
        // locals, which are gone before this runs; one kept in the fixture would be destroyed
        // after its code was unloaded.
        for (void* const module : modules_) KXDllClose(module);
    }

    std::unique_ptr<SwatchimportPlugin> reader(const std::string& name)
    {
        return make<SwatchimportPlugin>(name, "kxSwatchimportPlugin");
    }
    std::unique_ptr<SwatchexportPlugin> writer()
    {
        return make<SwatchexportPlugin>("swatch-out-tabtext", "kxSwatchexportPlugin");
    }

private:
    template <class Plugin> std::unique_ptr<Plugin> make(const std::string& name, const char* factory)
    {
        void* const module = KXDllOpenFile(KX_TREE "/lib/swatch/" + name + ".so");
        if (!module) throw std::runtime_error(log);
        // The handle is noted before the factory is called, so that TearDown closes the module
        // even if the factory throws.
        modules_.push_back(module);
        return std::unique_ptr<Plugin>(KXDllSymbol<Plugin*()>(module, factory)());
    }

    std::vector<void*> modules_;
};

// Fields and cells are separated by commas.
std::string isoFile(const std::string& fields, const std::vector<std::string>& rows)
{
    std::string format, table;
    int count = 0;
    std::istringstream names(fields);
    // Positions count from 0 in the order of the names: "LAB_L,LAB_A,LAB_B" gives pos 0, 1 and 2,
    // and a count of 3.
    for (std::string name; std::getline(names, name, ',');)
        format += "<field_info pos='" + std::to_string(count++) + "' name='" + name + "'/>";
    for (const std::string& row : rows) table += "<tr><td>" + replaced(row, ",", "</td><td>") + "</td></tr>";
    // Every @ becomes the name of the root element, so neither fields nor rows may contain one.
    // The number of sets is 1 whatever the number of rows.
    return replaced("<@><@.data_section><@.data_section_header/><@.data_section_data><data_format>" + format +
                        "</data_format><number_of_fields>" + std::to_string(count) +
                        "</number_of_fields><number_of_sets>1</number_of_sets><table>" + table +
                        "</table></@.data_section_data></@.data_section></@>",
                    "@", "swatch-in-iso-28178");
}

// The first row has two cells for ten fields and yields no colour. In the second, the x stands
// where a number for yellow belongs, and is expected to count as 0.
const std::string full_iso_file =
    isoFile("Sample_Name,CMYK_C,CMYK_M,CMYK_Y,CMYK_K,LAB_L,LAB_A,LAB_B,SPECTRAL_NM_380,SPECTRAL_NM_390",
            {"too,short", "Cyan,100,0,x,0.5,55.5,-37,-50,0.25,0.5"});

// Four rows, of which three are expected as colours: the one with x in its second and third fields
// is left out. Screen has dashes for CMYK and LAB, which leaves its RGB, and the last row has no
// line end.
const std::string ink_table =
    "Artpro Ink Table File v1.0\r\nName\tCMYK inks\r\n#Colors\t3\r\n  \r\nCMYK\r\nLAB\r\n\r\nRGB\r\n\t\t\r\n"
    "Cyan\t1\t2\t100 0 0 0\t55.5 -37 -50\t0 160 230\r\n"
    "No numbers\tx\tx\t100 0 0 0\r\n"
    "Warm Red\t1\t2\t0 75.5 90 0\r\n"
    "Screen\t1\t2\t- - - -\t- - -\t255 128 0";

// The two values lie 10 apart: at 380 and 390 by default, at 390 and 400 if the first is 390.
KXCOMBOCOLOUR measuredLab(const std::string& name, double first_wavelength = 380)
{
    return *joinLabAndSpectrum(getComboLAB(name, 55.5, -37, -50),
                               getComboSpectrum(name, first_wavelength, 10, {0.25, 0.5}));
}

}  // namespace

TEST_F(Swatch, isoFilesAreImportedOneAfterTheOther)
{
    const auto iso = reader("swatch-in-iso-28178");
    KXCOMBOCOLOUR measured{.name = "Cyan", .flags = COLOUR_LAB, .L = 55.5, .a = -37, .b = -50};
    measured.measurements = {{3, 55.5, -37, -50, 380, 10, {0.25, 0.5}}};
    // The order matters, since one reader takes all the files: the RGB file follows one with Lab
    // and spectra, none of which may linger. Its cells 1.9, 2 and 300 become 1, 2 and 255, with
    // red in the highest byte. In "device", 0.5% black is 0.005 * 65535, rounded to 328 or 0x0148.
    const struct {
        const char* what;
        std::string file;
        bool device_first;
        COLOURS colours;
    } cases[] = {
        {"measured", full_iso_file, false, {measured}},
        {"device", full_iso_file, true, {{.name = "Cyan", .flags = COLOUR_16BIT, .device = 0xFFFF'0000'0000'0148}}},
        {"no fields of the file before",
         isoFile("RGB_B,RGB_G,RGB_R", {"1.9,2,300"}),
         false,
         {{.flags = COLOUR_RGB, .device = 0xFF0201}}},
        {"a cell outside",
         replaced(isoFile("LAB_L,LAB_A,LAB_B", {"1,2,3"}), "pos='2'", "pos='7'"),
         true,
         {getComboLAB("", 1, 2, 0)}},
        {"falling", isoFile("SPECTRAL_NM_400,SPECTRAL_NM_390", {"1,1"}), false, {}},
        {"uneven", isoFile("SPECTRAL_NM_380,SPECTRAL_NM_390,SPECTRAL_NM_410", {"1,1,1"}), false, {}},
        {"no number of sets", replaced(full_iso_file, "number_of_sets", "x"), false, {}},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(iso->canImport(write("a.xml", c.file), 0)) << c.what;
        EXPECT_TRUE(iso->import("a.xml", c.device_first, 0) == c.colours) << c.what;
    }
    // One each from "falling", where 390 follows 400, and "uneven", where the steps are 10 and 20.
    EXPECT_EQ(countOf(log, "wavelengths are not monotonically increasing"), 2u);
    EXPECT_TRUE(iso->import(std::as_bytes(std::span(full_iso_file)), false, 0) == COLOURS{measured});

    std::filesystem::create_directory("etc");
    const auto useRoot = [&](const std::string& name) {
        KXReadConfiguration(write("etc/kx.conf", "iso28178_root = " + name + '\n'));
    };
    useRoot("measurements");
    EXPECT_TRUE(iso->import(write("a.xml", replaced(full_iso_file, "swatch-in-iso-28178", "measurements")), false, 0) ==
                COLOURS{measured});
    // The files below have the usual root again. With the other setting, an empty list at the end
    // could come from the root's name instead of the entities.
    useRoot("swatch-in-iso-28178");
    EXPECT_FALSE(iso->canImport(std::as_bytes(std::span(ink_table)), 0));
    EXPECT_TRUE(
        iso->import(write("a.xml", multiplyingEntities() + replaced(full_iso_file, "Cyan", "&e9;")), false, 0).empty());
}

TEST_F(Swatch, inkTablesAreImported)
{
    const auto artpro = reader("swatch-in-artpro");
    // Percentages are scaled to 16 bits: 75.5% is 49479 and 90% is 58982. Cyan has CMYK, so its
    // RGB is merely for display; Screen has nothing else, so its RGB becomes the device value,
    // where 128 * 257 is 0x8080.
    const COLOURS inks = {
        {.name = "Cyan",
         .flags = COLOUR_LAB | COLOUR_16BIT,
         .device = 0xFFFFull << 48,
         .display_rgb = 0x00A0E6,
         .L = 55.5,
         .a = -37,
         .b = -50},
        {.name = "Warm Red", .flags = COLOUR_16BIT, .device = 49479ull << 32 | 58982ull << 16},
        {.name = "Screen", .flags = COLOUR_RGB | COLOUR_16BIT, .device = 0xFFFF'8080'0000},
    };
    EXPECT_TRUE(artpro->import(write("a.txt", ink_table), false, 0) == inks);
    // The same colour with bare line feeds, and with tabs instead of blanks between its three
    // values.
    const std::string rgb_only = "Artpro Ink Table File v1.0\nRGB\n\t\nScreen\t1\t2\t255\t128\t0\n";
    EXPECT_TRUE(artpro->import(write("b.txt", rgb_only), false, 0) == COLOURS{inks[2]});
    EXPECT_TRUE(artpro->canImport("a.txt", 0));
    EXPECT_FALSE(artpro->canImport(write("a.txt", '\n' + ink_table), 0));
    EXPECT_TRUE(artpro->import("a.txt", false, 0).empty());
}

TEST_F(Swatch, readersSurviveDamagedFiles)
{
    for (const auto& [name, file] :
         {std::pair("swatch-in-iso-28178", full_iso_file), std::pair("swatch-in-artpro", ink_table)}) {
        const auto plugin = reader(name);
        forDamagedCopies(file, 500, [&](const std::string& copy) {
            // Undamaged, the files give one and three colours. The limit leaves some room for rows
            // that the damage alters, but not for a flood of them.
            EXPECT_LE(plugin->import(write("a", copy), false, 0).size(), 5u);
        });
    }
}

TEST_F(Swatch, colourListsAreExported)
{
    const KXCOMBOCOLOUR red = getComboCMYKFromPercent("Warm Red", 0, 100, 100, 0, false);
    KXCOMBOCOLOUR header = getComboLAB("Ink", 1, 2, 3);
    // The tint of 0 is the bare substrate, which the writer drops. The others have L 16.67 and
    // 33.33, written as 16.7 and 33.3, and both come out with a tint of 100.
    for (const unsigned tint : {0, 50, 100})
        header.substrate_tints.push_back(
            {.name = "t", .flags = COLOUR_LAB, .L = tint / 3.0, .source_name = "a b", .tint = tint});
    header.substrate_tints[1].flags |= COLOUR_TRANSPARENT2;
    // With COLOUR_TRANSPARENT2 the writer subtracts 101, which gives 50.
    header.substrate_tints[1].opacity = 151;
    // Both flags are set to show that knockout wins, as paintMode asks for it first.
    header.substrate_tints[2].flags |= COLOUR_OVERPRINT | COLOUR_KNOCKOUT;
    // Opacity has two significant digits, so 100 is written as 1e+02.
    header.substrate_tints[2].opacity = 100;

    // Tabs are shown as spaces, and each table lacks its first two field names.
    const struct {
        const char* space;
        bool extended;
        COLOURS colours;
        // Wide RGB values are divided by 257, so 100 becomes 0.389. The columns of spectra come
        // from the first colour: the one that starts at 390 has nothing for 380, hence the two
        // blanks in a row for an empty field.
        std::string table;
    } cases[] = {
        {"CMYK", false, {header, red}, "CMYK_C CMYK_M CMYK_Y CMYK_K\n1 Warm_Red 0 100 100 0\n"},
        {"CMYK", false, {header}, "CMYK_C CMYK_M CMYK_Y CMYK_K\n"},
        {"RGB ",
         false,
         {getComboRGB("", 65535, 32896, 100, true), getComboRGB("a\tb\n", 1, 2, 3, false)},
         "RGB_R RGB_G RGB_B\n1 Untitled_1 255 128 0.389\n2 a_b_ 1 2 3\n"},
        {"3CLR", false, {getComboNColour("n", {255, 100}, false)}, "3CLR_1 3CLR_2 3CLR_3\n1 n 100 39.2 0\n"},
        {"Lab ",
         true,
         {header},
         "SAMPLE_ORIGINAL_NAME SAMPLE_PAINTMODE SAMPLE_OPACITY SAMPLE_TINT LAB_L LAB_A LAB_B\n"
         "1 t a_b TR 50 100 16.7 0 0\n2 t a_b KO 1e+02 100 33.3 0 0\n"},
        {"Lab ",
         false,
         {measuredLab("m"), measuredLab("of another instrument", 390)},
         "LAB_L LAB_A LAB_B LAB_L0 LAB_A0 LAB_B0 SPECTRAL_NM380 SPECTRAL_NM390\n1 m 55.5 -37 -50 55.5 -37 -50 0.25 0.5\n"
         "2 of_another_instrument 55.5 -37 -50 55.5 -37 -50  0.25\n"},
    };
    const auto plugin = writer();
    for (const auto& c : cases) {
        EXPECT_EQ(plugin->exportColours("a.txt", nullptr, c.colours, signature(c.space), c.extended, ""), 0);
        // Every blank turns into a tab here, so blanks within names have to appear as underscores
        // in the expected text.
        EXPECT_EQ(contentOf("a.txt"), replaced("SAMPLE_ID SAMPLE_NAME " + c.table, " ", "\t"));
    }
}

TEST_F(Swatch, calibrationResultsAreExported)
{
    const struct {
        unsigned flags;
        KXCOMBOCOLOUR patch;
        // For CMYK and RGB the device values come first, then the measured Lab. Other charts are
        // written as Lab, with the colour's own Lab before the measured one; an n-colour patch
        // shows the measured values in both places.
        std::string line;
    } cases[] = {
        {0, getComboLAB("p", 54, -36, -49), "1 p 54 -36 -49 55.5 -37 -50 0.25 0.5\n"},
        {CALCHECK_CMYK, getComboCMYKFromPercent("p", 100, 0, 0, 12.5, true),
         "1 p 100 0 0 12.5 55.5 -37 -50 0.25 0.5\n"},
        {CALCHECK_RGB, getComboRGB("p", 0, 160, 230, false), "1 p 0 160 230 55.5 -37 -50 0.25 0.5\n"},
        {CALCHECK_NCOLOUR, getComboNColour("p", {1, 2}, false), "1 p 55.5 -37 -50 55.5 -37 -50 0.25 0.5\n"},
    };
    const auto plugin = writer();
    const CALCHECKRESULTS results{.measured = {measuredLab("")}}, none;
    for (const auto& c : cases) {
        const CALCHECKCHART chart{.flags = c.flags, .patches = {c.patch}};
        std::ostringstream text;
        // Without results nothing may reach the stream: the next export uses it too, and anything
        // left there would spoil the comparison.
        EXPECT_EQ(plugin->exportChart(text, &chart, &none), -1);
        EXPECT_EQ(plugin->exportChart(text, &chart, &results), 0);
        EXPECT_EQ(text.str().substr(text.str().find('\n') + 1), replaced(c.line, " ", "\t"));
    }
}

TEST_F(Swatch, aFailedExportIsAFailure)
{
    const auto plugin = writer();
    const COLOURS colours = {measuredLab("m")};
    const unsigned lab = signature("Lab ");
    EXPECT_EQ(plugin->exportColours(write("a.txt", "old"), nullptr, colours, signature("XYZ "), false, ""), -2);
    EXPECT_EQ(plugin->exportColours("a.txt", nullptr, {getComboSpectrum("s", 380, 10, {})}, lab, false, ""), -1);
    // The whole log is compared, so the refused colour space before must not have logged anything.
    EXPECT_EQ(log, "Not spectral data found\n");
    EXPECT_EQ(contentOf("a.txt"), "old");
    EXPECT_EQ(plugin->exportColours("missing/a.txt", nullptr, colours, lab, false, ""), -1);
    // Linux accepts the opening of this device and fails its writes for lack of space. A short
    // table fits the stream's buffer, so the error appears only because the writer flushes before
    // it reports success.
    EXPECT_EQ(plugin->exportColours("/dev/full", nullptr, colours, lab, false, ""), -1);
    std::ofstream full("/dev/full");
    EXPECT_EQ(plugin->exportColours(full, nullptr, colours, lab, false, ""), -1);
}
