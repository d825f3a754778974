/*
 * Writes and reads imaged page files a line at a time, through a handle that holds either a writer
 * or a reader. OVIMG_Create lays out the levels and writes a first directory; lines must then
 * arrive from the top without gaps, and OVIMG_Close flushes them and writes the last directory.
 * OVIMG_Open gives a handle for reading, where lines may be asked for in any order and are
 * converted if the caller's format differs. Failures come back as nullptr or -1.
 */
#include "kxlib/raster/ovimg.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/ovimg_reader.h"
#include "kxlib/raster/ovimg_writer.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>

// The order of the members matters: lines is built from the file and from the directory's own
// levels and header, so both must exist before it. The levels parameter has been moved from by
// then.
struct PAGEWRITER {
    PAGEWRITER(const std::string& path, const OVIMGHEADER& header, std::vector<OVIMGLEVEL> levels)
        : file(path, OVIMGFILE::CREATE), directory{header, {}, std::move(levels)},
          lines(file, directory.levels, directory.header)
    {
    }
    OVIMGFILE file;
    OVIMGDIRECTORY directory;
    OVIMGWRITER lines;
};

class OVIMG {  // one of the two
public:
    std::unique_ptr<PAGEWRITER> writer;
    std::unique_ptr<OVIMGREADER> reader;
};

// Defined here, where the class is complete, so that code knowing just its name can own an image
// through unique_ptr.
void std::default_delete<OVIMG>::operator()(OVIMG* image) const { delete image; }

SERVER_COLOURSPACE colourspaceFromOVIMGImagetype(OVIMGTYPE type)
{
    switch (type) {
    case OVIMG_TYPE_GREY: return CS_GREY;
    case OVIMG_TYPE_RGB: return CS_RGB;
    case OVIMG_TYPE_CMYK: return CS_CMYK;
    case OVIMG_TYPE_SIX_COLOUR: return CS_SIX_COLOUR;
    case OVIMG_TYPE_HEXACHROME: return CS_HEXACHROME;
    case OVIMG_TYPE_CMYKRGB: return CS_CMYKRGB;
    case OVIMG_TYPE_LAB: return CS_LAB;
    case OVIMG_TYPE_BLACK: return CS_BLACK;
    case OVIMG_TYPE_NCOLOUR: return CS_RGB_SEPARATIONS;
    default: return CS_SEPARATIONS;
    }
}

SCANLINEBUF OVIMG_Format(const OVIMGHEADER& header)
{
    const SERVER_COLOURSPACE colourspace = colourspaceFromOVIMGImagetype(header.image_type);
    // The pixels aren't set, so the caller has to supply them. Images with plate bits get a fill
    // of 0 instead of the one for their colour space.
    return {.width = header.width,
            .bits = header.bits,
            .channels = OVIMG_Planes(header),
            .fill = header.plate_bits.empty() ? fillcharFromColourspace(colourspace) : 0U,
            .flags = header.alpha_flags,
            .colourspace = colourspace};
}

OVIMGHEADER ovimgHeader(const KXJOB& job, const std::string& software, unsigned width, unsigned height,
                        double x_resolution, double y_resolution, bool preview)
{
    const IMAGINGSETTINGS settings = imagingSettings();
    // A compression setting of 0 wins over the preview choice. Image type, bits and planes aren't
    // filled in here and keep their defaults.
    const bool quick = settings.compression == 0;
    return {.width = width,
            .height = height,
            .compression = quick     ? OVIMG_COMPRESS_QUICK
                           : preview ? OVIMG_COMPRESS_PREVIEW
                                     : OVIMG_COMPRESS_NORMAL,
            .x_resolution = x_resolution,
            .y_resolution = y_resolution,
            .software = software,
            .document_name = job.name,
            .publication = preview ? "" : job.publication_name,
            .section = preview ? "" : job.section_name,
            .tiled = !preview,
            .mipmaps = !preview && settings.mipmaps};
}

std::unique_ptr<OVIMG> OVIMG_Create(const std::string& path, const OVIMGHEADER& header)
{
    const char* fault = ovimgFault(header);
    // The size is worked out only for a header without fault, so an empty level means either a
    // fault or a page too large.
    auto level = fault ? std::nullopt : ovimgLevel(header.width, header.height, header);
    if (!level) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot create imaged page %s: %s", path.c_str(), fault ? fault : "it is too large");
        return nullptr;
    }
    std::vector<OVIMGLEVEL> levels = header.mipmaps ? ovimgSmallerLevels(header) : std::vector<OVIMGLEVEL>();
    // The full size must come first, as OVIMG_WriteScanlineSB takes the next line due from
    // levels[0].
    levels.insert(levels.begin(), std::move(*level));
    auto image = std::make_unique<OVIMG>();
    image->writer = std::make_unique<PAGEWRITER>(path, header, std::move(levels));
    if (!image->writer->file.good() || image->writer->file.writeDirectory(image->writer->directory, false) != 0)
        return nullptr;
    return image;
}

