// A logo as it is printed.

#include "tasks.h"

#include "kxlib/draw/logo.h"
#include "kxlib/draw/picture_size.h"
#include "kxlib/log/log.h"

#include <QFile>
#include <QImageReader>
#include <QTransform>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <istream>
#include <new>

namespace {

// Only formats that hold their own pixels are read: an SVG file can show any other file of this machine.
QImage readPicture(const std::string& path)
{
    QFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::ReadOnly)) return {};
    QImageReader reader(&file);
    const QByteArrayList formats{"png", "jpeg", "tiff", "gif", "bmp", "webp", "ppm", "pgm", "pbm"};
    // format() is asked before read(), so a file of another kind is turned away before its picture
    // is decoded.
    if (formats.contains(reader.format())) return reader.read();
    KXLOG(LOG_LEVEL_ERROR, "The logo is no pixel picture such as PNG or JPEG");
    return {};
}

// That part of the picture at the given size as a whole.
QImage scaledPart(const QImage& picture, QSize size, const QRect& part)
{
    // The call at the end of this function passes the whole as its part, so it ends here and goes
    // no deeper.
    if (part == QRect({}, size))
        return picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
            .convertToFormat(QImage::Format_RGBA8888);  // last, since scaling chooses a format of its own
    const double across = double(size.width()) / picture.width(), down = double(size.height()) / picture.height();
    // Only the pixels under the part are scaled. For 100 pixels scaled to 1000, a part from 255
    // that is 200 wide needs pixels 25 up to 46: rounded down at its start, up at its end.
    const QPoint first(int(part.x() / across), int(part.y() / down));
    const QPoint end(int(std::ceil((part.x() + part.width()) / across)),
                     int(std::ceil((part.y() + part.height()) / down)));
    // In that example pixel 25 begins at 250, so `before` is 5 and the part is cut out of 210
    // scaled columns. max() keeps rounding from making them fewer than the cut needs.
    const QPoint before = part.topLeft() - QPoint(qRound(first.x() * across), qRound(first.y() * down));
    const QSize scaled(std::max(qRound((end.x() - first.x()) * across), before.x() + part.width()),
                       std::max(qRound((end.y() - first.y()) * down), before.y() + part.height()));
    const QImage source = picture.copy(first.x(), first.y(), end.x() - first.x(), end.y() - first.y());
    return scaledPart(source, scaled, {{}, scaled}).copy({before, part.size()});
}

}  // namespace

int decodeLogo(std::istream& words, const std::string& path, OUTPUT& output)
{
    PICTURESIZE wanted;
    double x_resolution = 0, y_resolution = 0;
    bool turned = false, mirrored = false;
    words >> wanted.width >> wanted.height >> x_resolution >> y_resolution >> turned >> mirrored;
    QImage picture = readPicture(path);
    if (picture.isNull()) return -1;
    // Without a resolution in the file, 72 dpi count. 600 pixels at 11811 dots a metre, about 300
    // dpi, are 2 inches.
    const auto inches = [](int pixels, int dots_per_metre) {
        return pixels / (dots_per_metre > 0 ? dots_per_metre * 0.0254 : 72);
    };
    auto [width, height] = resized(
        {inches(picture.width(), picture.dotsPerMeterX()), inches(picture.height(), picture.dotsPerMeterY())}, wanted);
    // Mirroring has to come before the quarter turn to the left: the other way round, the result
    // would stand on its head.
    if (mirrored) picture = picture.mirrored(true, false);
    if (turned) {
        picture = picture.transformed(QTransform().rotate(-90));
        std::swap(width, height);
    }
    // What rounds to nothing still becomes one pixel, and the upper bound keeps the value within
    // an int.
    const auto edge = [](double pixels) { return int(std::clamp(std::round(pixels), 1., 1e9)); };
    const QSize size(edge(width * x_resolution), edge(height * y_resolution));
    const LOGOPART whole{.width = unsigned(size.width()), .height = unsigned(size.height())};
    // The answer names a part of this size, so the size must be flushed before wait() begins.
    output.write(&whole, sizeof whole);
    output.flush();

    LOGOPART part;
    const std::vector<std::uint8_t> answer = output.wait();
    std::memcpy(&part, answer.data(), std::min(answer.size(), sizeof part));
    picture = scaledPart(picture, size, QRect(int(part.x), int(part.y), int(part.width), int(part.height)));
    if (picture.isNull()) throw std::bad_alloc();
    // Each pixel has four bytes in this format, so the lines follow each other in the output
    // without gaps.
    for (int y = 0; y < picture.height(); ++y) output.write(picture.constScanLine(y), std::size_t(picture.width()) * 4);
    output.flush();
    return 0;
}
