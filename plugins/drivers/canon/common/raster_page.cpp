/*
 * A page writer joins RASTERROWS, which turns lines into commands, to FRAMEDSTREAM, which frames
 * them for the object's first file. The head enters the stream before any row, and closing flushes
 * the held rows before it ends the stream.
 */
#include "plugins/drivers/canon/common/raster_page.h"

namespace canon {
namespace {

// The trailer belongs to the stream, so it is framed. It also gives `finish` at least one byte for
// a last frame.
constexpr std::string_view raster_trailer = "\x1B*rC"
                                            "\x1B$E"
                                            "\x1B%-12345X";

class WRITER final : public PAGEWRITER {
public:
    WRITER(OutputDriverObject& object, const RASTERPAGE& page)
        : rows_(object, page.layout), stream_(object.files.front().get(), page.framing, page.opening),
          closing_(page.closing)
    {
    }

    int begin(std::string_view head) { return stream_.write(head); }
    int writeLine(OutputDriverObject&, const std::uint8_t* line) override { return rows_.add(line, stream_); }
    int close(OutputDriverObject&) override
    {
        // If the held rows can't be written, the stream isn't finished and the page fails.
        return rows_.flush(stream_) == 0 ? stream_.finish(raster_trailer, closing_) : -1;
    }

private:
    RASTERROWS rows_;
    FRAMEDSTREAM stream_;
    const std::string closing_;
};

}  // namespace

std::unique_ptr<PAGEWRITER> startRasterPage(OutputDriverObject& object, const RASTERPAGE& page)
{
    auto writer = std::make_unique<WRITER>(object, page);
    if (writer->begin(page.head) != 0) return nullptr;
    return writer;
}

}  // namespace canon
