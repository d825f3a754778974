/*
 * Replaces the step-by-step colour conversion of a scanline by an interpolation table where one
 * pays. ColourSpaceMakeTables first settles whether the table starts from the source channels, and
 * so takes in the profile transform, or only from the device channels. The table is filled by
 * running the ordinary conversion and is filed under a cache key together with a digest of its
 * contents. Only then are the objects it stands in for released, since both the sampling and the
 * digest read them.
 */
#include "kxlib/files/membuf.h"
#include "kxlib/store/store.h"
#include "shared/render/colourspace.h"

#include <algorithm>
#include <functional>

// The versions of the items go in beside their keys, so an item stored under a new version leads
// to another cache key. An item that isn't set, or that the store doesn't find, adds nothing.
std::string calculateCacheKeyForColourSpaceObject(const COLOURSPACEOBJECT& object)
{
    KXMEMBUF key;
    if (object.driver && object.driver->info) key.puts(object.driver->info->file_name);
    key.printf("%x%x%x%x%x%x%.2f%.2f", object.bits, object.profile_channels, object.planes, object.extra_planes, static_cast<unsigned>(object.kcmy),
               static_cast<unsigned>(object.destination_colourspace), object.x_resolution, object.y_resolution);
    const struct { KXKEY_ELEMENT key; unsigned storage_class; } items[] = {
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

// Digest of what a table depends on beside its key: what the items held when they were read, the driver's version, the profiles.
static std::uint64_t contentOf(const COLOURSPACEOBJECT& object, bool from_source)
{
    KXMEMBUF content;
    content.printf("%d %u %u %s ", from_source, static_cast<unsigned>(object.source_colourspace), object.channels,
                   object.driver && object.driver->info ? object.driver->info->version.c_str() : "");
    if (from_source) content.puts(KXCMSContent(*object.transform));
    for (const PAPERPROFILE* profile : {&object.paper_profile, &object.colourspace_paper_profile})
        MakePacketDataFromItem(PACKETITEM::make<TYPE_PAPERPROFILE>(*profile), content);
    for (const void* table : object.channel_luts) {
        // The leading byte tells a missing table from a present one, so the same curve on channel
        // 0 and on channel 1 gives different content.
        content.putc(table != nullptr);
        // A 16-bit curve has 65536 entries of two bytes, 131072 in all; an 8-bit one has 256
        // single bytes.
        if (table) content.append(table, object.bits == 16 ? 131072 : 256);
    }
    if (object.driver_luts_active) content.append(&object.driver_luts, sizeof object.driver_luts);
    return std::hash<std::string_view>{}({reinterpret_cast<const char*>(content.readPtr()), content.readSize()});
}

int ColourSpaceMakeTables(COLOURSPACEOBJECT& object)
{
    const bool only_chart = object.isChartLine(0);
    if (!object.tables_allowed || object.device_spots || object.extra_planes || only_chart) return 0;

    const bool has_chain = object.six_colour || object.driver_seps || object.custom_seps || object.ink_limiter || object.kcmy ||
                           std::any_of(object.channel_luts.begin(), object.channel_luts.end(), [](const void* table) { return table; });
    // Lines of more planes hold plates, or a second set of inks; several tables in a row say more than one could.
    unsigned points = object.transform && !object.plate_renderer && object.source_channels <= 4 ? KXCMSGridPoints(*object.transform) : 0;
    // Without grid points there is no table from the source; nor is there one for a bare
    // transform, with no later steps and grey_as_rgb unset.
    object.tables_from_source = points && (has_chain || object.grey_as_rgb);
    const unsigned inputs = object.tables_from_source ? object.source_channels : object.channels;
    if (!object.tables_from_source) {
        // Only the ink limit is slower than a table. With more than four channels a table is hardly faster, and too coarse for the curves.
        if (!object.ink_limiter || inputs > 4) return 0;
        points = 33;
    }
    // One input needs no coarse grid: with 256 points each 8-bit value has its own.
    if (inputs == 1) points = 256;
    const auto chain = [&object, from_source = object.tables_from_source](const void* from, void* to, unsigned pixels) {
        SCANLINEBUF input, output;
        input.width = output.width = pixels;
        input.bits = output.bits = object.bits;
        input.pixels = static_cast<std::uint8_t*>(const_cast<void*>(from));
        output.pixels = static_cast<std::uint8_t*>(to);
        input.channels = from_source ? object.source_channels : object.channels;
        output.channels = object.planes;
        return from_source ? object.convert(object, input, output, 0) : ColourSpaceDeviceChain(object, input, output, nullptr);
    };
    // The callback works on the live object, so nothing it uses may be released before this call
    // has returned.
    auto tables = TableInterpolatorInit(inputs, object.planes, points, object.bits, chain, calculateCacheKeyForColourSpaceObject(object),
                                        contentOf(object, object.tables_from_source));
    // -1 is kept for a table that was wanted and couldn't be made; the object then still holds its
    // transform and the later steps.
    if (!tables) return -1;
    object.tables = std::move(tables);
    if (object.tables_from_source && object.chart) return 0;    // its lines still go step by step

    // A table from the device channels comes after the transform, which therefore has to stay.
    if (object.tables_from_source) object.transform.reset();
    object.ink_limiter.reset();
    object.custom_seps.reset();
    if (object.six_colour) object.driver->OutputDriverFree6Colour(std::exchange(object.six_colour, nullptr));
    if (object.driver_seps) object.driver->OutputDriverColourSepsFree(std::exchange(object.driver_seps, nullptr));
    return 0;
}
