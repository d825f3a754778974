// Which warnings of libjpeg mean that parts of a picture are missing or wrong.
#pragma once

#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>

// Cameras leave up to so many bytes behind a picture's data. More of them are data that a damaged picture hasn't used.
constexpr int HARMLESS_JPEG_REST = 16;

inline bool tellsOfDamage(const jpeg_error_mgr& warning)
{
    const int code = warning.msg_code;
    return code == JWRN_HIT_MARKER || code == JWRN_MUST_RESYNC || code == JWRN_HUFF_BAD_CODE ||
           (code == JWRN_EXTRANEOUS_DATA && warning.msg_parm.i[0] > HARMLESS_JPEG_REST);
}
