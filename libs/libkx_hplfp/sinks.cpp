/*
 * Carries a job's packed bytes from the SDK's buffers to a writer, here a socket to the printer. A
 * buffer is allocated on request, written under a lock when it comes back, and then freed even if
 * nothing was written. The same socket brings the printer's answers back to the SDK, and the stop
 * flag shortens the waits on it.
 */
#include "libs/libkx_hplfp/sinks.h"

#include "kxlib/net/socket.h"
#include "kxlib/threads/guarded.h"
#include "libs/libkx_hplfp/sdk.h"

using namespace std::chrono_literals;

namespace hplfp {

unsigned char* HPLFPSDKDataSink::acquireBuffer(unsigned size) noexcept
{
    auto* const buffer = new (std::nothrow) unsigned char[size];
    if (!buffer) failed_ = true;
    return buffer;
}

void HPLFPSDKDataSink::releaseBuffer(const unsigned char* data, unsigned size) noexcept
{
    if (!data) {
        KXLOG(LOG_LEVEL_ERROR, "null buffer passed");
        failed_ = true;
    }
    const std::lock_guard lock(writing_);
    // This method is noexcept, so an exception that escaped from the writer would end the program.
    if (!failed_ && guarded(-1, [&] { return write_({reinterpret_cast<const char*>(data), size}); }) != 0)
        failed_ = true;
    delete[] data;
}

void HPLFPSDKDataSink::disconnect()
{
    // Taking the lock waits for a write that is under way, so the writer is no longer in use when
    // this returns.
    const std::lock_guard lock(writing_);
    failed_ = true;
}

HPLFPSolHandler::HPLFPSolHandler(const ABORTFLAG& abort)
    : abort_(abort), sink_([this](std::string_view bytes) { return send(bytes); })
{
}

int HPLFPSolHandler::connect(const std::string& host)
{
    constexpr unsigned raw_port = 9100;
    constexpr int stream = 1;
    socket_ = UniqueFd(KX_connect(host, raw_port, stream, 15s, &abort_));
    if (!socket_ && !abort_) KXLOG(LOG_LEVEL_ERROR, "Cannot connect to printer %s", host.c_str());
    return socket_ ? 0 : -1;
}

int HPLFPSolHandler::send(std::string_view bytes) const
{
    if (!socket_) {
        KXLOG(LOG_LEVEL_ERROR, "Attempted to write to printer while not connected");
        return -1;
    }
    // After a stop the SDK still has to tell the printer that the job is cancelled, but nobody waits long for that.
    const int result = abort_ ? KX_send(socket_.get(), bytes.data(), bytes.size(), 1s)
                              : KX_send(socket_.get(), bytes.data(), bytes.size(), 30s, &abort_);
    return result == 0 ? 0 : -1;
}

unsigned HPLFPSolHandler::readData(unsigned char** buffer, unsigned long* size, unsigned timeout_ms)
{
    if (!buffer || !*buffer || !size) return SDK_ERROR;
    // Whole seconds, rounded down but at least one: 2500 ms gives 2 s, and 0 gives 1 s.
    const std::chrono::seconds wait(std::max(timeout_ms / 1000, 1u));
    const int received = KX_recv(socket_.get(), *buffer, *size, wait, &abort_);
    if (received <= 0) return received == 0 ? SDK_TIMEOUT : SDK_ERROR;
    *size = unsigned(received);
    return SDK_OK;
}

}  // namespace hplfp
