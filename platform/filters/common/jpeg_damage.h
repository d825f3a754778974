// Which warnings of libjpeg mean that parts of a picture are missing or wrong.
#pragma once

#include <algorithm>
#include <cstdio>

#include <jpeglib.h>
#include <unistd.h>

#include <jerror.h>

// Cameras leave up to so many bytes behind a picture's data. More of them are data that a damaged picture hasn't used.
constexpr int HARMLESS_JPEG_REST = 16;

inline bool tellsOfDamage(const jpeg_error_mgr& warning)
{
    const int code = warning.msg_code;
    return code == JWRN_HIT_MARKER || code == JWRN_MUST_RESYNC || code == JWRN_HUFF_BAD_CODE ||
           (code == JWRN_EXTRANEOUS_DATA && warning.msg_parm.i[0] > HARMLESS_JPEG_REST);
}

// A scanner that writes whole blocks fills up the last one, with the same byte again and again. So it is with the
// `count` bytes before that place of the file.
inline bool isJpegFilling(int file, off_t end, int count)
{
    char bytes[512];
    return count > 0 && count <= int(sizeof bytes) && ::pread(file, bytes, std::size_t(count), end - count) == count &&
           std::all_of(bytes, bytes + count, [&](char byte) { return byte == bytes[0]; });
}
