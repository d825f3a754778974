/*
 * Reads a JPEG through libjpeg, line by line, for whoever draws it. openJpeg hands out the reader;
 * next has to come first, since it reads the head and fills in size, colours, profile and
 * resolution, and readLine then decodes one line a call. The library reports errors through
 * callbacks that store the text in ERRORS and jump back to the latest setjmp, so each function
 * that calls into the decoder sets its own. Warnings that tell of damage take the same way, and
 * fail logs the reason.
 */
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

// The library knows only the base. The callbacks cast its err pointer back to this type, so
// info_.err must point to an ERRORS.
struct ERRORS : jpeg_error_mgr {
    std::jmp_buf back;
    char text[JMSG_LENGTH_MAX] = "";
    std::FILE* file = nullptr;
    bool damaged = false;  // else the library can't read such a picture
};

[[noreturn]] void leave(j_common_ptr info)
{
    auto* errors = static_cast<ERRORS*>(info->err);
    errors->format_message(info, errors->text);
    std::longjmp(errors->back, 1);
}

// Grey or false colours take the place of what a cut or damaged file lacks, so these warnings are failures. If only the
// last mark is missing, the picture is whole, but for one in several scans, whose last ones may be missing too.
void hear(j_common_ptr info, int level)
{
    auto* errors = static_cast<ERRORS*>(info->err);
    const jpeg_decompress_struct& picture = *reinterpret_cast<j_decompress_ptr>(info);
    const bool in_scans = picture.progressive_mode || picture.comps_in_scan < picture.num_components;
    const bool lacks_scans = errors->msg_code == JWRN_JPEG_EOF && in_scans;
    // Warnings have the level -1; from 0 on they are mere traces.
    if (level >= 0 || (!lacks_scans && !tellsOfDamage(*errors))) return;
    // The library reads ahead into a buffer. What is still unread there is taken off to get the
    // place that the decoder has reached.
    const off_t place = ::ftello(errors->file) - off_t(picture.src->bytes_in_buffer);
    if (errors->msg_code == JWRN_EXTRANEOUS_DATA && isJpegFilling(::fileno(errors->file), place, errors->msg_parm.i[0]))
        return;
    errors->damaged = true;
    leave(info);
}

// Nothing with a destructor lives in the functions that the library may leave by a jump.
class JPEGFILE final : public PICTUREFILE {
public:
    explicit JPEGFILE(KXFILE file) : file_(std::move(file))
    {
        // Set before jpeg_create_decompress, which may already report an error.
        info_.err = jpeg_std_error(&errors_);
        errors_.file = file_.get();
        errors_.error_exit = leave;
        errors_.emit_message = hear;
        errors_.output_message = [](j_common_ptr) {};
        jpeg_create_decompress(&info_);
    }
    ~JPEGFILE() override { jpeg_destroy_decompress(&info_); }

    int next(PICTURE& picture) override
    {
        // A JPEG holds one picture, so a second call returns 1 for the end. 0 is a picture and -1
        // a failure.
        if (begun_) return 1;
        begun_ = true;
        unsigned char* profile = nullptr;
        unsigned size = 0;
        if (readHead(&profile, &size) != 0) return fail();
        // The library allocates the profile with malloc and leaves it to the caller to free.
        if (profile) {
            picture.icc_profile.assign(profile, profile + size);
            std::free(profile);
        }
        picture.format = {.width = info_.output_width, .channels = unsigned(info_.output_components)};
        picture.height = info_.output_height;
        picture.type = info_.output_components == 1 ? SEP_GREY : info_.output_components == 4 ? SEP_CMYK : SEP_RGB;
        inverted_ = info_.output_components == 4 && info_.saw_Adobe_marker;
        // Unit 2 is dots per centimetre: 118 become 118 * 2.54 = 299.7 dpi. Unit 0 gives only the
        // shape of a pixel, so it is passed over.
        const double inch = info_.density_unit == 2 ? 2.54 : 1;
        if (info_.saw_JFIF_marker && info_.density_unit && info_.X_density * inch >= LEAST_RESOLUTION) {
            picture.x_resolution = info_.X_density * inch;
            picture.y_resolution = info_.Y_density * inch;
        }
        std::span<const std::uint8_t> noted;  // an editor's resolution, which counts if the file names no other
        for (jpeg_marker_struct* marker = info_.marker_list; marker; marker = marker->next) {
            const std::span<const std::uint8_t> data(marker->data, marker->data_length);
            if (data.size() > 6 && std::memcmp(data.data(), "Exif\0", 6) == 0)
                readCameraNotes(data.subspan(6), picture);
            else if (data.size() > 14 && std::memcmp(data.data(), "Photoshop 3.0", 14) == 0)
                if (const auto block = editorBlock(data.subspan(14), 1005); block.size() >= 12) noted = block;
        }
        // Waits until all markers are seen, since the camera's notes may come after the editor's
        // and go first. The numbers have 16 bits behind the point: 0x00480000 / 65536 = 72.
        if (!picture.x_resolution && !noted.empty()) {
            picture.x_resolution = bigEndian(&noted[0], 4) / 65536.;
            picture.y_resolution = bigEndian(&noted[8], 4) / 65536.;
        }
        return 0;
    }

