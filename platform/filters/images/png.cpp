/*
 * Decodes a PNG file with libpng, line by line. next() reads everything ahead of the pixels
 * through start() and describes the picture, and must come before readLine(), which relies on the
 * format and the number of passes found there. A plain picture is read one row at a time, while an
 * interlaced one is read into memory as a whole at the first line. Errors of libpng jump back into
 * start(), readRow() or readAll(), which turn them into a return value, and the text kept on the
 * way is logged by fail().
 */
#include "picture.h"

#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imagebuf.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <csetjmp>
#include <png.h>
#include <sys/stat.h>

namespace {

class PNGFILE final : public PICTUREFILE {
public:
    explicit PNGFILE(KXFILE file) : file_(std::move(file))
    {
        // libpng keeps `this` for failed(), so the object must stay at its address. Warnings are
        // dropped.
        png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, failed, [](png_structp, png_const_charp) {});
        info_ = png_create_info_struct(png_);
    }
    ~PNGFILE() override { png_destroy_read_struct(&png_, &info_, nullptr); }

    int next(PICTURE& picture) override
    {
        if (begun_) return 1;
        begun_ = true;
        if (start() != 0) {
            // The row size stays 0 until libpng has accepted the head. So a head that it refuses,
            // such as one beyond the size limits, gets the other message.
            if (png_get_rowbytes(png_, info_)) return fail();  // the head is sound
            KXLOG(LOG_LEVEL_ERROR, "The picture can't be read: %s. Save it again in an image editor", text_);
            return -1;
        }
        // start() has updated the info by now, so these values describe the rows as they are
        // delivered: a table of colours counts as RGB, and grey of 1 bit as 8 bits.
        const unsigned channels = png_get_channels(png_, info_);
        const bool alpha = png_get_color_type(png_, info_) & PNG_COLOR_MASK_ALPHA;
        picture.format = {.width = png_get_image_width(png_, info_),
                          .bits = png_get_bit_depth(png_, info_),
                          .channels = channels,
                          .flags = alpha ? 0x80u : 0};
        format_ = picture.format;
        picture.height = png_get_image_height(png_, info_);
        // Alpha doesn't count as a colour: 2 channels with alpha are grey, 4 are RGB.
        picture.type = channels - alpha == 1 ? SEP_GREY : SEP_RGB;
        picture.black_and_white = black_and_white_;
        png_uint_32 x = 0, y = 0;
        int unit = 0;
        // With an unknown unit the two numbers give only the shape of a pixel, and the resolution
        // stays 0. 11811 dots a metre become about 300 dpi.
        if (png_get_pHYs(png_, info_, &x, &y, &unit) && unit == PNG_RESOLUTION_METER) {
            picture.x_resolution = x * 0.0254;
            picture.y_resolution = y * 0.0254;
        }
        png_bytep notes = nullptr;
        png_uint_32 notes_size = 0;
        // This comes after the file's own resolution, with which the notes are compared.
        if (png_get_eXIf_1(png_, info_, &notes_size, &notes)) readCameraNotes({notes, notes_size}, picture);
        png_charp name = nullptr;
        png_bytep profile = nullptr;
        png_uint_32 size = 0;
        int compression = 0;
        // libpng owns the profile and frees it with info_, so it is copied.
        if (png_get_iCCP(png_, info_, &name, &compression, &profile, &size))
            picture.icc_profile.assign(profile, profile + size);
        return 0;
    }

