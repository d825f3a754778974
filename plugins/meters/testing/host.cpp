/*
 * Loads a copy of a plug-in module, calls its exported functions by name and gathers what comes
 * back through callbacks in vectors that the tests compare. The constructor writes the kit's data
 * before it loads the module. A call to open or openDisplay then fills `handle`, which the reading
 * methods pass on, and close picks the closing function that matches. Callbacks get the HOST as
 * their user pointer. Spot and density readings are cancelled from the callback at the wanted
 * count, so those methods clear the cancel flag afterwards.
 */
#include "plugins/meters/testing/host.h"

#include <QJsonDocument>
#include <clocale>
#include <cstdarg>

namespace fs = std::filesystem;

namespace {

struct DECIMALCOMMA : testing::Environment {
    void SetUp() override
    {
        ::setenv("LOCPATH", LOCALES, 1);
        // LOCPATH must be set first, because glibc looks there for the locale. The check after
        // this proves that number formatting really follows it.
        ASSERT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
        ASSERT_EQ(std::to_string(0.5), "0,500000");
    }
};
// GoogleTest takes ownership of the environment. The constant exists so that the registration runs
// before the tests start.
const auto* const decimal_comma = testing::AddGlobalTestEnvironment(new DECIMALCOMMA);

std::string kitOf(const std::string& module)
{
    if (module.ends_with("myiro1")) return "fdx";
    if (module.ends_with("myiro9")) return "fd9";
    return module.starts_with("meter-barbieri") ? "speclib" : "techkon";
}

}  // namespace

HOST::HOST(const std::string& module, const std::string& keys) : name(module), kit(kitOf(module))
{
    QJsonObject object{{"event_ms", 2}, {"chart_ms", 2}, {"line_ms", 1}, {"spot_ms", 1}};
    if (module.ends_with("pad")) object["model"] = "Spectropad";
    // Malformed text parses to an empty object, so the check below catches a typing error in a
    // test's keys. Own keys go in last: "event_ms": 30 replaces the 2 above.
    const QJsonObject own = QJsonDocument::fromJson(("{" + keys + "}").c_str()).object();
    EXPECT_EQ(own.isEmpty(), keys.empty()) << keys;
    for (const QString& key : own.keys()) object[key] = own[key];
    data.set(kit, QJsonDocument(object).toJson().toStdString());

    const fs::path copy = data.directory / (module + ".so");
    fs::copy_file(fs::path(KX_TREE) / "lib/readers" / copy.filename(), copy);
    module_ = KXDllOpenFile(copy);
    // A constructor that throws gets no destructor call, and here there is no module to close yet.
    if (!module_) throw std::runtime_error("cannot load " + module);
}

HOST::~HOST()
{
    // The closing function lies in the module, so this must come before the module is unloaded.
    close();
    KXDllClose(module_);
}

// Text beyond 1023 characters is cut off. The message is stored before `on_message` runs, so that
// function already finds it in `messages`.
int HOST::onMessage(void* user, SPECTRO_MESSAGE_TYPE type, const char* source, const char*, const char* format, ...)
{
    HOST& host = *static_cast<HOST*>(user);
    char text[1024];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    EXPECT_EQ(source, host.name);
    host.messages.push_back(text);
    if (type == SPECTRO_ERROR) host.errors.push_back(text);
    if (type == SPECTRO_ERROR && host.cancels_at_error) host.abort();
    if (host.on_message) host.on_message(text);
    return 0;
}

// The size is at least 1 here, so a `wanted_` of 0 never cancels and a chart runs to its end.
void HOST::onMeasurement(void* user, const SPECTROMEASUREMENT& measurement)
{
    HOST& host = *static_cast<HOST*>(user);
    host.measurements.push_back(measurement);
    if (host.measurements.size() == host.wanted_) host.abort();
}

USERGUI& HOST::settings()
{
    // The plug-in is asked once. A value that a test writes into a gadget therefore stays for each
    // later open.
    if (!settings_) settings_ = ENTRY(*this, SpectrophotometerGetCustomData)(nullptr, store);
    return settings_.value();
}

USERGUIGADGET& HOST::gadget(const std::string& label)
{
    for (USERGUIGADGET& gadget : settings().gadgets)
        if (gadget.label == label) return gadget;
    throw std::runtime_error("no gadget " + label);
}