const OVIMGHEADER& OVIMG_Header(const OVIMG& image)
{
    return image.writer ? image.writer->directory.header : image.reader->header();
}

int OVIMG_WriteScanlineSB(OVIMG& image, const SCANLINEBUF& lines, unsigned line)
{
    if (!image.writer) return -1;
    const OVIMGHEADER& header = image.writer->directory.header;
    const unsigned next = image.writer->directory.levels[0].lines;
    // Lines are accepted only in the header's format and exactly where the last ones ended. With a
    // height of 100 and 96 lines written, four more fit and five are refused.
    if (lines.width != header.width || lines.bits != header.bits || lines.channels != OVIMG_Planes(header) ||
        line != next || lines.lines > header.height - next) {
        KXLOG(LOG_LEVEL_ERROR, "Imaged page %s: line %u of %u pixels, %u planes and %u bits doesn't fit",
              image.writer->file.path().c_str(), line, lines.width, lines.channels, lines.bits);
        return -1;
    }
    if (!image.writer->file.good()) return -1;
    image.writer->lines.write(lines.pixels, lines.lines);
    return 0;
}

int OVIMG_WriteScanline(OVIMG& image, const void* samples, unsigned line)
{
    // No size comes with the samples, so they must hold a whole line in the header's format. The
    // cast is needed because SCANLINEBUF takes a pointer to changeable bytes.
    SCANLINEBUF one = OVIMG_Format(OVIMG_Header(image));
    one.pixels = static_cast<std::uint8_t*>(const_cast<void*>(samples));
    return OVIMG_WriteScanlineSB(image, one, line);
}

int OVIMG_Flush(OVIMG& image)
{
    if (!image.writer) return -1;
    // Lines go out before the directory, so that it is written with the levels as they stand after
    // them. The image stays open for more.
    image.writer->lines.flush();
    return image.writer->file.good() ? image.writer->file.writeDirectory(image.writer->directory, false) : -1;
}

int OVIMG_Close(std::unique_ptr<OVIMG> image)
{
    // The image is taken over and gone afterwards, whatever the result. Closing one opened for
    // reading gives 0.
    if (!image) return -1;
    if (!image->writer) return 0;
    PAGEWRITER& writer = *image->writer;
    writer.lines.flush();
    if (writer.file.good()) writer.file.writeDirectory(writer.directory, true);
    return writer.file.close();
}

std::unique_ptr<OVIMG> OVIMG_Open(const std::string& path, unsigned smallest_width)
{
    auto image = std::make_unique<OVIMG>();
    image->reader = std::make_unique<OVIMGREADER>(path, smallest_width);
    return image->reader->good() ? std::move(image) : nullptr;
}

int OVIMG_ReadScanlineSB(OVIMG& image, SCANLINEBUF& to, unsigned line)
{
    if (!image.reader || line >= image.reader->header().height) return -1;
    SCANLINEBUF own = OVIMG_Format(image.reader->header());
    // Lines of the same width, bits and channels are read straight into the caller's memory.
    // Others pass through one scratch line and are converted by scanlinebufCopy.
    const bool alike = to.width == own.width && to.bits == own.bits && to.channels == own.channels;
    SCRATCH scratch;
    if (!alike) own.pixels = scratch.bytes(own.bytes_per_line());
    int result = 0;
    for (unsigned i = 0; i < std::min(to.lines, image.reader->header().height - line); ++i) {
        SCANLINEBUF target = to.line(i);
        if (image.reader->readLine(line + i, alike ? target.pixels : own.pixels) != 0) result = -1;
        if (!alike && scanlinebufCopy(target, own, line + i) != 0) return -1;
    }
    return result;
}

int OVIMG_ReadScanline(OVIMG& image, void* to, unsigned line)
{
    if (!image.reader || line >= image.reader->header().height) return -1;
    // The target needs room for a whole line in the file's own format, as nothing is converted
    // here.
    return image.reader->readLine(line, static_cast<std::uint8_t*>(to));
}

bool OVIMG_PlaneIsBlank(const OVIMG& image, unsigned plane, unsigned line, bool negative)
{
    // False also covers images being written and planes or lines out of range, so it doesn't prove
    // that there is ink.
    return image.reader && line < image.reader->header().height && plane < OVIMG_Planes(image.reader->header()) &&
           image.reader->planeIsBlank(plane, line, negative);
}
