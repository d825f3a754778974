#pragma once
// Printers and screens know no transparency: what is half transparent has half the ink.

#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/raster/scratch.h"

// The lines as they look on bare paper. Opaque ones are the lines themselves; others stand in the scratch memory.
inline SCANLINEBUF onPaper(const SCANLINEBUF& lines, SCRATCH& scratch)
{
    if (!scanlinebufHaveAlpha(lines)) return lines;
    SCANLINEBUF flat = lines;
    flat.flags = 0;
    --flat.channels;
    flat.pixels = scratch.bytes(flat.bytes_per_line() * flat.lines);
    scanlinebufClear(flat);
    scanlinebufCompose(flat, lines);
    return flat;
}
