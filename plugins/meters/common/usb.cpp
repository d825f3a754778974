#include "plugins/meters/common/usb.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <libusb.h>
#include <memory>
#include <span>

namespace meters {
namespace {

bool succeeded(int result, const char* complaint)
{
    if (result < 0) KXLOG(LOG_LEVEL_ERROR, "%s %08x", complaint, unsigned(result));
    return result >= 0;
}

std::vector<USBPIPE> pipesOf(const libusb_interface_descriptor& setting)
{
    std::vector<USBPIPE> pipes;
    for (const libusb_endpoint_descriptor& endpoint : std::span(setting.endpoint, setting.bNumEndpoints)) {
        const int type = endpoint.bmAttributes & LIBUSB_TRANSFER_TYPE_MASK;
        if (type == LIBUSB_TRANSFER_TYPE_BULK || type == LIBUSB_TRANSFER_TYPE_INTERRUPT)
            pipes.push_back(
                {endpoint.bEndpointAddress, type == LIBUSB_TRANSFER_TYPE_INTERRUPT, endpoint.wMaxPacketSize});
    }
    return pipes;
}

unsigned char* bytesOf(std::string& buffer) { return reinterpret_cast<unsigned char*>(buffer.data()); }

}  // namespace

USBDEVICE::~USBDEVICE()
{
    close();
    if (context_) libusb_exit(context_);
}

void USBDEVICE::close()
{
    if (interface_ >= 0) libusb_release_interface(handle_, interface_);
    if (handle_) libusb_close(handle_);
    interface_ = -1;
    handle_ = nullptr;
    settings_.clear();
}

USBDEVICE::OPENING USBDEVICE::open(std::uint16_t vendor, std::uint16_t product, const std::function<bool()>& prepare)
{
    if (!succeeded(libusb_init(&context_), "cannot start USB")) return OPENING::NO_USB;
    libusb_device** devices = nullptr;
    const ssize_t count = libusb_get_device_list(context_, &devices);
    if (!succeeded(int(count), "cannot list USB devices")) return OPENING::NO_DEVICE;

    for (libusb_device* const device : std::span(devices, count)) {
        libusb_device_descriptor identity;
        if (libusb_get_device_descriptor(device, &identity) < 0) continue;
        if (identity.idVendor != vendor || identity.idProduct != product) continue;
        if (succeeded(libusb_open(device, &handle_), "cannot open device") && (!prepare || prepare())) break;
        close();
    }
    libusb_free_device_list(devices, 1);
    return handle_ ? OPENING::OPENED : OPENING::NO_DEVICE;
}

bool USBDEVICE::restart()
{
    if (!succeeded(libusb_reset_device(handle_), "cannot reset device")) return false;
    libusb_config_descriptor* found = nullptr;
    if (!succeeded(libusb_get_config_descriptor(libusb_get_device(handle_), 0, &found),
                   "unable to get config descriptor for index 0"))
        return false;
    const std::unique_ptr<libusb_config_descriptor, decltype(&libusb_free_config_descriptor)> first(
        found, libusb_free_config_descriptor);

    int active = -1;
    libusb_get_configuration(handle_, &active);
    if (active != first->bConfigurationValue &&
        !succeeded(libusb_set_configuration(handle_, first->bConfigurationValue), "unable to set the configuration"))
        return false;
    if (first->bNumInterfaces == 0 || first->interface->num_altsetting == 0) return false;

    const std::span settings(first->interface->altsetting, first->interface->num_altsetting);
    for (const libusb_interface_descriptor& setting : settings) settings_.push_back(pipesOf(setting));
    const int result = claim(settings.front().bInterfaceNumber);
    if (result < 0) KXLOG(LOG_LEVEL_ERROR, "Error %08x while openning interface", unsigned(result));
    return result >= 0;
}

int USBDEVICE::claim(int interface)
{
    libusb_set_auto_detach_kernel_driver(handle_, 1);
    const int result = libusb_claim_interface(handle_, interface);
    if (result == 0) interface_ = interface;
    return result;
}

int USBDEVICE::selectAlternateSetting(int setting)
{
    return libusb_set_interface_alt_setting(handle_, interface_, setting);
}

int USBDEVICE::clearStall(const USBPIPE& pipe) { return libusb_clear_halt(handle_, pipe.address); }

int USBDEVICE::control(std::uint8_t request, std::uint16_t value, std::string_view data)
{
    constexpr std::uint8_t vendor_to_interface = 0x41;
    std::string buffer(data);
    const int sent = libusb_control_transfer(handle_, vendor_to_interface, request, value, 0, bytesOf(buffer),
                                             std::uint16_t(buffer.size()), unsigned(usb_time_limit.count()));
    if (sent < 0) return sent;
    return sent == std::ssize(data) ? 0 : LIBUSB_ERROR_IO;
}

int USBDEVICE::transfer(const USBPIPE& pipe, std::string& buffer, std::chrono::milliseconds limit, int& done)
{
    const auto function = pipe.interrupt ? libusb_interrupt_transfer : libusb_bulk_transfer;
    const unsigned milliseconds = unsigned(std::max<long>(limit.count(), 1));  // 0 would wait for ever
    return function(handle_, pipe.address, bytesOf(buffer), int(buffer.size()), &done, milliseconds);
}

int USBDEVICE::write(const USBPIPE& pipe, std::string_view data)
{
    std::string buffer(data);
    int done = 0;
    const int result = transfer(pipe, buffer, usb_time_limit, done);
    if (result < 0) return result;
    return done == std::ssize(data) ? 0 : LIBUSB_ERROR_IO;
}

int USBDEVICE::read(const USBPIPE& pipe, std::size_t size, std::chrono::milliseconds limit, std::string& received)
{
    std::string buffer(size, 0);
    int done = 0;
    const int result = transfer(pipe, buffer, limit, done);
    received.append(buffer, 0, done);
    return result == LIBUSB_ERROR_TIMEOUT && done > 0 ? 0 : result;
}

}  // namespace meters
