/*
 * Defines the libusb functions itself, so that code linked with them talks to a scripted object
 * instead of hardware. The constructor of SCRIPTEDUSB makes the object the one device that these
 * functions serve, so it must exist before they are used. Control, bulk and interrupt transfers
 * share one path: what is written goes to `answer`, and its reply waits until it is read.
 * Functions that the script has no use for just report success.
 */
#include "plugins/meters/testing/scripted_usb.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

SCRIPTEDUSB* device;
// The address only serves as a non-null mark and is never read through. The null ends the list, as
// libusb's own lists do.
libusb_device* listed[] = {reinterpret_cast<libusb_device*>(&device), nullptr};

int transfer(int pipe, unsigned char* data, int length, int* done)
{
    *done = 0;
    if (!device->plugged_in) return LIBUSB_ERROR_NO_DEVICE;
    if (pipe & LIBUSB_ENDPOINT_IN) {
        // An empty queue looks like a device that has nothing to say. One read takes at most 64
        // bytes: of 100 waiting bytes the first read gets 64, the next 36, and a third times out.
        if (device->waiting.empty()) return LIBUSB_ERROR_TIMEOUT;
        *done = int(device->waiting.copy(reinterpret_cast<char*>(data), std::min(length, 64)));
        device->waiting.erase(0, *done);
    } else {
        *done = length;
        // Replies are appended, so several writes before a read queue their answers in order.
        device->waiting += device->answer(std::string(data, data + length));
    }
    // Each pipe is noted once, in the order of first successful use. Control transfers count as
    // pipe 0.
    if (!std::ranges::count(device->pipes_used, pipe)) device->pipes_used.push_back(pipe);
    return 0;
}

}  // namespace

SCRIPTEDUSB::SCRIPTEDUSB(std::uint16_t vendor, std::uint16_t product) : vendor(vendor), product(product)
{
    device = this;
}

// Each libusb_open must have had its libusb_close by now.
SCRIPTEDUSB::~SCRIPTEDUSB() { EXPECT_EQ(open_handles, 0); }

int libusb_init(libusb_context**) { return 0; }
void libusb_free_device_list(libusb_device**, int) {}
libusb_device* libusb_get_device(libusb_device_handle*) { return listed[0]; }
void libusb_close(libusb_device_handle*) { --device->open_handles; }
int libusb_reset_device(libusb_device_handle*) { return 0; }
int libusb_get_configuration(libusb_device_handle*, int*) { return 0; }
int libusb_set_configuration(libusb_device_handle*, int) { return 0; }
void libusb_free_config_descriptor(libusb_config_descriptor*) {}
int libusb_set_auto_detach_kernel_driver(libusb_device_handle*, int) { return 0; }
int libusb_claim_interface(libusb_device_handle*, int) { return 0; }
int libusb_release_interface(libusb_device_handle*, int) { return 0; }
int libusb_clear_halt(libusb_device_handle*, unsigned char) { return 0; }

ssize_t libusb_get_device_list(libusb_context*, libusb_device*** list)
{
    *list = listed;
    return device->plugged_in ? 1 : 0;
}

int libusb_get_device_descriptor(libusb_device*, libusb_device_descriptor* descriptor)
{
    *descriptor = {.idVendor = device->vendor, .idProduct = device->product};
    return 0;
}

int libusb_open(libusb_device* opened, libusb_device_handle** handle)
{
    ++device->open_handles;
    *handle = reinterpret_cast<libusb_device_handle*>(opened);
    return 0;
}

int libusb_get_config_descriptor(libusb_device*, std::uint8_t, libusb_config_descriptor** found)
{
    // The caller keeps pointers into these after the return, so they are static, and freeing the
    // descriptor has nothing to do.
    static std::vector<libusb_interface_descriptor> settings;
    static libusb_interface interface;
    static libusb_config_descriptor configuration{
        .bNumInterfaces = 1, .bConfigurationValue = 1, .interface = &interface};
    settings.clear();
    // Each entry becomes an alternate setting of the single interface.
    for (const auto& pipes : device->settings)
        settings.push_back({.bNumEndpoints = std::uint8_t(pipes.size()), .endpoint = pipes.data()});
    // This follows the loop because push_back may move the vector's storage.
    interface = {settings.data(), int(settings.size())};
    *found = &configuration;
    return 0;
}

int libusb_set_interface_alt_setting(libusb_device_handle*, int, int setting)
{
    device->setting = setting;
    return 0;
}

int libusb_control_transfer(libusb_device_handle*, std::uint8_t type, std::uint8_t request, std::uint16_t value,
                            std::uint16_t, unsigned char* data, std::uint16_t length, unsigned)
{
    // Only two requests are expected: 0x41, 0, 0 with data, and 0x41, 2, 2 without, which never
    // reaches `answer`.
    EXPECT_EQ((std::vector<int>{type, request, value}), (length ? std::vector{0x41, 0, 0} : std::vector{0x41, 2, 2}));
    int done = 0;
    if (length) transfer(0, data, length, &done);
    return done;
}

int libusb_bulk_transfer(libusb_device_handle*, unsigned char pipe, unsigned char* data, int length, int* done,
                         unsigned)
{
    return transfer(pipe, data, length, done);
}

int libusb_interrupt_transfer(libusb_device_handle*, unsigned char pipe, unsigned char* data, int length, int* done,
                              unsigned)
{
    return transfer(pipe, data, length, done);
}
