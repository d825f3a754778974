#pragma once

#include "kits/hplfpsdk/hplfpsdk.h"
#include "kxlib/threads/abort.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

namespace hplfp {

// The SDK's calls for one address, which may wait for the printer there. They run one after the other, each on a thread
// of its own.
class NETWORKPRINTER : public std::enable_shared_from_this<NETWORKPRINTER> {
public:
    // Everybody who names the address gets the same object. It stays for good, since a call may outlive the others.
    static std::shared_ptr<NETWORKPRINTER> at(const std::string& address);

    // False: the call took longer than the time limit, or the caller was stopped. The call is left behind then. It owns
    // what it uses, and when the printer lets it end at last, `undo` follows.
    bool run(std::function<void()> call, std::chrono::milliseconds limit, const ABORTFLAG* stop,
             std::function<void()> undo = {});

    // Tells whether a call that was left behind still waits. Another one would wait behind it.
    bool hangs() const { return left_behind_ > 0; }

    // For use within a call. The SDK's device exists as long as it has users. `open` gives the SDK's result.
    unsigned open(const char* model);
    void close();
    HPLFPSDK::IDevice& device() const { return *device_; }

private:
    explicit NETWORKPRINTER(std::string address) : address_(std::move(address)) {}

    const std::string address_;
    std::mutex calls_;  // held during each call; it guards the next two
    HPLFPSDK::IDevice* device_ = nullptr;
    int usecount_ = 0;
    std::atomic<int> left_behind_ = 0;
};

}  // namespace hplfp
