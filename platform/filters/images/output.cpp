/*
 * Passes bytes to another process through a ring of blocks in shared memory, with a socket for the
 * messages about them. write() and place() fill the current block, and flush() announces it and
 * moves on to the next. A message names only the number of bytes, so the reader has to take the
 * blocks in the same order. It gives a block back with a packet of one byte, which place() awaits
 * when no block is free and wait() counts while it looks for a longer packet, the answer.
 */
#include "output.h"

#include "filters/common/limits.h"
#include "kxlib/items/job.h"
#include "kxlib/log/log.h"

#include <cstring>
#include <sys/mman.h>
#include <sys/socket.h>

OUTPUT::OUTPUT(int socket, int ring)
    : socket_(socket), memory_(static_cast<std::uint8_t*>(
                           ::mmap(nullptr, KXDECODER::RING_SIZE, PROT_READ | PROT_WRITE, MAP_SHARED, ring, 0)))
{
    if (memory_ == MAP_FAILED) ::_exit(EXIT_MEMORY_IS_FULL);
    LogErrorAddClient([socket](const LOGMESSAGE& said) {
        // The message starts out zeroed and copy() adds no terminator, so the last byte of each
        // text is left alone to end it.
        KXDECODER::MESSAGE message{.kind = KXDECODER::SAID, .value = std::uint32_t(said.level)};
        said.module.copy(message.module, sizeof message.module - 1);
        said.text.copy(message.text, sizeof message.text - 1);
        ::send(socket, &message, sizeof message, MSG_NOSIGNAL);
    });
}

void OUTPUT::write(const void* data, std::size_t size)
{
    for (const auto* from = static_cast<const std::uint8_t*>(data); size;) {
        // With 30 bytes left in the block, 50 bytes go as 30, a flush and 20. If place() has
        // filled the block exactly, the first round copies nothing and only flushes.
        const std::size_t part = std::min(size, KXDECODER::BLOCK_SIZE - used_);
        std::memcpy(place(part), from, part);
        from += part;
        size -= part;
        if (used_ == KXDECODER::BLOCK_SIZE) flush();
    }
}

std::uint8_t* OUTPUT::place(std::size_t size)
{
    if (size > KXDECODER::BLOCK_SIZE) return nullptr;
    // A piece is never split, so the rest of a block may stay unused. The caller has to fill the
    // piece before the next call that may flush, since the block then belongs to the reader.
    if (used_ + size > KXDECODER::BLOCK_SIZE) flush();
    if (!free_)  // several at a time, or both processes would wake each other for every one
        for (std::uint8_t packet[64]; free_ < KXDECODER::BLOCKS / 2;) free_ += receive(packet) == 1;
    std::uint8_t* const at = memory_ + block_ * KXDECODER::BLOCK_SIZE + used_;
    used_ += size;
    return at;
}

void OUTPUT::flush()
{
    if (!used_) return;
    const KXDECODER::MESSAGE message{.kind = KXDECODER::FILLED, .value = std::uint32_t(used_)};
    ::send(socket_, &message, KXDECODER::SHORTEST_MESSAGE, MSG_NOSIGNAL);
    restartTimeLimit();
    block_ = (block_ + 1) % KXDECODER::BLOCKS;
    used_ = 0;
    // This can't fall below zero: bytes are in the block only after place() has made sure that one
    // is free.
    --free_;
}

void OUTPUT::end(bool reusable)
{
    flush();
    const KXDECODER::MESSAGE message{.kind = KXDECODER::DONE, .value = reusable};
    ::send(socket_, &message, KXDECODER::SHORTEST_MESSAGE, MSG_NOSIGNAL);
    // The next file begins at the first block again, with the whole ring free.
    block_ = 0;
    free_ = KXDECODER::BLOCKS;
}

std::vector<std::uint8_t> OUTPUT::wait()
{
    for (std::uint8_t packet[64];;) {
        const std::size_t size = receive(packet);
        if (size > 1) return {packet, packet + size};
        ++free_;
    }
}

std::size_t OUTPUT::receive(std::uint8_t (&packet)[64]) const
{
    const ssize_t got = ::recv(socket_, packet, sizeof packet, 0);
    if (got <= 0) ::_exit(EXIT_FAILURE);  // the job has ended
    return std::size_t(got);
}
