// The Konica Minolta CS-200, a chroma meter for displays.

#include "plugins/meters/common/waits.h"
#include "plugins/meters/cs200/commands.h"

namespace cs200 {
namespace {

using namespace meters;

constexpr std::uint16_t vendor = 0x132B, product = 0x2101;
constexpr int still_measuring = 2;

int digitOf(char character) { return character >= '0' && character <= '9' ? character - '0' : 0; }

class CHROMAMETER final : public DISPLAYMETER {
public:
    explicit CHROMAMETER(std::unique_ptr<MINOLTA_IO> io) : io_(std::move(io)) {}
    ~CHROMAMETER() override { MinoltaCommand(*io_, "RMT,0"); }

    std::optional<XYZ> readXYZ(const MESSAGES& messages) override
    {
        // The reply says how many seconds the measurement takes: "OK00,05".
        const REPLY started = MinoltaCommand(*io_, "MES,1");
        if (started.code != 0 || started.text.size() < 7) return std::nullopt;
        pause(std::chrono::seconds(10 * digitOf(started.text[5]) + digitOf(started.text[6])));

        REPLY result = MinoltaCommand(*io_, "MDR,3");
        if (result.code == still_measuring) {
            pause(500ms);
            result = MinoltaCommand(*io_, "MDR,3");
        }
        if (result.code == 0) return MinoltaParseMeasurementBuffer(result.text);
        messages.from("meter-minolta-cs-200-auto_read_xyz").error("Failed to retrieve measurement from the instrument");
        return std::nullopt;
    }

private:
    const std::unique_ptr<MINOLTA_IO> io_;
};

std::unique_ptr<DISPLAYMETER> open(const USERGUI*, int, const MESSAGES& host)
{
    const MESSAGES messages = host.from("SpectrophotometerOpen");
    std::unique_ptr<MINOLTA_IO> io = FindAndOpenUSBPMinolta(vendor, product);
    if (!io) {
        messages.error("Could not find CS200");
        return nullptr;
    }
    const struct {
        const char *command, *setting;
    } steps[] = {
        {"RMT,1", "remote mode"},
        {"OBS,0", "observer"},
        {"CSS,3", "colourspace"},
        {"MSS,0", "measurement mode"},
        {speed_command, "measurement speed"},
    };
    for (const auto& step : steps) {
        if (MinoltaCommand(*io, step.command).code == 0) continue;
        messages.error("Could not configure CS200 %s", step.setting);
        return nullptr;
    }
    return std::make_unique<CHROMAMETER>(std::move(io));
}

}  // namespace
}  // namespace cs200

const meters::DISPLAYFUNCTIONS meters::display_functions{
    .open = cs200::open,
    .checks_display_type = true,
    .without_handle = {.needs_calibration = 0, .calibrate = 0, .white_point = -1, .black_point = -1}};
