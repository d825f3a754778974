#pragma once

#include "kxlib/raster/scanlinebuf.h"

#include <memory>

// All lines of a side or picture that can't be used in their order. They lie in a memory-mapped file without a name,
// which is filled with the empty value.
class KX_IMAGEBUF {
public:
    virtual ~KX_IMAGEBUF() = default;
    virtual int putRows(unsigned first, unsigned count, const void* rows) = 0;  // -1: outside
    virtual int getRows(unsigned first, unsigned count, void* rows) = 0;
    virtual void rotate180() = 0;                // only noted: rows are turned when read
    virtual const SCANLINEBUF& all() const = 0;  // the pixels themselves, as put: for whoever writes columns
};
// null after logging: no space
std::unique_ptr<KX_IMAGEBUF> KX_ImageBufInit(const SCANLINEBUF& format, unsigned height);
constexpr unsigned KX_ImageBufDefaultTileHeight() { return 64; }
