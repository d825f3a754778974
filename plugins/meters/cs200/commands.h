#pragma once
// The CS-200 takes a line of text as a command and answers with one, over USB or a serial port.
// The functions are exported, so that a host can speak to the instrument itself.

#include "plugins/meters/common/instrument.h"

#include <chrono>
#include <string_view>

namespace cs200 {

// Destroying it closes the connection.
class MINOLTA_IO {
public:
    virtual ~MINOLTA_IO() = default;
    // This first drops what is left of earlier replies, which would pass for the next one.
    virtual bool write(std::string_view bytes) = 0;
    // This answers the next reply, or its first `size` bytes. Nothing means that no whole one came in the time.
    virtual std::optional<std::string> read(std::size_t size, std::chrono::milliseconds limit) = 0;
};

// Both answer null when there is no connection.
KX_PLUGIN std::unique_ptr<MINOLTA_IO> FindAndOpenUSBPMinolta(std::uint16_t vendor, std::uint16_t product);
KX_PLUGIN std::unique_ptr<MINOLTA_IO> MinoltaOpenSerialPort(const std::string& name, int baud);

struct REPLY {
    int code = -1;     // 0 for "OK", the instrument's error number, or -1
    std::string text;  // without the line's end
};
KX_PLUGIN int MinoltaReturnCode(std::string_view reply);
KX_PLUGIN REPLY MinoltaCommand(MINOLTA_IO& io, std::string_view command);
KX_PLUGIN std::optional<meters::XYZ> MinoltaParseMeasurementBuffer(std::string_view reply);

// A module is built for each measuring speed.
extern const char* const speed_command;

}  // namespace cs200
