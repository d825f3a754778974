#pragma once

#include "kits/hplfpsdk/hplfpsdk.h"
#include "libs/libkx_hplfp/calls.h"

#include <string>

namespace hplfp {

// The SDK's calls for one address, which may wait for the printer there.
class NETWORKPRINTER final : public SDKCALLS {
public:
    // Everybody who names the address gets the same object. It stays for good, since a call may outlive the others.
    static std::shared_ptr<NETWORKPRINTER> at(const std::string& address);

    // For use within a call. The SDK's device exists as long as it has users. `open` gives the SDK's result.
    unsigned open(const char* model);
    void close();
    HPLFPSDK::IDevice& device() const { return *device_; }

private:
    explicit NETWORKPRINTER(std::string address) : address_(std::move(address)) {}

    const std::string address_;
    HPLFPSDK::IDevice* device_ = nullptr;  // only calls use this and the count, and they take turns
    int usecount_ = 0;
};

}  // namespace hplfp
