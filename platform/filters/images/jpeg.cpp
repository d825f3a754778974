#include "picture.h"

#include "filters/common/jpeg_damage.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>

namespace {

struct ERRORS : jpeg_error_mgr {
    std::jmp_buf back;
    char text[JMSG_LENGTH_MAX] = "";
};

[[noreturn]] void leave(j_common_ptr info)
{
    auto* errors = static_cast<ERRORS*>(info->err);
    errors->format_message(info, errors->text);
    std::longjmp(errors->back, 1);
}

// Grey or false colours take the place of what a cut or damaged file lacks, so these warnings are failures.
void hear(j_common_ptr info, int level)
{
    if (level < 0 && (info->err->msg_code == JWRN_JPEG_EOF || tellsOfDamage(*info->err))) leave(info);
}

// The orientation as cameras and editors note it in a small TIFF directory, and the resolution unless it is known.
void readCameraNotes(std::span<const std::uint8_t> data, PICTURE& picture)
{
    if (data.size() < 14 || (data[0] != 'I' && data[0] != 'M')) return;
    const auto number = [&](std::size_t at, unsigned count) {
        std::uint32_t value = 0;
        for (unsigned i = 0; i < count && at + count <= data.size(); ++i)
            value |= std::uint32_t{data[at + i]} << 8 * (data[0] == 'I' ? i : count - 1 - i);
        return value;
    };
    double inch = 1, found[2] = {};
    const std::size_t directory = number(4, 4);
    for (unsigned i = 0; i < number(directory, 2) && directory + 2 + 12 * (i + 1) <= data.size(); ++i) {
        const std::size_t entry = directory + 2 + 12 * i, tag = number(entry, 2), place = number(entry + 8, 4);
        if (tag == 0x11A || tag == 0x11B)
            found[tag - 0x11A] = number(place, 4) / double(std::max(1u, number(place + 4, 4)));
        if (tag == 0x112) picture.orientation = number(entry + 8, 2);
        if (tag == 0x128 && number(entry + 8, 2) == 3) inch = 2.54;
    }
    if (found[0] > 0 && !picture.x_resolution) {
        picture.x_resolution = found[0] * inch;
        picture.y_resolution = (found[1] > 0 ? found[1] : found[0]) * inch;
    }
}

// Nothing with a destructor lives in the functions that the library may leave by a jump.
class JPEGFILE final : public PICTUREFILE {
public:
    explicit JPEGFILE(KXFILE file) : file_(std::move(file))
    {
        info_.err = jpeg_std_error(&errors_);
        errors_.error_exit = leave;
        errors_.emit_message = hear;
        errors_.output_message = [](j_common_ptr) {};
        jpeg_create_decompress(&info_);
    }
    ~JPEGFILE() override { jpeg_destroy_decompress(&info_); }

    int next(PICTURE& picture) override
    {
        if (begun_) return 1;
        begun_ = true;
        unsigned char* profile = nullptr;
        unsigned size = 0;
        if (start(&profile, &size) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "The picture can't be read: %s. Save it again in an image editor", errors_.text);
            return -1;
        }
        if (profile) {
            picture.icc_profile.assign(profile, profile + size);
            std::free(profile);
        }
        picture.format = {.width = info_.output_width, .channels = unsigned(info_.output_components)};
        picture.height = info_.output_height;
        picture.type = info_.output_components == 1 ? SEP_GREY : info_.output_components == 4 ? SEP_CMYK : SEP_RGB;
        inverted_ = info_.output_components == 4 && info_.saw_Adobe_marker;
        if (info_.saw_JFIF_marker && info_.density_unit) {
            const double inch = info_.density_unit == 2 ? 2.54 : 1;
            picture.x_resolution = info_.X_density * inch;
            picture.y_resolution = info_.Y_density * inch;
        }
        for (jpeg_marker_struct* marker = info_.marker_list; marker; marker = marker->next) {
            const std::span<const std::uint8_t> data(marker->data, marker->data_length);
            if (data.size() > 6 && std::memcmp(data.data(), "Exif\0", 6) == 0)
                readCameraNotes(data.subspan(6), picture);
            else if (!picture.x_resolution && data.size() > 14 && std::memcmp(data.data(), "Photoshop 3.0", 14) == 0)
                if (const auto block = editorBlock(data.subspan(14), 1005); block.size() >= 12) {
                    picture.x_resolution = bigEndian(&block[0], 4) / 65536.;
                    picture.y_resolution = bigEndian(&block[8], 4) / 65536.;
                }
        }
        return 0;
    }

    int readLine(SCANLINEBUF& to) override
    {
        SCRATCH scratch;
        JSAMPROW row = scratch.bytes(std::size_t{info_.output_width} * unsigned(info_.output_components));
        if (read(row) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "The picture is damaged in line %u: %s. Send it again", info_.output_scanline,
                  errors_.text);
            return -1;
        }
        KX_pixelToInterleavedLine(row, to.pixels, info_.output_width, 1, unsigned(info_.output_components), 8);
        if (inverted_) bufNegative(to.pixels, to.pixels, to.bytes_per_line());
        return 0;
    }

private:
    int start(unsigned char** profile, unsigned* size)
    {
        if (setjmp(errors_.back)) return -1;
        jpeg_stdio_src(&info_, file_.get());
        for (const int marker : {1, 2, 13})  // camera's notes, profile, editor's notes
            jpeg_save_markers(&info_, JPEG_APP0 + marker, 0xFFFF);
        jpeg_read_header(&info_, TRUE);
        jpeg_read_icc_profile(&info_, profile, size);
        if (info_.jpeg_color_space == JCS_YCCK) info_.out_color_space = JCS_CMYK;
        jpeg_calc_output_dimensions(&info_);
        return 0;
    }
    int read(JSAMPROW row)
    {
        if (setjmp(errors_.back)) return -1;
        // A progressive picture is decoded whole here, and not before: its size may yet be refused.
        if (info_.output_scanline == 0) jpeg_start_decompress(&info_);
        if (jpeg_read_scanlines(&info_, &row, 1) != 1) return -1;
        return info_.output_scanline < info_.output_height || readEnd() ? 0 : -1;
    }
    // Damaged data often decode to the last line, only with false colours. What is left of them then tells. A missing
    // end does no harm.
    bool readEnd()
    {
        if (setjmp(errors_.back)) return errors_.msg_code != JWRN_EXTRANEOUS_DATA;
        jpeg_finish_decompress(&info_);
        return true;
    }

    KXFILE file_;
    jpeg_decompress_struct info_{};
    ERRORS errors_{};
    bool begun_ = false, inverted_ = false;
};

}  // namespace

std::unique_ptr<PICTUREFILE> openJpeg(const std::string& path)
{
    KXFILE file = KX_fopen(path, "rb");
    if (file) return std::make_unique<JPEGFILE>(std::move(file));
    KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", path.c_str());
    return nullptr;
}
