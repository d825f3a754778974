/*
 * Describes an lcms2 buffer by its first byte and two strides, so that callers reach chunky and
 * planar samples alike. A format has to pass known() before the other methods can be relied on;
 * get() and put() then deal in 16-bit values whatever the buffer holds.
 */
#pragma once
// Where the samples of a buffer lie that lcms2 converts.

#include <cstdint>
#include <cstring>
#include <lcms2.h>

struct SAMPLES {
    SAMPLES(cmsUInt32Number format, const void* buffer, unsigned pixels)
        : first(static_cast<std::uint8_t*>(const_cast<void*>(buffer))), wide(T_BYTES(format) == 2),
          swapped(T_ENDIAN16(format)),
          pixel_step(T_BYTES(format) * (T_PLANAR(format) ? 1 : T_CHANNELS(format) + T_EXTRA(format))),
          channel_step(T_BYTES(format) * (T_PLANAR(format) ? std::size_t{pixels} : 1))
    {
    }

    // Of whole numbers with 8 or 16 bits.
    static bool known(cmsUInt32Number format, unsigned channels)
    {
        // The exclusive or clears the channel bits when the count is right, so the sample size
        // alone must be left; a float flag or another channel order leaves a bit and is refused.
        constexpr cmsUInt32Number free = COLORSPACE_SH(31) | PLANAR_SH(1) | EXTRA_SH(7) | ENDIAN16_SH(1);
        const cmsUInt32Number rest = (format & ~free) ^ CHANNELS_SH(channels);
        return rest == BYTES_SH(1) || rest == BYTES_SH(2);
    }

    unsigned get(std::size_t pixel, unsigned channel) const
    {
        const std::uint8_t* const at = first + pixel * pixel_step + channel * channel_step;
        if (!wide) return *at * 257u;
        std::uint16_t value;
        std::memcpy(&value, at, 2);
        return swapped ? __builtin_bswap16(value) : value;
    }
    void put(std::size_t pixel, unsigned channel, std::uint16_t value) const
    {
        std::uint8_t* const at = first + pixel * pixel_step + channel * channel_step;
        const std::uint16_t stored = swapped ? __builtin_bswap16(value) : value;
        // Rounds to the nearest byte: 128 becomes 0, 129 becomes 1 and 65535 becomes 255.
        if (wide) std::memcpy(at, &stored, 2);
        else *at = std::uint8_t((value + 128u) / 257);
    }

    std::uint8_t* first;
    bool wide, swapped;
    std::size_t pixel_step, channel_step;
};
