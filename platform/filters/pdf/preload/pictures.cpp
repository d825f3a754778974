// Ghostscript ignores what its JPEG decoder complains of, and draws grey or false colours in place of what is missing.
// Here it says so.

#include "replaced.h"

#include "filters/common/jpeg_damage.h"

namespace {

void hear(j_common_ptr info, int level)
{
    if (level >= 0 || !tellsOfDamage(*info->err)) return;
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
