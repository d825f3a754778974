// Ghostscript ignores what its JPEG decoder complains of, and draws grey or false colours in place of what is missing.
// Its older reader of PDF files draws nothing of a picture that can't be decoded at all. Here it says so.

#include "replaced.h"

#include "filters/common/jpeg_damage.h"

#include <utility>

namespace {

void tellOnce(j_common_ptr info)
{
    if (info->err->num_warnings++) return;  // once a picture
    char text[JMSG_LENGTH_MAX];
    info->err->format_message(info, text);
    std::fprintf(stderr, "@damaged %s\n", text);
}

void hear(j_common_ptr info, int level)
{
    if (level < 0 && tellsOfDamage(*info->err)) tellOnce(info);
}

void (*give_up)(j_common_ptr) = nullptr;
void tellAndGiveUp(j_common_ptr info)
{
    tellOnce(info);
    give_up(info);
}

}  // namespace

int jpeg_read_header(j_decompress_ptr info, boolean require_image)
{
    if (info->err->error_exit != tellAndGiveUp) give_up = std::exchange(info->err->error_exit, tellAndGiveUp);
    return REPLACED(jpeg_read_header)(info, require_image);
}

boolean jpeg_start_decompress(j_decompress_ptr info)
{
    info->err->emit_message = hear;
    return REPLACED(jpeg_start_decompress)(info);
}
