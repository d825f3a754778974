#pragma once
// A device on USB. All calls of libusb are made here; tests replace that library's functions.

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct libusb_context;
struct libusb_device_handle;

namespace meters {

struct USBPIPE {
    std::uint8_t address = 0;  // with 0x80 for IN
    bool interrupt = false;    // otherwise bulk
    unsigned packet_size = 0;

    bool in() const { return address & 0x80; }
};

// Functions that answer an int give 0, or a negative error code of libusb.
class USBDEVICE {
public:
    USBDEVICE() = default;
    USBDEVICE(const USBDEVICE&) = delete;
    ~USBDEVICE();

    enum class OPENING { OPENED, NO_USB, NO_DEVICE };
    // This opens the first such device for which `prepare`, if there is one, succeeds.
    OPENING open(std::uint16_t vendor, std::uint16_t product, const std::function<bool()>& prepare = {});

    // This resets the device, selects its first configuration and claims the first interface. It logs a failure.
    bool restart();
    // After a restart these are the bulk and interrupt pipes of each alternate setting.
    const std::vector<std::vector<USBPIPE>>& alternateSettings() const { return settings_; }

    int claim(int interface);
    int selectAlternateSetting(int setting);
    int clearStall(const USBPIPE& pipe);

    // This sends a vendor's request to the interface.
    int control(std::uint8_t request, std::uint16_t value, std::string_view data = {});
    int write(const USBPIPE& pipe, std::string_view data);
    // This appends what one transfer brings. Bytes that came before the time was over count as success.
    int read(const USBPIPE& pipe, std::size_t size, std::chrono::milliseconds limit, std::string& received);

private:
    void close();
    int transfer(const USBPIPE& pipe, std::string& buffer, std::chrono::milliseconds limit, int& done);

    libusb_context* context_ = nullptr;
    libusb_device_handle* handle_ = nullptr;
    int interface_ = -1;
    std::vector<std::vector<USBPIPE>> settings_;
};

inline constexpr std::chrono::milliseconds usb_time_limit{5000};

}  // namespace meters
