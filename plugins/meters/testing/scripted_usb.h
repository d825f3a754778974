#pragma once
// The one device on the tests' USB. The test program defines libusb's functions, so the plug-ins talk to this.

#include <cstdint>
#include <functional>
#include <libusb.h>
#include <string>
#include <vector>

struct SCRIPTEDUSB {
    SCRIPTEDUSB(std::uint16_t vendor, std::uint16_t product);
    ~SCRIPTEDUSB();

    const std::uint16_t vendor, product;
    std::vector<std::vector<libusb_endpoint_descriptor>> settings{{}};
    std::function<std::string(const std::string& request)> answer;  // an empty answer is silence
    bool plugged_in = true;

    int open_handles = 0;
    int setting = 0;
    std::vector<int> pipes_used;  // by transfers with data; 0 is the control pipe
    std::string waiting;
};