    int readLine(SCANLINEBUF& to) override
    {
        if (passes_ > 1 && !whole_) {
            const unsigned height = png_get_image_height(png_, info_);
            // Asked before memory is taken for the whole picture, since a tiny file can claim a
            // huge size.
            if (!canHoldItsPixels()) {
                std::snprintf(text_, sizeof text_, "the file is too short for its size");
                return fail();
            }
            row_.resize(rowSize());
            whole_ = KX_ImageBufInit(format_, height);
            if (!whole_ || readAll(height) != 0) return fail();
        }
        SCRATCH scratch;
        std::uint8_t* const row = scratch.bytes(rowSize());
        // Either source returns non-zero on failure. line_ moves on only after success, so fail()
        // names the line that was being read.
        if (whole_ ? whole_->getRows(unsigned(line_), 1, row) : readRow(row)) return fail();
        ++line_;
        KX_pixelToInterleavedLine(row, to.pixels, format_.width, 1, format_.channels, format_.bits);
        return 0;
    }

private:
    static void failed(png_structp png, png_const_charp text)
    {
        auto* self = static_cast<PNGFILE*>(png_get_error_ptr(png));
        std::snprintf(self->text_, sizeof self->text_, "%s", text);
        // libpng doesn't allow its error handler to return. The jump needs a setjmp() whose
        // function is still running, which is why each method that reads sets its own.
        std::longjmp(self->back_, 1);
    }
    int fail() const
    {
        KXLOG(LOG_LEVEL_ERROR, "The picture is damaged in line %zu: %s. Send it again", line_, text_);
        return -1;
    }
    std::size_t rowSize() const { return format_.width * format_.bytes_per_pixel(); }
    bool canHoldItsPixels() const
    {
        constexpr std::uint64_t best_compression = 1032;  // of the deflate method
        struct stat status {};
        // 10000 by 10000 pixels of 24 bits are 300,000,000 bytes and need a file of at least
        // 290,697. If the file's size can't be found out, the picture gets the benefit of the
        // doubt.
        return ::fstat(::fileno(file_.get()), &status) != 0 ||
               packed_size_ / best_compression <= std::uint64_t(status.st_size);
    }

    // In one bit, also by a table of colours.
    bool isBlackAndWhite() const
    {
        if (png_get_bit_depth(png_, info_) != 1) return false;
        png_colorp colours = nullptr;
        int count = 0;
        png_get_PLTE(png_, info_, &colours, &count);
        // Without a table the range is empty and the answer true: grey of 1 bit is black and white
        // anyway. A table of white and red fails, as red has unequal parts.
        return std::all_of(colours, colours + count, [](const png_color& colour) {
            return colour.red == colour.green && colour.green == colour.blue && (colour.red == 0 || colour.red == 255);
        });
    }

    int start()
    {
        if (setjmp(back_)) return -1;
        png_init_io(png_, file_.get());
        // The limits must be set before the head is read, as that is when libpng checks them.
        png_set_user_limits(png_, OVIMG_WIDEST, OVIMG_HIGHEST);
        png_read_info(png_, info_);
        // Size and black and white are taken before the conversions below, after which the info
        // would show the expanded depth and channels.
        packed_size_ = std::uint64_t{png_get_image_width(png_, info_)} * png_get_image_height(png_, info_) *
                       png_get_channels(png_, info_) * png_get_bit_depth(png_, info_) / 8;
        black_and_white_ = isBlackAndWhite();
        png_set_expand(png_);
        if (black_and_white_) png_set_rgb_to_gray_fixed(png_, PNG_ERROR_ACTION_NONE, -1, -1);  // a table's colours
        png_set_swap(png_);                                                                    // 16 bits in host order
        // This has to precede the update of the info. It returns 1 for a picture that isn't
        // interlaced.
        passes_ = png_set_interlace_handling(png_);
        png_read_update_info(png_, info_);
        return 0;
    }
    int readRow(png_bytep row)
    {
        if (setjmp(back_)) return -1;
        png_read_row(png_, row, nullptr);
        return 0;
    }
    int readAll(unsigned height)
    {
        if (setjmp(back_)) return -1;
        for (int pass = 0; pass < passes_; ++pass)
            for (unsigned y = 0; y < height; ++y) {
                // A pass brings only some pixels of a row and libpng leaves the others as they
                // are, so the row must hold what earlier passes brought.
                whole_->getRows(y, 1, row_.data());
                png_read_row(png_, row_.data(), nullptr);
                whole_->putRows(y, 1, row_.data());
            }
        return 0;
    }

    KXFILE file_;
    png_structp png_ = nullptr;
    png_infop info_ = nullptr;
    std::jmp_buf back_;
    // This text is logged if whole_ can't be created, as libpng has then reported nothing.
    char text_[120] = "no room for it";
    SCANLINEBUF format_;
    std::unique_ptr<KX_IMAGEBUF> whole_;  // of an interlaced picture, which comes in several passes
    // A member rather than a local of readAll(), where a jump out of libpng would pass over its
    // destructor.
    std::vector<std::uint8_t> row_;
    std::uint64_t packed_size_ = 0;  // bytes of all pixels, as the file has them before compression
    std::size_t line_ = 0;
    int passes_ = 1;
    bool begun_ = false, black_and_white_ = false;
};

}  // namespace

std::unique_ptr<PICTUREFILE> openPng(const std::string& path)
{
    KXFILE file = KX_fopen(path, "rb");
    if (file) return std::make_unique<PNGFILE>(std::move(file));
    KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", path.c_str());
    return nullptr;
}
