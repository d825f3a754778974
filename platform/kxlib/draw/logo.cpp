#include "kxlib/draw/logo.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/transform.h"
#include "kxlib/draw/picture_size.h"
#include "kxlib/files/allowed.h"
#include "kxlib/files/held_path.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/system/start.h"

#include <QFile>
#include <QImage>
#include <QImageReader>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr const char* SMALLER = "Choose a smaller logo";

std::uint64_t pixelsOf(const QSize& size) { return std::uint64_t(size.width()) * std::uint64_t(size.height()); }

// Only formats that hold their own pixels are read: an SVG file can show any other file of this machine. The reader
// gets an open file, since it would try further endings on a name.
QImage readPicture(const std::string& path, PICTUREMEMORY& memory, const ABORTFLAG* abort)
{
    const HELDPATH held(allowedPath(path));
    std::error_code error;
    if (!std::filesystem::is_regular_file(held.path(), error) || allowedPath(held.real()).empty()) return {};
    QFile file(QString::fromStdString(held.path()));
    if (!file.open(QIODevice::ReadOnly)) return {};
    QImageReader reader(&file);
    const QByteArrayList formats{"png", "jpeg", "tiff", "gif", "bmp", "webp", "ppm", "pgm", "pbm"};
    if (formats.contains(reader.format())) {
        constexpr unsigned decoded = 16;  // bytes of a pixel at most, while a progressive JPEG is read
        const QSize size = reader.size();
        return size.isValid() && memory.take(decoded * pixelsOf(size), SMALLER, abort) ? reader.read() : QImage();
    }
    KXLOG(LOG_LEVEL_ERROR, "%s is no pixel picture such as PNG or JPEG", path.c_str());
    return {};
}

}  // namespace

std::unique_ptr<LOGOPICTURE> LOGOPICTURE::load(const LOGO& logo, const ICCFILE& rgb_profile,
                                               const std::string& cmyk_profile, const SCANLINEBUF& page,
                                               double x_resolution, double y_resolution, bool turned, bool mirrored,
                                               const ABORTFLAG* abort)
{
    auto result = std::make_unique<LOGOPICTURE>();
    QImage picture = readPicture(logo.path, result->memory_, abort);
    if (picture.isNull() || page.bits < 8) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot place the logo %s", logo.path.c_str());
        return nullptr;
    }
    const auto inches = [](int pixels, int dots_per_metre) {
        return pixels / (dots_per_metre > 0 ? dots_per_metre * 0.0254 : 72);
    };
    const PICTURESIZE own{inches(picture.width(), picture.dotsPerMeterX()),
                          inches(picture.height(), picture.dotsPerMeterY())};
    auto [width, height] = resized(own, {logo.width, logo.height});
    if (mirrored) picture = picture.mirrored(true, false);
    if (turned) {
        picture = picture.transformed(QTransform().rotate(90));
        std::swap(width, height);
    }
    const auto edge = [](double pixels) { return int(std::clamp(std::round(pixels), 1., 1e9)); };
    const QSize size(edge(width * x_resolution), edge(height * y_resolution));
    // Its own pixels, those of the page and their colours.
    if (!result->memory_.take(4 * pixelsOf(picture.size()) + (4 + 5) * pixelsOf(size), SMALLER, abort)) return nullptr;
    picture = picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                  .convertToFormat(QImage::Format_RGBA8888);  // last, since scaling chooses a format of its own
    const bool ink = page.colourspace != CS_RGB && page.colourspace != CS_GREY && page.colourspace != CS_BLACK &&
                     page.colourspace != CS_RGB_SEPARATIONS;
    const unsigned colours = page.colourspace == CS_GREY || page.colourspace == CS_BLACK ? 1 : ink ? 4 : 3;
    result->line_ = {.width = unsigned(picture.width()),
                     .channels = colours + 1,
                     .flags = SCANLINE_ALPHA,
                     .lines = unsigned(picture.height())};
    result->pixels_.resize(result->line_.bytes_per_line() * result->line_.lines);
    result->line_.pixels = result->pixels_.data();
    std::unique_ptr<KXCMS> transform;
    if (ink) {
        const SERVERVARIABLES& server = *KXGetVariables();
        const std::string chosen = iccPath(rgb_profile);
        const bool usable = ICCColourspaceFromFile(chosen) == ICC_RGB;
        transform =
            KXCMSInit({.source = ICC_RGB,
                       .destination = ICC_CMYK,
                       .source_profile = usable ? chosen : server.icc_monitor_dir + "/" + server.monitor_profile,
                       .destination_profile = cmyk_profile});
        if (!transform) return nullptr;
    }
    SCRATCH scratch;
    std::uint8_t* const rgb = scratch.bytes(std::size_t{result->line_.width} * 3);
    for (unsigned y = 0; y < result->line_.lines; ++y) {
        const SCANLINEBUF line = result->line_.line(y);
        const std::uint8_t* const row = picture.constScanLine(int(y));
        const unsigned width = line.width;
        for (unsigned x = 0; x < width; ++x) {
            for (unsigned c = 0; c < 3; ++c) rgb[c * width + x] = row[4 * x + c];
            line.plane(colours)[x] = row[4 * x + 3];
        }
        if (ink) KXCMSConvert(*transform, rgb, line.pixels, width);
        else if (colours == 3) std::memcpy(line.pixels, rgb, std::size_t{width} * 3);
        else
            for (unsigned x = 0; x < width; ++x) {
                const unsigned light = (rgb[x] * 77 + rgb[width + x] * 151 + rgb[2 * width + x] * 28) >> 8;
                line.pixels[x] = std::uint8_t(page.colourspace == CS_BLACK ? 255 - light : light);
            }
    }
    result->memory_.shrink(result->pixels_.size());
    return result;
}

void LOGOPICTURE::paint(SCANLINEBUF& lines, unsigned x, unsigned first, unsigned left) const
{
    const unsigned colours = line_.channels - 1, width = std::min(line_.width - left, lines.width - x);
    for (unsigned i = 0; i < lines.lines; ++i) {
        const SCANLINEBUF to = lines.line(i), from = line_.line(first + i);
        const std::uint8_t* const alpha = from.plane(colours) + left;
        for (unsigned plane = 0; plane < to.channels; ++plane) {
            const bool opaque = scanlinebufHaveAlpha(to) && plane + 1 == to.channels;  // the page's own alpha
            // no ink in further planes
            const std::uint8_t* const colour = plane < colours ? from.plane(plane) + left : nullptr;
            const auto blend = [&](auto* samples, unsigned full) {
                for (unsigned p = 0; p < width; ++p) {
                    const unsigned value = opaque ? full : colour ? colour[p] * (full / 255) : 0;
                    samples[p] = std::remove_reference_t<decltype(samples[p])>(
                        (std::uint64_t{value} * alpha[p] + std::uint64_t{samples[p]} * (255 - alpha[p]) + 127) / 255);
                }
            };
            if (to.bits == 16) blend(reinterpret_cast<std::uint16_t*>(to.plane(plane)) + x, 65535);
            else blend(to.plane(plane) + x, 255);
        }
    }
}
