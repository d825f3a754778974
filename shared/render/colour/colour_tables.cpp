#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/membuf.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "shared/render/colour/colourspace.h"

#include <algorithm>
#include <functional>

std::string calculateCacheKeyForColourSpaceObject(const COLOURSPACEOBJECT& object)
{
    KXMEMBUF key;
    if (object.driver) key.puts(object.driver->info->file_name);
    key.printf("%x%x%x%x%x%x%.2f%.2f", object.bits, object.profile_channels, object.planes, object.extra_planes,
               static_cast<unsigned>(object.kcmy), static_cast<unsigned>(object.destination_colourspace),
               object.x_resolution, object.y_resolution);
    const struct {
        KXKEY_ELEMENT key;
        unsigned storage_class;
    } items[] = {
        {object.media_key, TYPE_MEDIASETUP},
        {object.driver_options_key, TYPE_USERGUI},
        {object.paper_profile_key, TYPE_PAPERPROFILE},
        {object.first_separation_table_key, TYPE_SEPARATIONTABLE},
        {object.second_separation_table_key, TYPE_SEPARATIONTABLE},
    };
    for (const auto& item : items) {
        if (!item.key.isSet()) continue;
        if (const auto info = KXGetDBFINFO(KXDBFindIdFromKey(item.key, item.storage_class)))
            key.printf("%x%x%llx", info->key.low, info->key.high, static_cast<unsigned long long>(info->version));
    }
    return {reinterpret_cast<const char*>(key.readPtr()), key.readSize()};
}

// Digest of what a table depends on beside its key: the steps that this page takes, what the items held when they were
// read, the driver's version, the profiles.
static std::uint64_t contentOf(const COLOURSPACEOBJECT& object)
{
    KXMEMBUF content;
    for (const bool step : {object.tables_from_source, object.six_colour != nullptr, object.driver_seps != nullptr,
                            object.custom_seps != nullptr, object.ink_limiter != nullptr})
        content.putc(step);
    content.printf("%u %u %s ", static_cast<unsigned>(object.source_colourspace), object.channels,
                   object.driver->info->version.c_str());
    if (object.tables_from_source) content.puts(KXCMSContent(*object.transform));
    for (const PAPERPROFILE* profile : {&object.paper_profile, &object.colourspace_paper_profile})
        MakePacketDataFromItem(PACKETITEM::make<TYPE_PAPERPROFILE>(*profile), content);
    for (const void* table : object.channel_luts) {
        content.putc(table != nullptr);
        if (table) content.append(table, object.bits == 16 ? 65536 * sizeof(std::uint16_t) : 256);
    }
    if (object.driver_luts_active) content.append(&object.driver_luts, sizeof object.driver_luts);
    return std::hash<std::string_view>{}({reinterpret_cast<const char*>(content.readPtr()), content.readSize()});
}

static SCANLINEBUF lineOf(const COLOURSPACEOBJECT& object, const void* pixels, unsigned width, unsigned channels)
{
    return {.width = width,
            .bits = object.bits,
            .channels = channels,
            .pixels = static_cast<std::uint8_t*>(const_cast<void*>(pixels))};
}

