/*
 * Converts one line of a page from its source planes to the planes of its printer:
 * ColourSpaceConvertToLight serves grey, black and RGB output, ColourSpaceConvertToInks the inks.
 * Both choose a route for the line: tables that replace the single steps, a line of the
 * calibration chart, a plate renderer, a profile transform or a plain copy. Unless tables finish
 * the line, the result goes on to ColourSpaceDeviceChain, which applies curves or separations,
 * prints own spots over the planes and limits the ink last. Lines are planar, one whole plane
 * behind the other, and a result other than 0 means failure.
 */
#include "kxlib/colour/lut.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "shared/render/colour/colourspace.h"

#include <algorithm>
#include <cstring>

namespace {

// What is done to a line in memory of the thread's own; the input stays as it is, since other stages look at it.
SCANLINEBUF workLine(SCRATCH& scratch, const COLOURSPACEOBJECT& object, const SCANLINEBUF& output, unsigned channels)
{
    SCANLINEBUF line;
    line.width = output.width;
    line.bits = object.bits;
    line.channels = channels;
    // The byte count follows from the width, bits and channels set above, so it is asked for last.
    // The memory belongs to `scratch`, which has to outlive the line, and it isn't cleared here.
    line.pixels = scratch.bytes(line.bytes_per_line());
    return line;
}

// Copies the planes that both have; what `to` has beyond them is empty.
void copyPlanes(const SCANLINEBUF& to, const SCANLINEBUF& from, unsigned planes)
{
    // Both lines need planes of the same size, since that of `to` measures both. With 4 planes
    // given and 6 in `to`, four are copied and the last two become zero; with more given than `to`
    // holds, the surplus is left behind.
    const std::size_t bytes = std::min(planes, to.channels) * to.bytes_per_plane_line();
    std::memcpy(to.pixels, from.pixels, bytes);
    std::memset(to.pixels + bytes, 0, to.bytes_per_line() - bytes);
}

// Needs a transform and a line inside the chart. The caller fills `to` beforehand, because the
// chart may be narrower than the page.
int chartLine(const COLOURSPACEOBJECT& object, const SCANLINEBUF& to, unsigned line)
{
    const unsigned width = object.chart->width();
    SCRATCH scratch;
    auto* const lab = reinterpret_cast<unsigned*>(scratch.bytes(std::size_t{width} * 3 * sizeof(unsigned)));
    object.chart->readLine(lab, line - object.chart_first_line);
    return KXCMSLabToLine(*object.transform, lab, width, to.pixels, to.width);
}

// Profiles of grey lines speak of light: black ink is turned round for them.
int profiledLine(const COLOURSPACEOBJECT& object, const SCANLINEBUF& from, const SCANLINEBUF& to)
{
    const bool black = object.source_colourspace == CS_BLACK;
    // Other colours go to the transform straight from the input, without a copy.
    if (!black && !object.grey_as_rgb) return KXCMSConvert(*object.transform, from.pixels, to.pixels, to.width);
    SCRATCH scratch;
    const SCANLINEBUF grey = workLine(scratch, object, to, object.grey_as_rgb ? 3 : 1);
    // For an RGB profile the one grey plane is repeated three times, so that red, green and blue
    // are equal. Black is turned on the way: 200 of 255 as ink becomes 55 as light.
    for (unsigned i = 0; i < grey.channels; ++i)
        if (black) bufNegative(from.pixels, grey.plane(i), grey.bytes_per_plane_line());
        else std::memcpy(grey.plane(i), from.pixels, grey.bytes_per_plane_line());
    return KXCMSConvert(*object.transform, grey.pixels, to.pixels, to.width);
}

// The weights add up to 1024, so white stays white: 255 * 1024 / 1024 = 255. Pure green gives 601
// * 255 / 1024 = 149, rounded down. With 16 bits the largest sum is 65535 * 1024, which still fits
// 32 bits.
template <class Sample> void greyOfRgb(const SCANLINEBUF& rgb, void* to)
{
    const auto* const r = reinterpret_cast<const Sample*>(rgb.pixels);
    // Planes follow each other without padding, so a plane is exactly `width` samples long.
    const Sample *const g = r + rgb.width, *const b = g + rgb.width;
    Sample* const grey = static_cast<Sample*>(to);
    for (unsigned x = 0; x < rgb.width; ++x)
        grey[x] = static_cast<Sample>((306u * r[x] + 601u * g[x] + 117u * b[x]) / 1024);
}

// Between grey, black and RGB without a profile. Whatever else comes has the planes already.
void plainLine(const COLOURSPACEOBJECT& object, const SCANLINEBUF& from, const SCANLINEBUF& to)
{
    const SERVER_COLOURSPACE source = object.source_colourspace, destination = object.destination_colourspace;
    const std::size_t plane = to.bytes_per_plane_line();
    // RGB to RGB isn't caught here and ends in the plain copy below.
    if (source == CS_RGB && destination != CS_RGB) {
        object.bits == 16 ? greyOfRgb<std::uint16_t>(from, to.pixels) : greyOfRgb<std::uint8_t>(from, to.pixels);
        if (destination == CS_BLACK) bufNegative(to.pixels, to.pixels, plane);
    } else if (source == CS_BLACK || source == CS_GREY) {
        // The one source plane fills each plane of the output, three of them for RGB. It is turned
        // if just one side counts ink: black to grey is, black to black isn't.
        for (unsigned i = 0; i < to.channels; ++i)
            if ((source == CS_BLACK) != (destination == CS_BLACK)) bufNegative(from.pixels, to.plane(i), plane);
            else std::memcpy(to.plane(i), from.pixels, plane);
    } else {
        copyPlanes(to, from, object.source_channels);
    }
}

int paintPlates(const COLOURSPACEOBJECT& object, const std::uint8_t* plates, const SCANLINEBUF& colours)
{
    // The plates are measured with the plane size of `colours`, so both need the same width and
    // bits.
    const std::size_t plane = colours.bytes_per_plane_line();
    return KX_PlatesRendererPaint(*object.plate_renderer, object.destination_colourspace, colours.pixels, plane, plates,
                                  plane, colours.width);
}

// Behind four planes of CMYK a line may hold a second set of colours, ready for the printer.
void mergeSecondSet(const COLOURSPACEOBJECT& object, const SCANLINEBUF& input, const SCANLINEBUF& colours)
{
    // Coatings are left out of the count because the second set brings no planes for them. With
    // six profiled inks the second set is planes 4 to 9 of the input; of CMYK and CMYK it is
    // planes 4 to 7.
    const unsigned profiled = object.channels - static_cast<unsigned>(object.coatings.size()), pixels = colours.width;
    const unsigned channels = object.source_colourspace == CS_CMYK_AND_CMYK ? 4 : profiled;
    const std::uint8_t* const second = input.pixels + 4 * colours.bytes_per_plane_line();
    SCRATCH scratch;
    std::uint8_t *first_mask = nullptr, *second_mask = nullptr;
    // it prints the tint of another paper
    if (object.transform && object.icc_intent == 3 && !object.merge_without_masks) {
        first_mask = scratch.bytes(pixels);
        second_mask = scratch.bytes(pixels);
        KXCalculateAlphaChannel(input.pixels, first_mask, 4, pixels, object.bits);
        KXCalculateAlphaChannel(second, second_mask, channels, pixels, object.bits);
    }
    mergeSubtractiveBuffersUsingMasks(colours.pixels, second, first_mask, second_mask, pixels, object.bits, channels,
                                      colours.bytes_per_plane_line());
}

// The profile's channels move to the planes of their inks, and the other planes are emptied.
void leaveOutCoatings(const COLOURSPACEOBJECT& object, const SCANLINEBUF& colours)
{
    // The coatings have to be in rising order, so that each index is already the final plane. With
    // six planes and coatings 1 and 4, channels 0 1 2 3 end up in planes 0 2 3 5. This writes into
    // `colours`, so a line with coatings must be a work line and not the input.
    const std::size_t plane = colours.bytes_per_plane_line();
    for (const unsigned coating : object.coatings) {
        std::memmove(colours.plane(coating + 1), colours.plane(coating), (colours.channels - coating - 1) * plane);
        std::memset(colours.plane(coating), 0, plane);
    }
}

// The planes of the page's device spots, which stand last in a line; null: it has none.
const std::uint8_t* deviceSpots(const COLOURSPACEOBJECT& object, const SCANLINEBUF& input, SCRATCH& scratch)
{
    if (!object.device_spots) return nullptr;
    const std::size_t plane = input.bytes_per_plane_line();
    // With 7 source channels, 2 of them device spots, the spots begin at plane 5.
    const std::uint8_t* const spots = input.plane(object.source_channels - object.device_spots);
    // Without any curve the result points into the input itself. Otherwise it points into
    // `scratch`, which the caller has to keep until the spots are printed, and `spot_luts` needs
    // an entry for each spot.
    if (std::none_of(object.spot_luts.begin(), object.spot_luts.end(), [](const void* table) { return table; }))
        return spots;
    std::uint8_t* const changed = scratch.bytes(object.device_spots * plane);
    for (unsigned i = 0; i < object.device_spots; ++i)
        applyLUT(spots + i * plane, changed + i * plane, input.width, object.spot_luts[i], object.bits);
    return changed;
}

// The driver makes six inks of CMYK, with 8 bits; its tables follow the inks, also where black comes first.
int sixColours(const COLOURSPACEOBJECT& object, SCANLINEBUF colours, SCANLINEBUF output)
{
    // The line is brought down to 8 bits for the driver and its inks are brought back up. No
    // driver tables are applied here, since mergeDriverTables turns down a driver with tables at
    // this depth.
    if (object.bits == 16) {
        SCRATCH scratch;
        SCANLINEBUF cmyk = colours, inks = output;
        cmyk.bits = inks.bits = 8;
        inks.channels = output.channels = 6;
        cmyk.pixels = scratch.bytes(cmyk.bytes_per_line());
        inks.pixels = scratch.bytes(inks.bytes_per_line());
        return scanlinebufCopy(cmyk, colours) ||
                       object.driver->OutputDriverConvert6Colour(object.six_colour, cmyk.pixels, inks.pixels,
                                                                 inks.width) ||
                       scanlinebufCopy(output, inks)
                   ? -1
                   : 0;
    }
    if (object.driver->OutputDriverConvert6Colour(object.six_colour, colours.pixels, output.pixels, output.width))
        return -1;
    // Table numbers for planes in the order black, cyan, magenta, yellow: plane 0 holds black and
    // takes table 3, plane 1 takes table 0.
    constexpr unsigned black_first[] = {3, 0, 1, 2, 4, 5};
    for (unsigned i = 0; object.driver_luts_active && i < 6; ++i)
        applyLUT(output.plane(i), output.plane(i), output.width,
                 object.driver_luts[object.kcmy ? black_first[i] : i].data(), 8);
    return 0;
}

// Each channel through its curve into its plane.
void throughCurves(const COLOURSPACEOBJECT& object, const SCANLINEBUF& from, const SCANLINEBUF& to, bool black_first)
{
    for (unsigned i = 0; i < to.channels; ++i) {
        // Black first moves channel 3 to plane 0 and channels 0 to 2 one plane on; from the fifth
        // channel on, all keep their place. A curve belongs to the channel, not to the plane. The
        // two lines must not share memory then, or a plane would be overwritten before it is read.
        const unsigned place = black_first && i < 4 && to.channels >= 4 ? (i + 1) % 4 : i;
        applyLUT(from.plane(i), to.plane(place), to.width,
                 i < object.channel_luts.size() ? object.channel_luts[i] : nullptr, object.bits);
    }
}

// The printer has a plane for each channel; further ones stay empty.
void printChannels(const COLOURSPACEOBJECT& object, const SCANLINEBUF& colours, SCANLINEBUF output)
{
    // With 4 channels, 6 planes and 1 extra plane, four planes are written and the last three
    // emptied.
    output.channels = std::min(colours.channels, object.planes);
    throughCurves(object, colours, output, object.kcmy);
    std::memset(output.plane(output.channels), 0,
                (object.planes + object.extra_planes - output.channels) * output.bytes_per_plane_line());
}

int separate(const COLOURSPACEOBJECT& object, const SCANLINEBUF& colours, const SCANLINEBUF& output,
             const std::uint8_t* spots)
{
    // the other separations take CMYK and place black themselves
    const bool black_first = object.kcmy && object.six_colour;
    SCRATCH scratch;
    SCANLINEBUF line = colours;
    // Curves belong to the channels before separation, so they come first and need a line of their
    // own.
    if (object.hasCurves() || black_first) {
        line = workLine(scratch, object, output, colours.channels);
        throughCurves(object, colours, line, black_first);
    }
    if (object.six_colour) return sixColours(object, line, output);
    if (object.custom_seps) {
        if (colourSepsConvert(*object.custom_seps, line.pixels, output.pixels, output.width, spots)) return -1;
        // A driver separation that follows a custom one reads the planes just made and puts its
        // own in their place.
        line = output;
    }
    return object.driver_seps ? object.driver->OutputDriverColourSepsConvert(object.driver_seps, line.pixels,
                                                                             output.pixels, output.width, spots)
                              : 0;
}

}  // namespace

