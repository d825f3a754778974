// Ghostscript ignores what its JPEG decoder complains of, and draws grey or false colours in place of what is missing.
// Here it says so.

#include "replaced.h"

#include <cstdio>
#include <jpeglib.h>
#include <jerror.h>

namespace {

constexpr int HARMLESS_REST = 16;  // bytes that cameras leave behind a picture's data

void hear(j_common_ptr info, int level)
{
    if (level >= 0) return;
    const int code = info->err->msg_code;
    const bool rest = code == JWRN_EXTRANEOUS_DATA && info->err->msg_parm.i[0] > HARMLESS_REST;
    if (!rest && code != JWRN_HIT_MARKER && code != JWRN_MUST_RESYNC && code != JWRN_HUFF_BAD_CODE) return;
    if (info->err->num_warnings++) return;  // once a picture
    char text[JMSG_LENGTH_MAX];
    info->err->format_message(info, text);
    std::fprintf(stderr, "@damaged %s\n", text);
}

}  // namespace

boolean jpeg_start_decompress(j_decompress_ptr info)
{
    info->err->emit_message = hear;
    return REPLACED(jpeg_start_decompress)(info);
}
