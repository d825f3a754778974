// Carries a meter's commands and replies over USB behind the MINOLTA_IO interface. Opening picks
// an alternate setting with its pipes and clears stalls on them; it fails without an IN pipe, so
// reading may rely on in_. A write goes to the OUT pipe or travels as a control request, and a
// read gathers packets until a line has ended and the device falls quiet. A read that ends without
// a line end is remembered, so that the next write first drains the late reply.
#define KX_LOG_SOURCE "minolta-usb"

#include "plugins/meters/common/usb.h"
#include "plugins/meters/common/waits.h"
#include "plugins/meters/cs200/commands.h"

#include <utility>

namespace cs200 {
namespace {

using namespace meters;

// Only pipes with larger packets than this are chosen, so one of exactly 16 bytes is passed over.
constexpr unsigned too_small_a_packet = 16;
constexpr std::size_t transfer_size = 256;
// receive() checks this before a transfer, not during it, so the text may end up longer than this.
constexpr std::size_t most_received = 512;
constexpr auto end_of_reply = 100ms;

bool hasLineEnd(std::string_view text) { return text.find_first_of("\r\n") != text.npos; }

class USBTRANSPORT final : public MINOLTA_IO {
public:
    bool open(std::uint16_t vendor, std::uint16_t product);
    bool write(std::string_view bytes) override;
    std::optional<std::string> read(std::size_t size, std::chrono::milliseconds limit) override;

private:
    void choosePipes();
    std::string receive(std::chrono::milliseconds limit);

    USBDEVICE device_;
    std::optional<USBPIPE> in_, out_;  // Without an OUT pipe commands travel as control requests.
    bool reply_overdue_ = false;
};

// This takes the first alternate setting that has better pipes in both directions than those before, or else the last.
void USBTRANSPORT::choosePipes()
{
    // These sizes carry over from setting to setting, while the pipes are forgotten for each.
    // After an IN pipe of 64 bytes, a later setting's IN pipe must exceed 64 to be taken.
    unsigned best_in = too_small_a_packet, best_out = too_small_a_packet;
    const auto& settings = device_.alternateSettings();
    for (std::size_t setting = 0; setting < settings.size() && !(in_ && out_); ++setting) {
        // Setting 0 is a USB interface's default and is not selected here. When a selection fails,
        // the pipes of the setting before it are kept.
        if (setting > 0 && device_.selectAlternateSetting(int(setting)) < 0) return;
        in_ = out_ = std::nullopt;
        for (const USBPIPE& pipe : settings[setting]) {
            unsigned& best = pipe.in() ? best_in : best_out;
            if (pipe.packet_size <= best) continue;
            best = pipe.packet_size;
            (pipe.in() ? in_ : out_) = pipe;
        }
    }
}

bool USBTRANSPORT::open(std::uint16_t vendor, std::uint16_t product)
{
    if (device_.open(vendor, product, [&] { return device_.restart(); }) != USBDEVICE::OPENING::OPENED) return false;
    choosePipes();
    if (!in_) {
        KXLOG(LOG_LEVEL_ERROR, "Could not find an appropriate pipe to use");
        return false;
    }
    // A stall that can't be cleared is only logged, and the device still counts as open.
    for (const std::optional<USBPIPE>& pipe : {in_, out_})
        if (const int result = pipe ? device_.clearStall(*pipe) : 0; result < 0)
            KXLOG(LOG_LEVEL_ERROR, "Error %08x while clearing pipe stall", unsigned(result));
    return true;
}

bool USBTRANSPORT::write(std::string_view bytes)
{
    // Without this the rest of an earlier reply could be taken for the answer to this command. The
    // exchange clears the mark, so one write drains and the next doesn't.
    if (std::exchange(reply_overdue_, false)) receive(end_of_reply);
    const int result = out_ ? device_.write(*out_, bytes) : device_.control(0, 0, bytes);
    if (result < 0) KXLOG(LOG_LEVEL_ERROR, "WritePipe returned %08x", unsigned(result));
    return result >= 0;
}

// This gathers until a line has ended and no more comes. A packet that doesn't fit into a transfer would be lost.
std::string USBTRANSPORT::receive(std::chrono::milliseconds limit)
{
    // Rounds the transfer to whole packets, but to one at least: packets of 64 bytes give 256, of
    // 100 give 200, and of 512 give 512.
    const std::size_t whole_packets = std::max<std::size_t>(transfer_size / in_->packet_size, 1) * in_->packet_size;
    const Clock::time_point end = Clock::now() + limit;
    std::string received;
    while (received.size() < most_received && Clock::now() < end) {
        // Rounding up keeps a last fraction of a millisecond from becoming a wait of zero.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        // Before a line end a transfer may use all the time left, afterwards only 100 ms. A
        // negative result ends the gathering, but what has come so far is still returned.
        if (device_.read(*in_, whole_packets, hasLineEnd(received) ? end_of_reply : left, received) < 0) break;
    }
    return received;
}

std::optional<std::string> USBTRANSPORT::read(std::size_t size, std::chrono::milliseconds limit)
{
    const std::string reply = receive(limit);
    // A reply of the wanted size is handed out even without a line end, yet its remainder still
    // counts as overdue. Text beyond the wanted size is dropped.
    reply_overdue_ = !hasLineEnd(reply);
    if (reply_overdue_ && reply.size() < size) return std::nullopt;
    return reply.substr(0, size);
}

}  // namespace

std::unique_ptr<MINOLTA_IO> FindAndOpenUSBPMinolta(std::uint16_t vendor, std::uint16_t product)
{
    auto transport = std::make_unique<USBTRANSPORT>();
    if (!transport->open(vendor, product)) return nullptr;
    return transport;
}

}  // namespace cs200
