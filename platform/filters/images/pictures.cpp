// The pictures of a file, from the one that the job begins with.

#include "picture.h"
#include "tasks.h"

#include "filters/common/job_file.h"
#include "kxlib/files/membuf.h"
#include "kxlib/items/packet.h"
#include "kxlib/log/log.h"

#include <istream>

namespace {

std::unique_ptr<PICTUREFILE> open(const std::string& path, unsigned type)
{
    // Any type but TIFF and JPEG is opened as PNG. A null from opening passes through
    // turnUpright().
    return turnUpright(type == JOBTYPE_TIFF ? openTiff(path) : type == JOBTYPE_JPEG ? openJpeg(path) : openPng(path));
}

void describe(PICTURE& picture, OUTPUT& output)
{
    // This has to come before the item is made, so that a damaged profile never gets into it.
    if (!picture.icc_profile.empty() && !isUsableProfile(picture.icc_profile)) {
        KXLOG(LOG_LEVEL_WARNING, "The picture's colour profile is damaged. It is printed as %s",
              scanlinebufColours(picture.format) == 3 ? "sRGB" : "if it had none");
        picture.icc_profile.clear();
    }
    // The colours and the profile are moved out of the picture. sendLines(), which follows, needs
    // only its format and height.
    RIPJOBPAGE page{.colours = std::move(picture.colours)};
    if (!picture.icc_profile.empty()) page.icc_profile = KXSHAREDBYTES(std::move(picture.icc_profile));
    KXMEMBUF item;
    MakePacketDataFromItem(PACKETITEM::make<TYPE_RIPJOBPAGE>(std::move(page)), item);
    const SCANLINEBUF& format = picture.format;
    // The item varies in length, so the head carries its size: the reader learns from it where the
    // lines begin.
    const PICTUREHEAD head{.width = format.width,
                           .height = picture.height,
                           .bits = format.bits,
                           .channels = format.channels,
                           .flags = format.flags,
                           .type = picture.type,
                           .black_and_white = picture.black_and_white,
                           .item_size = std::uint32_t(item.size()),
                           .x_resolution = picture.x_resolution,
                           .y_resolution = picture.y_resolution};
    output.write(&head, sizeof head);
    output.write(item.ptr(), item.size());
    output.flush();  // the page can be described while its first lines are decoded
}

int sendLines(PICTUREFILE& file, const PICTURE& picture, OUTPUT& output)
{
    const std::size_t size = picture.format.bytes_per_line();
    std::unique_ptr<std::uint8_t[]> large;
    for (unsigned y = 0; y < picture.height; ++y) {
        SCANLINEBUF line = picture.format;
        // The decoder writes straight into the shared block where a line fits. A longer line gets
        // null from place() and goes through `large`, which write() spreads over several blocks.
        // All lines have the same size, so a picture takes one way or the other throughout.
        line.pixels = output.place(size);
        if (!line.pixels && !large) large = std::make_unique<std::uint8_t[]>(size);
        if (!line.pixels) line.pixels = large.get();
        if (file.readLine(line) != 0) return -1;
        if (large) output.write(large.get(), size);
    }
    // The last block is seldom full and would otherwise not be announced.
    output.flush();
    return 0;
}

}  // namespace

int decodePictures(std::istream& words, const std::string& path, OUTPUT& output)
{
    unsigned type = JOBTYPE_UNKNOWN, first = 1, last = 0;
    words >> type >> first >> last;
    const std::unique_ptr<PICTUREFILE> file = open(path, type);
    if (!file) return -1;
    int result = 0;
    // With `first` 3, two pictures are skipped. If the file ends before that, the result is 1: no
    // failure, but the loop below doesn't run and only the closing head is sent.
    for (unsigned number = 1; number < first && result == 0; ++number) result = file->skip();
    if (result < 0) return result;
    constexpr char is_open = 1;
    // This byte goes out at once, ahead of any head. If opening or skipping fails, it is not sent.
    output.write(&is_open, sizeof is_open);
    output.flush();
    // `last` 0 means up to the end of the file; 2 and 3 as `first` and `last` send two pictures at
    // most.
    for (unsigned number = first; result == 0 && (!last || number <= last); ++number) {
        PICTURE picture;
        result = file->next(picture);
        if (result < 0) return result;
        if (result > 0) break;
        describe(picture, output);
        if (sendLines(*file, picture, output) != 0) return -1;
    }
    // Its width of 0 ends the sequence, whether the file ran out or `last` was reached. After a
    // failure it is not sent.
    const PICTUREHEAD no_further;
    output.write(&no_further, sizeof no_further);
    output.flush();
    return 0;
}
