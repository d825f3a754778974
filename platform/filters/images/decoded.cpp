/*
 * Hands out the pictures of a file that another process decodes, and checks what that process says
 * before the filter relies on it. Opening starts the decoder and waits for its first sign; then
 * each picture comes as a head, a page item and its lines, one behind the other. So the calls must
 * keep that order: if lines were left unread, their dots would be taken for the next head. The
 * format of the last picture is kept, since it tells how many bytes a line has.
 */
#include "decoded.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/items/packet.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>

namespace {

constexpr unsigned MOST_PLANES = 128;
constexpr std::uint32_t LARGEST_ITEM = 20 << 20;  // bytes; profiles have up to 16 MB

// The process may have come under the rule of the file that it decodes.
bool isSound(const PICTUREHEAD& head)
{
    const unsigned alpha = head.flags & SCANLINE_ALPHA ? 1 : 0;
    unsigned colours = 0;
    switch (head.type) {
    case SEP_GREY: colours = 1; break;
    case SEP_RGB:
    case SEP_LAB: colours = 3; break;
    case SEP_CMYK: colours = 4; break;
    // Takes the count from the head itself, so MOST_PLANES is the bound that matters here. With 0
    // channels and alpha the difference wraps around, which the test of channels > alpha below
    // refuses.
    case SEP_NONE: colours = head.channels - alpha; break;
    default: return false;
    }
    return head.width <= OVIMG_WIDEST && head.height > 0 && head.height <= OVIMG_HIGHEST &&
           (head.bits == 8 || head.bits == 16) && head.channels > alpha && head.channels <= MOST_PLANES &&
           head.channels == colours + alpha && (head.flags & ~SCANLINE_PREMULTIPLIED_ALPHA) == 0 &&
           head.item_size <= LARGEST_ITEM;
}

}  // namespace

std::unique_ptr<DECODEDPICTURES> DECODEDPICTURES::open(const std::string& path, unsigned job_type, PAGERANGE range,
                                                       const ABORTFLAG* abort)
{
    const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s: %s", path.c_str(), std::strerror(errno));
        return nullptr;
    }
    auto pictures = std::make_unique<DECODEDPICTURES>();
    // The decoder splits these words at the blanks: the task, the type of the job, and the first
    // and last page, such as 2 and 5 at the end.
    pictures->decoder_ = KXDECODER::start("pictures " + std::to_string(job_type) + ' ' + std::to_string(range.first) +
                                              ' ' + std::to_string(range.last),
                                          file.get(), abort);
    char is_open = 0;  // and the first page is found
    if (pictures->decoder_ && pictures->decoder_->read(is_open) == 0) return pictures;
    KXNoteFailureCause(FAILURE_OF_DOCUMENT);  // asked for one page after the other, it would fail for ever
    return nullptr;
}

int DECODEDPICTURES::next(PICTURE& picture)
{
    PICTUREHEAD head;
    if (decoder_->read(head) != 0) return -1;
    if (!head.width) return 1;
    const auto refuse = [] {
        KXLOG(LOG_LEVEL_ERROR, "The picture is damaged. Save it again in an image editor");
        return -1;
    };
    if (!isSound(head)) return refuse();
    // isSound has to come first, since it bounds this allocation by LARGEST_ITEM.
    std::vector<std::uint8_t> bytes(head.item_size);
    if (decoder_->read(bytes.data(), bytes.size()) != 0) return -1;
    std::optional<PACKETITEM> item = MakeItemFromPacketData(TYPE_RIPJOBPAGE, bytes);
    RIPJOBPAGE* const page = item ? item->get<TYPE_RIPJOBPAGE>() : nullptr;
    const unsigned colours = head.channels - (head.flags & SCANLINE_ALPHA ? 1 : 0);
    // Plates need one colour for each channel besides alpha, so 6 channels with alpha need 5;
    // other types must bring none.
    if (!page || page->colours.size() != (head.type == SEP_NONE ? colours : 0)) return refuse();
    for (CMYKCOLOUR& colour : page->colours) {
        colour.dotgain_key = {};  // names a stored item, which no file knows
        if (colour.band_type > BAND_NEON_PINK) colour.band_type = BAND_UNKNOWN;
    }

    // black_and_white is believed for a single grey channel alone, because the filter then takes
    // plane 1 for the alpha.
    picture = {.format = {.width = head.width, .bits = head.bits, .channels = head.channels, .flags = head.flags},
               .height = head.height,
               .x_resolution = head.x_resolution,
               .y_resolution = head.y_resolution,
               .black_and_white = head.black_and_white && head.type == SEP_GREY && colours == 1,
               .type = SEPTYPE(head.type),
               .colours = std::move(page->colours),
               .icc_profile = page->icc_profile ? *page->icc_profile : std::vector<unsigned char>()};
    format_ = picture.format;
    return 0;
}

int DECODEDPICTURES::readLine(SCANLINEBUF& to) { return decoder_->read(to.pixels, format_.bytes_per_line()); }
