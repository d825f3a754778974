/*
 * Finds resolution, orientation and embedded blocks in the notes that picture files carry.
 * editorBlock() walks a chain of blocks with the help of bigEndian(), while readCameraNotes()
 * reads a directory in either byte order and updates the PICTURE it is given. Lengths and offsets
 * come from the file, so they are compared with the size of the data before anything is read
 * there.
 */
#include "picture.h"

#include <algorithm>
#include <cmath>
#include <cstring>

std::uint32_t bigEndian(const std::uint8_t* bytes, unsigned count)
{
    std::uint32_t value = 0;
    for (unsigned i = 0; i < count; ++i) value = value << 8 | bytes[i];
    return value;
}

std::span<const std::uint8_t> editorBlock(std::span<const std::uint8_t> blocks, unsigned id)
{
    // 12 bytes are the smallest block: mark 4, id 2, empty name 2, length 4.
    while (blocks.size() >= 12 && std::memcmp(blocks.data(), "8BIM", 4) == 0) {
        const unsigned found = bigEndian(&blocks[4], 2);
        // the name has an even length, its own length included
        const std::size_t head = 6 + (blocks[6] + 2) / 2 * 2 + 4;
        // The head takes 12 bytes with an empty name, 14 with a name of 3 letters and 16 with one
        // of 4. Its last four bytes are the length of the data.
        if (head > blocks.size()) break;
        const std::size_t length = bigEndian(&blocks[head - 4], 4);
        if (length > blocks.size() - head) break;
        if (found == id) return blocks.subspan(head, length);
        // Data of odd length is followed by a filler byte, which may be missing at the very end;
        // hence min().
        blocks = blocks.subspan(std::min(blocks.size(), head + length + length % 2));
    }
    return {};
}

void readCameraNotes(std::span<const std::uint8_t> data, PICTURE& picture)
{
    enum TAG { MAKER = 0x10F, ORIENTATION = 0x112, X_RESOLUTION = 0x11A, Y_RESOLUTION = 0x11B, UNIT = 0x128 };
    constexpr unsigned centimetres = 3;
    if (data.size() < 14 || (data[0] != 'I' && data[0] != 'M')) return;
    // Bytes 1 and 2 are 513 after 'I' and 258 after 'M'. A number that reaches beyond the data is
    // 0.
    const auto number = [&](std::size_t at, unsigned count) {
        std::uint32_t value = 0;
        for (unsigned i = 0; i < count && at + count <= data.size(); ++i)
            value |= std::uint32_t{data[at + i]} << 8 * (data[0] == 'I' ? i : count - 1 - i);
        return value;
    };
    double inch = 1, x = 0, y = 0;
    bool is_photograph = false;
    const std::size_t directory = number(4, 4);
    for (unsigned i = 0; i < number(directory, 2) && directory + 2 + 12 * (i + 1) <= data.size(); ++i) {
        const std::size_t entry = directory + 2 + 12 * i, place = number(entry + 8, 4);
        const unsigned tag = number(entry, 2);
        // A resolution is a fraction stored at `place`, numerator first; the other tags used here
        // have their value in the entry itself. A denominator of 0 counts as 1.
        if (tag == X_RESOLUTION || tag == Y_RESOLUTION)
            (tag == X_RESOLUTION ? x : y) = number(place, 4) / double(std::max(1u, number(place + 4, 4)));
        if (tag == MAKER) is_photograph = true;
        if (tag == ORIENTATION) picture.orientation = number(entry + 8, 2);
        if (tag == UNIT && number(entry + 8, 2) == centimetres) inch = 2.54;
    }
    if (y == 0) y = x;
    // A JPEG names whole dots an inch or a centimetre, and a fraction only here.
    const auto isRounded = [inch](double known, double noted) { return std::abs(known - noted * inch) < 2.54; };
    // A resolution that is known already is only refined: 300 gives way to a noted 299.9, but
    // stays if the notes say 72. The orientation has been taken over by then in either case.
    if (picture.x_resolution && !(isRounded(picture.x_resolution, x) && isRounded(picture.y_resolution, y))) return;
    // Nobody has chosen a camera's 72 dpi.
    if (isRounded(72, x) && isRounded(72, y) && (is_photograph || !picture.x_resolution)) {
        picture.x_resolution = picture.y_resolution = 0;
        return;
    }
    // Notes that were damaged on their way through other programs name anything.
    constexpr double least = 10, most = 10'000, most_apart = 4;  // dpi; one direction to the other
    const auto [lower, higher] = std::minmax({x * inch, y * inch});
    // 300 by 600 dpi pass, 100 by 500 don't. A missing resolution is 0 here and fails the lower
    // bound.
    if (lower < least || higher > most || higher > most_apart * lower) return;
    picture.x_resolution = x * inch;
    picture.y_resolution = y * inch;
}
