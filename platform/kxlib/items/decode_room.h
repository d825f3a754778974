#pragma once
// Items of a peer's message, decoded within the memory that they may take.

#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <utility>

class PACKETITEM;

// An empty record has four bytes and takes hundreds, so all that is decoded from one source shares what that source's
// size allows.
class KXDECODEROOM {
public:
    using MORE = std::function<bool(std::size_t bytes)>;
    explicit KXDECODEROOM(MORE more = {}) : more_(std::move(more)) {}  // `more` has a say too, for each piece of memory
    void grant(std::size_t bytes_arrived) { left_ += 16 * bytes_arrived; }
    bool take(std::size_t size)
    {
        if (size > left_ || (more_ && !more_(size))) return false;
        left_ -= size;
        return true;
    }

private:
    const MORE more_;
    std::size_t left_ = 1 << 20;
};

// Empty: damaged, no such type, or no room.
std::optional<PACKETITEM> MakeItemFromPacketData(unsigned type, std::span<const unsigned char> bytes,
                                                 KXDECODEROOM& room);
