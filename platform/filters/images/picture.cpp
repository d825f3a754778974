#include "picture.h"

#include <cstring>

std::uint32_t bigEndian(const std::uint8_t* bytes, unsigned count)
{
    std::uint32_t value = 0;
    for (unsigned i = 0; i < count; ++i) value = value << 8 | bytes[i];
    return value;
}

std::span<const std::uint8_t> editorBlock(std::span<const std::uint8_t> blocks, unsigned id)
{
    while (blocks.size() >= 12 && std::memcmp(blocks.data(), "8BIM", 4) == 0) {
        const unsigned found = bigEndian(&blocks[4], 2);
        // the name has an even length, its own length included
        const std::size_t head = 6 + (blocks[6] + 2) / 2 * 2 + 4;
        if (head > blocks.size()) break;
        const std::size_t length = bigEndian(&blocks[head - 4], 4);
        if (length > blocks.size() - head) break;
        if (found == id) return blocks.subspan(head, length);
        blocks = blocks.subspan(std::min(blocks.size(), head + length + length % 2));
    }
    return {};
}