bool HOST::open()
{
    display_ = false;
    handle = ENTRY(*this, SpectrophotometerOpen)(&settings(), onMessage, this);
    return handle;
}

bool HOST::openDisplay(int kind)
{
    display_ = true;
    handle = ENTRY(*this, MonitorCal_Open)(nullptr, nullptr, kind, onMessage, this);
    return handle;
}

void HOST::close()
{
    if (handle && display_) ENTRY(*this, MonitorCal_Close)(handle);
    else if (handle) ENTRY(*this, SpectrophotometerClose)(handle);
    // This makes a second close do nothing, as when the destructor follows a test's own close.
    handle = nullptr;
}

int HOST::readChart(unsigned patches, unsigned per_row, unsigned skip)
{
    measurements.clear();
    wanted_ = 0;
    return ENTRY(*this, SpectrophotometerReadComboColourChart)(handle, cancel, std::vector<KXCOMBOCOLOUR>(patches),
                                                               per_row, skip, onMeasurement, this, onMessage, this);
}

int HOST::readSpots(unsigned count)
{
    measurements.clear();
    wanted_ = count;
    const int result = ENTRY(*this, SpectrophotometerReadSpotLab)(handle, cancel, onMeasurement, this, onMessage, this);
    cancel = 0;
    return result;
}

// `channels` must not be empty. With {2, 0} the reading starts on channel 2, the first result
// switches to channels[1], which is 0, and the second result cancels.
int HOST::readDensities(int standard, const std::vector<unsigned>& channels)
{
    struct USER {
        HOST& host;
        const std::vector<unsigned>& channels;
        std::atomic<unsigned> channel;
    } user{*this, channels, channels.front()};
    const auto take = [](void* pointer, const SPECTRO_DENSITY& reading) {
        USER& user = *static_cast<USER*>(pointer);
        user.host.densities.push_back(reading);
        if (user.host.densities.size() == user.channels.size()) user.host.abort();
        else user.channel = user.channels[user.host.densities.size()];
    };
    densities.clear();
    const int result = ENTRY(*this, SpectrophotometerReadSpotDensities)(handle, cancel, standard, user.channel, take,
                                                                        &user, onMessage, this);
    cancel = 0;
    return result;
}

NUMBERS HOST::readXYZ()
{
    NUMBERS xyz(3);
    return ENTRY(*this, MonitorCal_ReadXYZ)(handle, xyz[0], xyz[1], xyz[2], onMessage, this) == 0 ? xyz : NUMBERS();
}

// The values keep the order of the calls, and a field that is absent or no number counts as 0.
NUMBERS HOST::recorded(const std::string& call, const char* field) const
{
    NUMBERS values;
    for (const QJsonObject& line : data.calls(kit, call)) values.push_back(line[field].toDouble());
    return values;
}

// Patch 8, for example, must have L 87, a 1, b -3 and a last value of 0.87. Equal bounds expect no
// measurements at all.
void HOST::expectPatches(unsigned first, unsigned end, unsigned bands, double first_wavelength) const
{
    ASSERT_EQ(measurements.size(), end - first);
    for (unsigned patch = first; patch < end; ++patch) {
        const SPECTROMEASUREMENT& got = measurements[patch - first];
        // The doubles 95.0 and 0.0 keep the subtraction from wrapping round in unsigned
        // arithmetic.
        EXPECT_EQ((NUMBERS{double(got.flags), got.L, got.a, got.b, got.first_wavelength, got.wavelength_step}),
                  (NUMBERS{3, 95.0 - patch, double(patch % 7), 0.0 - patch % 5, first_wavelength, 10}));
        ASSERT_EQ(got.values.size(), bands);
        EXPECT_NEAR(got.values.back(), (95.0 - patch) / 100, 1e-6);
    }
}

// The outer braces are left out because the constructor of HOST adds them, so further keys can be
// joined with a comma.
std::string played(const std::string& call, int result, int nth)
{
    return R"("play": [{"call": ")" + call + R"(", "nth": )" + std::to_string(nth) + R"(, "result": )" +
           std::to_string(result) + "}]";
}
