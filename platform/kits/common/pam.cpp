/*
 * Turns rows of a printer's pixels into a PAM image and hands it to a sink piece by piece. Both
 * forms of row() rearrange their input into one row buffer, with the channels of a pixel side by
 * side, and end in send(). That counts the row, puts the header before the first one and refuses
 * rows beyond the page's height.
 */
#include "kits/common/pam.h"

#include <algorithm>

namespace standin {
namespace {

constexpr std::size_t longest_header_line = 250;

}  // namespace

// Samples up to 8 bits take a byte each in the buffer, wider ones two.
PAMWRITER::PAMWRITER(PAMPAGE page, SINK sink)
    : page_(std::move(page)), sink_(std::move(sink)),
      row_(std::size_t{page_.width} * page_.channels.size() * (page_.bits > 8 ? 2 : 1))
{
}

bool PAMWRITER::row(const void* data)
{
    const unsigned depth = static_cast<unsigned>(page_.channels.size());
    const unsigned bits = page_.bits;
    if (bits >= 8) return row({{data, depth, depth}});
    if (page_.discard) return send();

    const std::size_t width = page_.width;
    const unsigned mask = (1u << bits) - 1;
    const auto* plane = static_cast<const std::uint8_t*>(data);
    // Each plane is padded to whole bytes: 5 pixels of 2 bits take 2 bytes. In the byte 00011011,
    // pixel 1 is shifted right by 8 - 2 - 2 = 4 and masked, which gives 1.
    for (unsigned channel = 0; channel < depth; ++channel, plane += (width * bits + 7) / 8)
        for (std::size_t x = 0; x < width; ++x)
            row_[x * depth + channel] = plane[x * bits / 8] >> (8 - bits - x * bits % 8) & mask;
    return send();
}

bool PAMWRITER::row(std::initializer_list<PIXELS> bitmaps)
{
    if (page_.discard) return send();

    const std::size_t depth = page_.channels.size();
    const std::size_t width = page_.width;
    std::uint8_t* const to = row_.data();
    std::size_t channel = 0;
    for (const PIXELS& bitmap : bitmaps) {
        // The channel runs on from bitmap to bitmap and stops at the picture's depth, so surplus
        // samples cannot write past the row.
        for (unsigned sample = 0; sample < bitmap.taken && channel < depth; ++sample, ++channel) {
            const std::size_t step = bitmap.samples;
            if (page_.bits <= 8) {
                const auto* const from = static_cast<const std::uint8_t*>(bitmap.data) + sample;
                for (std::size_t x = 0; x < width; ++x) to[x * depth + channel] = from[x * step];
                continue;
            }
            const auto* const from = static_cast<const std::uint8_t*>(bitmap.data) + 2 * sample;
            for (std::size_t x = 0; x < width; ++x) {
                // PAM wants the high byte first, while the words come with the low byte first:
                // 0x1234 lies in memory as 34 12 and goes out as 12 34.
                to[2 * (x * depth + channel)] = from[2 * x * step + 1];
                to[2 * (x * depth + channel) + 1] = from[2 * x * step];
            }
        }
    }
    return send();
}

bool PAMWRITER::blankRow(std::uint8_t value)
{
    // With 16 bits both bytes of a sample get the value, so 0xff becomes 0xffff.
    std::ranges::fill(row_, value);
    return send();
}

std::string PAMWRITER::header() const
{
    std::string text = "P7\n";
    for (const auto& [name, value] : page_.comments) {
        std::string line = ('#' + name + ": " + value).substr(0, longest_header_line);
        // A line break inside a value would end the comment early and leave its rest as a broken
        // header line.
        std::ranges::replace_if(
            line, [](unsigned char c) { return c < ' '; }, ' ');
        text += line + '\n';
    }
    return text + "WIDTH " + std::to_string(page_.width) + "\nHEIGHT " + std::to_string(page_.height) + "\nDEPTH " +
           std::to_string(page_.channels.size()) + "\nMAXVAL " + std::to_string((1u << page_.bits) - 1) +
           "\nTUPLTYPE " + page_.channels + "\nENDHDR\n";
}

bool PAMWRITER::send()
{
    if (full()) return false;
    // The row is counted before the sink is asked, so a refused header or row is not sent again.
    if (rows_++ == 0) {
        const std::string text = header();
        if (!sink_(reinterpret_cast<const std::uint8_t*>(text.data()), text.size())) return false;
    }
    return page_.discard || sink_(row_.data(), row_.size());
}

}  // namespace standin
