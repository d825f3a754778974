#pragma once
// Lines are planar: all samples of plane 0, then plane 1, alpha last, no gaps. Everything here is pure.

#include "kxlib/colour/colourspace.h"

#include <cstddef>
#include <cstdint>
#include <memory>

// One line, or a block of lines one after the other. Set up in place over any pixels, or owner of its own.
// A copy is another view of the same pixels.
struct SCANLINEBUF {
    unsigned width = 0, bits = 8;             // bits a sample: 1, 8, 16
    unsigned channels = 1;                    // planes, alpha included
    unsigned fill = 0;                        // byte of an empty colour sample: 0 or 255
    unsigned flags = 0;  // 0x80: the last plane is alpha; 0x100: the colours are premultiplied by it
    SERVER_COLOURSPACE colourspace = CS_BLACK;
    unsigned lines = 1;
    std::uint8_t* pixels = nullptr;
    std::shared_ptr<std::uint8_t[]> memory;        // only where the pixels are its own

    unsigned bytes_per_sample() const;        // 2 at 16 bits, else 1
    std::size_t bytes_per_plane_line() const, bytes_per_pixel() const, bytes_per_line() const;  // all real bytes
    std::uint8_t* plane(unsigned channel) const;
    SCANLINEBUF line(unsigned number) const;  // a view
};
std::unique_ptr<SCANLINEBUF> scanlinebufAlloc(SCANLINEBUF format);  // pixels of its own: 64-byte aligned, 64 spare bytes, cleared

// Colour to the fill value, alpha to 0.
void scanlinebufClear(SCANLINEBUF&);

// 8 to 16 bits and back, 0 and full scale stay exact; a narrower source leaves the rest of the destination; fails when
// the planes differ. Dithering is a fixed pattern of column and line, so blocks and single lines give the same bytes.
int scanlinebufCopy(SCANLINEBUF& to, const SCANLINEBUF& from, unsigned line = 0);

// Packed 8-bit planes.
void scanlinebufCopyTo8bit(std::uint8_t* to, const SCANLINEBUF& from, unsigned line);

// Also onto a 1-bit plane (set from half scale on); a source without alpha counts as opaque.
int scanlinebufCopyAlpha(SCANLINEBUF& to, const SCANLINEBUF& from);

// Flags & 0x80; flags & 0x180, as the file's alpha_flags.
bool scanlinebufHaveAlpha(const SCANLINEBUF&);
unsigned scanlinebuf_OVIMGAlphaFlags(const SCANLINEBUF&);

// Any depth; the mirror turns alpha too. scanlinebufNegative(line) is the first with one buffer.
void scanlinebufNegativeTo_KeepAlpha(SCANLINEBUF& to, const SCANLINEBUF& from);
void scanlinebufMirrorTo(SCANLINEBUF& to, const SCANLINEBUF& from);

// Do nothing when flag 0x100 already says so; alpha 0 gives the fill value.
void scanlinebufPremultiplyAlpha(SCANLINEBUF&);
void scanlinebufUnpremultiplyAlpha(SCANLINEBUF&);

// Colour x alpha + background x (1 - alpha); onto is opaque and has one plane fewer.
int scanlinebufCompose(SCANLINEBUF& onto, const SCANLINEBUF& from);

// All colour samples empty; one vector scan. Stages answer a blank line with one made before.
bool scanlinebufIsBlank(const SCANLINEBUF&);