int ColourSpaceDeviceChain(const COLOURSPACEOBJECT& object, const SCANLINEBUF& colours, const SCANLINEBUF& output,
                           const std::uint8_t* spots)
{
    if (!object.separates()) printChannels(object, colours, output);
    else if (separate(object, colours, output, spots)) return -1;
    // Own spots go over finished planes, after separation, which would otherwise overwrite them.
    // Lines of the chart come with null and get none.
    for (const COLOURSPACEOBJECT::OWNSPOT& own : object.own_spots)
        if (spots)
            KX_SpotColoursOverPrintToBuffer(output.plane(own.plane), spots + own.spot * output.bytes_per_plane_line(),
                                            output.width, object.bits);
    // Limiting comes last so that it counts the spots as well.
    if (object.ink_limiter) InkLimitConvertBuffer(*object.ink_limiter, output.pixels, output.pixels, output.width);
    return 0;
}

static int throughTables(const COLOURSPACEOBJECT& object, const SCANLINEBUF& from, const SCANLINEBUF& to)
{
    return TableInterpolatorConvertRect(*object.tables, from.pixels, from.bytes_per_plane_line(), to.pixels,
                                        to.bytes_per_plane_line(), to.width);
}

int ColourSpaceConvertToLight(const COLOURSPACEOBJECT& object, const SCANLINEBUF& input, SCANLINEBUF& output,
                              unsigned line)
{
    const bool chart = object.isChartLine(line);
    // The tables start from the page's colours, but a chart line is made from Lab, so it takes the
    // long way.
    if (object.tables && !chart) return throughTables(object, input, output);
    SCRATCH scratch;
    const SCANLINEBUF colours = workLine(scratch, object, output, object.channels);
    if (chart) {
        // White beside the chart. For black output the turn below makes it 0, which is no ink.
        std::memset(colours.pixels, 255, colours.bytes_per_line());
        if (chartLine(object, colours, line)) return -1;
    } else if (object.plate_renderer) {
        if (paintPlates(object, input.pixels, colours)) return -1;
    } else if (object.transform) {
        if (profiledLine(object, input, colours)) return -1;
    } else {
        plainLine(object, input, colours);
    }
    // A transform gives lightness even for black output, so its result has to be turned. plainLine
    // has turned its own already, and painted plates are taken as they come.
    const bool is_lightness = chart || (object.transform && !object.plate_renderer);
    if (object.destination_colourspace == CS_BLACK && is_lightness)
        bufNegative(colours.pixels, colours.pixels, colours.bytes_per_line());
    return ColourSpaceDeviceChain(object, colours, output, chart ? nullptr : deviceSpots(object, input, scratch));
}

