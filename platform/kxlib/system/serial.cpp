/*
 * Finds serial ports, opens them raw and moves bytes with time limits. The descriptors are
 * non-blocking, so reading and writing wait in KXPoll and not in the system calls themselves. The
 * caller gets a bare descriptor from KX_OpenSerialPort, passes it to the other functions and has
 * to close it.
 */
#include "kxlib/system/serial.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/threads/abort.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

namespace fs = std::filesystem;

// A folder that doesn't exist gives an empty list, since the error goes to `error` and isn't
// thrown. Directories come in no fixed order, hence the sorting.
static std::vector<std::string> namesIn(const fs::path& folder, const std::string& beginning)
{
    std::vector<std::string> names;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder, error))
        if (entry.path().filename().string().rfind(beginning, 0) == 0) names.push_back(entry.path());
    std::sort(names.begin(), names.end());
    return names;
}

std::vector<std::string> getSerialPortNames()
{
    // The names by id stay the same when an adapter moves to another ttyUSB number, so they come
    // first.
    std::vector<std::string> names = namesIn("/dev/serial/by-id", ""), devices;
    std::error_code error;
    // These links are resolved so that a device listed by id doesn't appear a second time as, say,
    // /dev/ttyUSB0.
    for (const std::string& name : names) devices.push_back(fs::canonical(name, error));
    for (const char* const kind : {"ttyUSB", "ttyACM"})
        for (const std::string& name : namesIn("/dev", kind))
            if (std::find(devices.begin(), devices.end(), name) == devices.end()) names.push_back(name);
    for (const std::string& name : namesIn("/dev", "ttyS"))  // most of these names have no device behind them
        if (fs::exists("/sys/class/tty/" + fs::path(name).filename().string() + "/device/driver", error)) {
            // O_NONBLOCK keeps the opening from waiting for a carrier, and O_NOCTTY keeps the port
            // from becoming the controlling terminal.
            const UniqueFd port(::open(name.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
            termios settings;
            if (port && ::tcgetattr(port.get(), &settings) == 0) names.push_back(name);
        }
    return names;
}

static speed_t speedOf(int baud)
{
    constexpr struct {
        int baud;
        speed_t speed;
    } speeds[] = {
        {300, B300},     {1200, B1200},   {2400, B2400},     {4800, B4800},     {9600, B9600},     {19200, B19200},
        {38400, B38400}, {57600, B57600}, {115200, B115200}, {230400, B230400}, {460800, B460800}, {921600, B921600},
    };
    for (const auto& s : speeds)
        if (s.baud == baud) return s.speed;
    // B0 means hanging up and is no usable speed, so it can mark a rate that the table lacks.
    return B0;
}

int KX_OpenSerialPort(const std::string& name, int baud)
{
    UniqueFd port(::open(name.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
    termios settings;
    // TIOCEXCL comes before the settings are read and changed, so that another program can't
    // ordinarily open the port in between.
    if (!port || speedOf(baud) == B0 || ::ioctl(port.get(), TIOCEXCL) != 0 || ::tcgetattr(port.get(), &settings) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open serial port %s with %d baud: %s", name.c_str(), baud, std::strerror(errno));
        return -1;
    }
    ::cfmakeraw(&settings);
    // CLOCAL ignores the modem's control lines, so a device that wires only the data lines works
    // too; CREAD turns the receiver on.
    settings.c_cflag |= CLOCAL | CREAD;
    settings.c_cflag &= ~static_cast<tcflag_t>(CSTOPB | PARENB | CRTSCTS);
    ::cfsetspeed(&settings, speedOf(baud));
    ::tcsetattr(port.get(), TCSANOW, &settings);
    ::tcflush(port.get(), TCIOFLUSH);
    return port.release();
}

int KX_SerialWrite(int port, const void* data, int size)
{
    const char* const bytes = static_cast<const char*>(data);
    int done = 0;
    while (done < size) {
        const ssize_t written = ::write(port, bytes + done, static_cast<std::size_t>(size - done));
        if (written > 0) done += static_cast<int>(written);
        else if (errno != EAGAIN && errno != EINTR) return -1;
        else {
            // The output buffer is full or a signal came. The 10 seconds count anew for each wait,
            // so a long transfer may take longer as long as it moves.
            pollfd ready{port, POLLOUT, 0};
            if (KXPoll({&ready, 1}, std::chrono::seconds(10), nullptr) <= 0) return -1;
        }
    }
    return done;
}

int KX_SerialRead(int port, void* data, int size, int milliseconds)
{
    using Clock = std::chrono::steady_clock;
    // The end is fixed once, so bytes that trickle in don't extend the time.
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    int done = 0;
    while (done < size) {
        pollfd ready{port, POLLIN, 0};
        // Rounding up keeps the last fraction: 0.4 ms left waits 1 ms, where 0 would end the
        // reading early.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        if (KXPoll({&ready, 1}, std::max(left, std::chrono::milliseconds(0)), nullptr) <= 0) break;
        const ssize_t got = ::read(port, static_cast<char*>(data) + done, static_cast<std::size_t>(size - done));
        if (got > 0) done += static_cast<int>(got);
        else if (got == 0 || (errno != EAGAIN && errno != EINTR)) return done > 0 ? done : -1;
    }
    return done;
}

int KX_SerialReadByte(int port, int milliseconds)
{
    unsigned char byte;
    // The byte is unsigned, so 0xFF comes back as 255 and can't be taken for -1.
    return KX_SerialRead(port, &byte, 1, milliseconds) == 1 ? byte : -1;
}

int KX_SerialFlush(int port) { return ::tcdrain(port); }
