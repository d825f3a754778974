#include "plugins/meters/spyder_x/protocol.h"

#include "plugins/meters/common/usb.h"

#include <bit>
#include <cmath>
#include <numeric>

namespace spyder_x {
namespace {

using namespace meters;
using BYTES = std::vector<std::uint8_t>;

struct COMMAND {
    std::uint8_t code;
    std::size_t reply_size;
    bool has_checksum = false;
};
constexpr COMMAND static_configuration{0xD9, 23};
constexpr COMMAND device_configuration{0xC2, 37};
constexpr COMMAND calibration_matrix{0xCB, 42, true};
constexpr COMMAND trim_and_dark_values{0xC3, 10, true};
constexpr COMMAND measure_raw{0xD2, 8};
constexpr COMMAND ambient_light{0xD4, 6};

constexpr std::uint16_t vendor = 0x085C, product = 0x0A00;
constexpr USBPIPE commands{0x01}, replies{0x81};
constexpr std::size_t header_size = 5;

int wordAt(const BYTES& bytes, std::size_t offset) { return bytes[offset] << 8 | bytes[offset + 1]; }

float floatAt(const BYTES& bytes, std::size_t offset)
{
    std::uint32_t bits = 0;
    for (std::size_t byte = 4; byte-- > 0;) bits = bits << 8 | bytes[offset + byte];
    return std::bit_cast<float>(bits);
}

bool ValidateChecksum(const BYTES& payload)
{
    return std::uint8_t(std::accumulate(payload.begin(), payload.end() - 1, 0)) == payload.back();
}

class SESSION {
public:
    SESSION()
    {
        const USBDEVICE::OPENING opening = device_.open(vendor, product);
        if (opening != USBDEVICE::OPENING::OPENED)
            throw FAILURE{opening == USBDEVICE::OPENING::NO_USB ? NO_USB : NO_DEVICE};
        if (device_.claim(0) < 0) throw FAILURE{CLAIM_FAILED};
        if (device_.control(2, 2) < 0) throw FAILURE{START_FAILED};
    }

    // This answers the payload of the reply.
    BYTES exchange(const COMMAND& command, const BYTES& payload = {})
    {
        const int sequence = std::rand();
        std::string frame{char(command.code), char(sequence), char(sequence >> 8), 0, char(payload.size())};
        for (const std::uint8_t byte : payload) frame += char(byte);
        if (device_.write(commands, frame) < 0) throw FAILURE{WRITE_FAILED};

        std::string reply;
        const std::size_t size = header_size + command.reply_size;
        if (device_.read(replies, size, usb_time_limit, reply) < 0) throw FAILURE{READ_FAILED};
        if (reply.size() != size || reply[2] != 0) throw FAILURE{BAD_REPLY};
        BYTES answer(reply.begin() + header_size, reply.end());
        if (command.has_checksum && !ValidateChecksum(answer)) throw FAILURE{WRONG_CHECKSUM};
        return answer;
    }

private:
    USBDEVICE device_;
};

}  // namespace

unsigned readHardwareVersion()
{
    SESSION session;
    session.exchange(static_configuration);
    return session.exchange(device_configuration)[12];
}

XYZ ReadXYZ(std::uint8_t calibration)
{
    SESSION session;
    const BYTES stored = session.exchange(calibration_matrix, {calibration});
    const std::uint8_t trim_index = stored[1];
    const BYTES trim = session.exchange(trim_and_dark_values, {trim_index});
    // The settings of a measurement are the integration time, the index, and the four trim values.
    const BYTES raw =
        session.exchange(measure_raw, {stored[2], stored[3], trim_index, trim[1], trim[2], trim[3], trim[4]});

    constexpr std::size_t matrix = 4, dark_offsets = 5;
    const auto row = [&](std::size_t number) {
        float sum = 0;
        for (std::size_t sensor = 0; sensor < 3; ++sensor)
            sum += float(wordAt(raw, 2 * sensor) - trim[dark_offsets + sensor]) *
                   floatAt(stored, matrix + 4 * (3 * number + sensor));
        if (!std::isfinite(sum)) throw FAILURE{BAD_REPLY};
        return sum;
    };
    return {row(0), row(1), row(2)};
}

unsigned ReadAmbientLight() { return wordAt(SESSION().exchange(ambient_light, {0x65, 0x10}), 0); }

}  // namespace spyder_x