    int readLine(SCANLINEBUF& to) override
    {
        // Put off until a line is wanted, because for a progressive file this step reads all the
        // scans.
        if (!decoding_) {
            decoding_ = true;
            if (startDecoding() != 0) return fail();
        }
        // Lives here and not in read, which a jump may leave without running destructors.
        SCRATCH scratch;
        JSAMPROW row = scratch.bytes(std::size_t{info_.output_width} * unsigned(info_.output_components));
        if (read(row) != 0) return fail();
        KX_pixelToInterleavedLine(row, to.pixels, info_.output_width, 1, unsigned(info_.output_components), 8);
        if (inverted_) bufNegative(to.pixels, to.pixels, to.bytes_per_line());
        return 0;
    }

private:
    int readHead(unsigned char** profile, unsigned* size)
    {
        if (setjmp(errors_.back)) return -1;
        jpeg_stdio_src(&info_, file_.get());
        // Has to come before the head is read, as the library drops markers that it wasn't told to
        // keep. The profile is put together from the kept ones.
        for (const int marker : {1, 2, 13})  // camera's notes, profile, editor's notes
            jpeg_save_markers(&info_, JPEG_APP0 + marker, 0xFFFF);
        jpeg_read_header(&info_, TRUE);
        jpeg_read_icc_profile(&info_, profile, size);
        if (info_.jpeg_color_space == JCS_YCCK) info_.out_color_space = JCS_CMYK;
        jpeg_calc_output_dimensions(&info_);
        return 0;
    }
    int fail()
    {
        if (errors_.damaged)
            KXLOG(LOG_LEVEL_ERROR, "The picture is damaged in line %u: %s. Send it again", info_.output_scanline,
                  errors_.text);
        else KXLOG(LOG_LEVEL_ERROR, "The picture can't be read: %s. Save it again in an image editor", errors_.text);
        return -1;
    }
    int startDecoding()
    {
        if (setjmp(errors_.back)) return -1;
        jpeg_start_decompress(&info_);
        return 0;
    }
    int read(JSAMPROW row)
    {
        if (setjmp(errors_.back)) return -1;
        if (jpeg_read_scanlines(&info_, &row, 1) != 1) return -1;
        // After the last line, the picture counts as read only if readEnd finds no damage behind
        // it.
        return info_.output_scanline < info_.output_height || readEnd() ? 0 : -1;
    }
    // Damaged data often decode to the last line, only with false colours. What is left of them then tells. A missing
    // end does no harm.
    bool readEnd()
    {
        // A jump gets here with the message that caused it. Only surplus data speak against the
        // picture.
        if (setjmp(errors_.back)) return errors_.msg_code != JWRN_EXTRANEOUS_DATA;
        jpeg_finish_decompress(&info_);
        return true;
    }

    KXFILE file_;
    jpeg_decompress_struct info_{};
    ERRORS errors_{};
    bool begun_ = false, decoding_ = false, inverted_ = false;
};

}  // namespace

std::unique_ptr<PICTUREFILE> openJpeg(const std::string& path)
{
    KXFILE file = KX_fopen(path, "rb");
    if (file) return std::make_unique<JPEGFILE>(std::move(file));
    KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", path.c_str());
    return nullptr;
}