int ColourSpaceConvertToInks(const COLOURSPACEOBJECT& object, const SCANLINEBUF& input, SCANLINEBUF& output,
                             unsigned line)
{
    const bool chart = object.isChartLine(line);
    // Tables that start from the source replace the whole way. The others start behind the profile
    // and are used further down.
    if (object.tables_from_source && object.tables && !chart) return throughTables(object, input, output);
    SCRATCH scratch;
    // These cases write into the colours after they are fetched, so they need a copy even without
    // a transform.
    const bool changes = object.plate_renderer || !object.coatings.empty() || hasSecondSet(object.source_colourspace);
    const unsigned given = object.source_channels - object.device_spots;
    SCANLINEBUF colours = input;
    if (chart) {
        colours = workLine(scratch, object, output, object.channels);
        std::memset(colours.pixels, 0, colours.bytes_per_line());
        if (chartLine(object, colours, line)) return -1;
    } else if (object.transform) {
        colours = workLine(scratch, object, output, object.channels);
        if (profiledLine(object, input, colours)) return -1;
    } else if (changes || given < object.channels) {
        colours = workLine(scratch, object, output, object.channels);
        copyPlanes(colours, input, hasSecondSet(object.source_colourspace) ? 4 : given);
    } else {
        // The input is read in place here; the smaller count hides the device spots behind its
        // colours.
        colours.channels = given;
    }
    // The profile's channels are converted by now, and the plates behind them are painted over the
    // result. Both this and the second set use the profile's channel order, so they have to come
    // before the coatings are put in.
    if (!chart && object.plate_renderer) {
        if (paintPlates(object, input.plane(object.profile_channels), colours)) return -1;
    } else if (!chart && hasSecondSet(object.source_colourspace)) {
        mergeSecondSet(object, input, colours);
    }
    leaveOutCoatings(object, colours);
    if (object.tables && !object.tables_from_source) return throughTables(object, colours, output);
    return ColourSpaceDeviceChain(object, colours, output, chart ? nullptr : deviceSpots(object, input, scratch));
}
