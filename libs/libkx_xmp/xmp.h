#pragma once
// The spot colours that a PDF declares as swatches in its XMP packet (xmpG:Colorants). A swatch that lacks a value is
// skipped, and a packet that isn't XML gives no colours.

#include "kxlib/colour/colours.h"
#include "kxlib/files/membuf.h"

#include <memory>
#include <vector>

// These bits say which swatches a caller accepts.
enum XMPMODES : unsigned { XMP_CMYK = 1, XMP_LAB = 2, XMP_RGB = 4 };

extern "C" {
std::vector<CMYKCOLOUR> spotsFromXMP_MemBuf(const KXMEMBUF* packet, unsigned modes);
// The result is null if the PDF has no XMP packet.
std::unique_ptr<KXMEMBUF> xmpFromPDF(const char* path);
// The swatches are followed by the colours of the PDF's CxF data, whatever their mode. Each of those replaces an
// earlier colour of its name.
std::vector<CMYKCOLOUR> spotsFromXMP_PDF(const char* path, unsigned modes);
}
