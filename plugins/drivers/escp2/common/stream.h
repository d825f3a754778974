#pragma once
// What every print and maintenance file of an Epson printer is framed with.

#include "plugins/drivers/common/print_file.h"

namespace escp2 {

// A record of the remote mode, or ESC ( and a letter: name, length, parameters.
inline void putCommand(std::string& stream, std::string_view name, std::string_view parameters)
{
    if (name.starts_with('(')) stream.push_back('\x1B');
    stream.append(name);
    putLittleEndian(stream, std::uint32_t(parameters.size()), 2);
    stream.append(parameters);
}

using namespace std::string_view_literals;
inline constexpr auto LEAVE_PACKET_MODE = "\0\0\0\x1B\x01@EJL 1284.4\n@EJL     \n"sv;
inline constexpr auto RESET = "\x1B@"sv;
inline constexpr auto ENTER_REMOTE_MODE = "\x1B(R\x08\0\0REMOTE1"sv;
inline constexpr auto LEAVE_REMOTE_MODE = "\x1B\0\0\0"sv;
inline constexpr auto FORM_FEED = "\x0C"sv;
inline constexpr std::size_t WAKE_UP = 16384;  // bytes of 0x11

}  // namespace escp2