// Some drivers lay device spots on the planes of their inks, some only those of special inks or none. A pixel of each
// spot on bare paper tells.
int ColourSpaceFindOwnSpots(COLOURSPACEOBJECT& object, const RENDEROBJECT& stage)
{
    if (!object.device_spots) return 0;
    const bool light = isAdditiveColourspace(object.destination_colourspace);
    const auto inks = scanlinebufAlloc(lineOf(object, nullptr, 1, object.planes + object.extra_planes));
    const std::vector<std::uint16_t> paper(object.channels, light ? 0xFFFF : 0);
    for (unsigned spot = 0; spot < object.device_spots; ++spot) {
        std::vector<std::uint8_t> solid(std::size_t{object.device_spots} * object.bits / 8);
        std::fill_n(solid.begin() + spot * object.bits / 8, object.bits / 8, std::uint8_t{255});
        if (ColourSpaceDeviceChain(object, lineOf(object, paper.data(), 1, object.channels), *inks, solid.data()))
            return -1;
        const std::vector<PAPERPROFILEBAND>& bands = stage.paper_profile->bands;
        const CMYKCOLOUR& colour = stage.device_spots[spot];
        if (!std::ranges::count(bands, colour.band_type, &PAPERPROFILEBAND::band_type))
            KXLOG(LOG_LEVEL_WARNING, "The printer has no %s ink in this mode. The colour \"%s\" is left out",
                  KXBandTypeToColour(colour.band_type).value_or(colour).name.c_str(), colour.name.c_str());
        for (unsigned plane = light ? object.channels : 0; plane < std::min<std::size_t>(bands.size(), inks->channels);
             ++plane)
            if (bands[plane].band_type == colour.band_type && !*inks->plane(plane))
                object.own_spots.push_back({plane, spot});
    }
    return 0;
}

// White or varnish that a driver lays wherever there is ink begins at once with the faintest tint. A table would fade
// it in.
static bool makesSpecialInks(const COLOURSPACEOBJECT& object)
{
    if (!object.driver_seps) return false;
    const auto inks = scanlinebufAlloc(lineOf(object, nullptr, 1, object.planes));
    const std::vector<std::uint16_t> half_tones(object.channels, 0x8080);
    if (ColourSpaceDeviceChain(object, lineOf(object, half_tones.data(), 1, object.channels), *inks, nullptr))
        return true;
    for (unsigned i = 0; i < object.planes; ++i) {
        const bool printed = inks->plane(i)[inks->bytes_per_sample() - 1] != 0;
        if (printed && object.paper_profile.bands[i].flags & PAPERBAND_SPECIAL) return true;
    }
    return false;
}

// Points an axis of one table from the source to the inks; 0: the line takes its steps one by one.
static unsigned pointsFromSource(const COLOURSPACEOBJECT& object)
{
    const bool only_transform = object.transform && !object.plate_renderer && !hasSecondSet(object.source_colourspace);
    const bool has_chain = object.separates() || object.ink_limiter || object.kcmy || object.hasCurves();
    return only_transform && (has_chain || object.grey_as_rgb) ? KXCMSGridPoints(*object.transform) : 0;
}

// The same for the device chain alone. Of its steps only the ink limit is slower than a table; with more than four
// channels a table is hardly faster, and too coarse for the curves.
static unsigned pointsOfDeviceChain(const COLOURSPACEOBJECT& object)
{
    return object.ink_limiter && object.channels <= 4 ? 33 : 0;
}

int ColourSpaceMakeTables(COLOURSPACEOBJECT& object)
{
    const bool only_chart = object.isChartLine(0);
    if (!object.tables_allowed || object.device_spots || object.extra_planes || only_chart || makesSpecialInks(object))
        return 0;

    const bool from_source = object.tables_from_source = pointsFromSource(object) != 0;
    const unsigned inputs = from_source ? object.source_channels : object.channels;
    const unsigned points = from_source ? pointsFromSource(object) : pointsOfDeviceChain(object);
    if (!points) return 0;

    const auto chain = [&](const void* from, void* to, unsigned pixels) {
        const SCANLINEBUF input = lineOf(object, from, pixels, inputs);
        SCANLINEBUF output = lineOf(object, to, pixels, object.planes);
        return from_source ? object.convert(object, input, output, 0)
                           : ColourSpaceDeviceChain(object, input, output, nullptr);
    };
    object.tables = TableInterpolatorInit(inputs, object.planes, inputs == 1 ? 256 : points, object.bits, chain,
                                          calculateCacheKeyForColourSpaceObject(object), contentOf(object));
    if (!object.tables) return -1;
    if (from_source && object.chart) return 0;  // its lines still go step by step
    if (from_source) object.transform.reset();
    object.dropDeviceChain();
    return 0;
}
