#pragma once
// Whether the data of a PDF's stream aren't what was written, as far as Ghostscript says nothing of it.

#define POINTERHOLDER_TRANSITION 4
#include <qpdf/QPDFObjectHandle.hh>

#include <cstdint>

// `allowance` is how many bytes may still be unpacked for this. It must not hold up the drawing of huge pictures, which
// are then taken as they are.
bool isDamagedPicture(QPDFObjectHandle picture, std::uint64_t& allowance);
bool isDamagedDrawing(QPDFObjectHandle stream, std::uint64_t& allowance);
