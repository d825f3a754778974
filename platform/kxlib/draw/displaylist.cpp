#include "kxlib/draw/displaylist.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <numeric>

struct DISPLAYSOURCE {
    InputFilterObject object;
    void* handle = nullptr;
    decltype(&::InputFilterReadScanline) read = nullptr;
    decltype(&::InputFilterClose) close = nullptr;
    ~DISPLAYSOURCE()
    {
        if (handle)
            close(handle);
    }
};

namespace {

int openItem(DISPLAYLIST& list, DISPLAYITEM& item)
{
    auto source = std::make_shared<DISPLAYSOURCE>();
    source->object.x_resolution = list.x_resolution;
    source->object.y_resolution = list.y_resolution;
    source->read = item.readScanline;
    source->close = item.close;
    source->handle = item.open(item.job, item.pagesetup, nullptr, source->object, list.x_resolution, list.y_resolution);
    if (!source->handle || item.getNextPageInfo(source->handle, item.job, item.pagesetup, source->object, item.page) != 0)
        return -1;
    item.width = item.page.width;
    item.height = item.page.height;
    if (item.page.files.size() == 1 && item.page.files[0].plates.size() == 1)
        item.separation_type = item.page.files[0].plates[0].code;
    item.source = std::move(source);
    return 0;
}

// The line that the item's reader fills.
SCANLINEBUF lineFormat(const RIPJOBPAGE& page)
{
    SCANLINEBUF format;
    format.width = page.width;
    format.bits = page.bits.empty() ? 8 : page.bits[0] < 8 ? 1 : page.bits[0];
    format.colourspace = page.files.empty() ? CS_SEPARATIONS : canonicalServerColourspace(page.files[0]);
    format.fill = fillcharFromColourspace(format.colourspace);
    format.channels = page.bits.empty() ? std::max(1u, NumberofBandsFromColourSpace(format.colourspace))
                    : format.bits == 1 ? std::accumulate(page.bits.begin(), page.bits.end(), 0u)
                                       : unsigned(page.bits.size());
    if (!page.files.empty() && (page.files[0].flags & PAGEFILE_ALPHA)) {
        format.flags |= page.files[0].flags & PAGEFILE_ALPHA_KIND ? 0x180 : 0x80;
        ++format.channels;
    }
    return format;
}

} // namespace

int KXDisplayListInit(DISPLAYLIST& list, const PAPERPROFILE*)
{
    for (DISPLAYITEM& item : list.items)
        if (item.kind == DISPLAYITEM::READER && openItem(list, item) != 0)
            return -1;
    const auto main = std::find_if(list.items.begin(), list.items.end(), [](const DISPLAYITEM& item) { return bool(item.source); });
    if (main == list.items.end())
        return 0;
    list.format = lineFormat(main->page);
    list.height = main->height;
    list.bits_per_plate = main->page.bits;
    list.plates = unsigned(main->page.bits.size());
    if (main->page.x_resolution > 0) {
        list.x_resolution = main->page.x_resolution;
        list.y_resolution = main->page.y_resolution;
    }
    if (list.format.colourspace == CS_SEPARATIONS && !list.keep_plates)
        list.format.colourspace = fundamentalServerColourspace(main->page);
    return 0;
}

int KXDisplayListReadScanline(DISPLAYLIST& list, SCANLINEBUF& to, unsigned line)
{
    const auto main = std::find_if(list.items.begin(), list.items.end(), [](const DISPLAYITEM& item) { return bool(item.source); });
    if (main == list.items.end()) {
        scanlinebufClear(to);
        return 0;
    }
    for (unsigned i = 0; i < to.lines; ++i) {
        SCANLINEBUF one = to.line(i);
        if (const int result = main->source->read(main->source->handle, one, line + i))
            return result;
    }
    return 0;
}
