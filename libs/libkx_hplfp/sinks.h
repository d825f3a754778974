#pragma once
// Where the bytes go that the SDK packs. The SDK asks for a buffer, fills it and hands it back, in the order of the
// stream. It can't be told of a failure, so a sink remembers its first one and drops what comes after it.

#include "kits/hplfpsdk/hplfpsdk.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/threads/abort.h"

#include <functional>
#include <mutex>
#include <string>
#include <string_view>

namespace hplfp {

// Takes the next bytes of a job. The result is 0 or -1.
using WRITER = std::function<int(std::string_view bytes)>;

class HPLFPSDKDataSink final : public HPLFPSDK::IPacker::IMemoryHandler {
public:
    explicit HPLFPSDKDataSink(WRITER write) : write_(std::move(write)) {}
    unsigned char* acquireBuffer(unsigned size) noexcept override;
    void releaseBuffer(const unsigned char* data, unsigned size) noexcept override;
    bool failed() const { return failed_; }
    void disconnect();  // from now on nothing is written, even if the SDK still packs

private:
    std::mutex writing_;
    WRITER write_;
    std::atomic<bool> failed_ = false;  // the SDK may call from a thread of its own
};

// The connection to the printer during a measurement job, on which the SDK also reads answers.
class HPLFPSolHandler final : public HPLFPSDK::ISolPacker::ISolMemoryHandler {
public:
    explicit HPLFPSolHandler(const ABORTFLAG& abort);  // the flag cuts every wait short, and outlives the handler
    int connect(const std::string& host);              // 0 or, after logging, -1
    bool failed() const { return sink_.failed(); }

    unsigned char* acquireBuffer(unsigned size) override { return sink_.acquireBuffer(size); }
    void releaseBuffer(const unsigned char* data, unsigned size) override { sink_.releaseBuffer(data, size); }
    unsigned readData(unsigned char** buffer, unsigned long* size, unsigned timeout_ms) override;

private:
    int send(std::string_view bytes) const;

    const ABORTFLAG& abort_;
    UniqueFd socket_;
    HPLFPSDKDataSink sink_;
};

}  // namespace hplfp
