/*
 * Reads the printable pictures of a TIFF file one after another and delivers them line by line.
 * next() steps to a picture's directory, looks behind it for a transparency mask, and has
 * understand() translate the tags into a layout for the line reader and a format for the caller;
 * readLine() then fetches lines and applies the mask. The order of the samples taken ties it
 * together: colours first, then spot inks, opacity last. Faults of the picture are logged and end
 * in -1, while a faulty mask is dropped with a warning. next() has to succeed before readLine() is
 * called.
 */
#include "picture.h"
#include "tiff_lines.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <optional>
#include <strings.h>

namespace {

// understand() refuses pictures with more samples a pixel than this.
constexpr unsigned MOST_PLANES = 64;

// A colour as image editors note it: its space, then four numbers of 16 bits.
void readEditorColour(const std::uint8_t* noted, CMYKCOLOUR& colour)
{
    enum { RGB = 0, HSB = 1, CMYK = 2, LAB = 7, GREY = 8 };
    // The four numbers follow the two bytes that name the colour space.
    const auto value = [noted](unsigned i) { return bigEndian(noted + 2 + 2 * i, 2); };
    // Replaces the L*a*b* flag that the caller starts with. The first place of `device` is left 0;
    // red, green and blue follow it.
    const auto set = [&colour](double red, double green, double blue) {
        colour.flags = COLOUR_RGB;
        colour.device = {0, std::uint16_t(std::lround(255 * red)), std::uint16_t(std::lround(255 * green)),
                         std::uint16_t(std::lround(255 * blue))};
    };
    switch (bigEndian(noted, 2)) {
    case RGB: return set(value(0) / 65535., value(1) / 65535., value(2) / 65535.);
    case HSB: {
        // A light is full where its distance on the circle of six sectors gives 0, and lowered by
        // the saturation where it gives 1. For hue 0 red has place 5, clamped from -1 to 0, so it
        // stays full, while green (3) and blue (1) both give 1 and lose the saturation.
        const auto light = [&](double sector) {  // of red 5, green 3, blue 1
            const double place = std::fmod(sector + value(0) / 65535. * 6, 6);
            return value(2) / 65535. * (1 - value(1) / 65535. * std::clamp(std::min(place, 4 - place), 0., 1.));
        };
        return set(light(5), light(3), light(1));
    }
    case CMYK:  // 0 = full ink
        colour.flags = 0;
        // Cyan, magenta and yellow go to places 1 to 3 and black to place 0. Dividing by 257 maps
        // 65535 to 255, thus to no ink.
        for (unsigned c = 0; c < 4; ++c) colour.device[(c + 1) % 4] = std::uint8_t(255 - value(c) / 257);
        return;
    case LAB:  // in hundredths
        colour.L = value(0) / 100.;
        // a* and b* have a sign: 64536 is -1000 as a 16-bit number, thus -10. The flag for L*a*b*
        // is already set by the caller.
        colour.a = std::int16_t(value(1)) / 100.;
        colour.b = std::int16_t(value(2)) / 100.;
        return;
    case GREY: {
        // 10000 is full light, and greater numbers are cut to it.
        const double grey = std::min(1., value(0) / 10000.);
        return set(grey, grey, grey);
    }
    default: return;  // the number of a colour in a maker's book
    }
}

// The further channels that image editors note, in their order; empty where one is no ink but a saved selection.
std::vector<std::optional<CMYKCOLOUR>> editorChannels(TIFF* file)
{
    // In an entry the kind stands behind the space (2 bytes), the four numbers (8) and two more
    // bytes.
    constexpr unsigned place_of_kind = 12, kind_ink = 2;
    std::vector<std::optional<CMYKCOLOUR>> channels;
    std::uint32_t size = 0;
    const std::uint8_t* data = nullptr;
    if (!TIFFGetField(file, TIFFTAG_PHOTOSHOP, &size, &data)) return channels;
    // These spans point into memory of the library and hold only while this directory is current,
    // so names and colours are copied out of them.
    const std::span<const std::uint8_t> names = editorBlock({data, size}, 1006),
                                        numbers = editorBlock({data, size}, 1053),
                                        looks = editorBlock({data, size}, 1067);
    std::span<const std::uint8_t> values = editorBlock({data, size}, 1007);
    unsigned size_of_one = 14;
    if (values.empty()) {  // since 2007 the same stands in another block, behind its version and without a spare byte
        values = editorBlock({data, size}, 1077);
        // A missing block stays empty instead of being cut beyond its end.
        values = values.subspan(std::min<std::size_t>(4, values.size()));
        size_of_one = 13;
    }
    // Goes on while one more whole entry fits; a torn one at the end is ignored. The number of
    // channels found so far is also the index of the next one.
    for (std::size_t name = 0; size_of_one * (channels.size() + 1) <= values.size();) {
        const std::uint8_t* const one = &values[size_of_one * channels.size()];
        CMYKCOLOUR colour{.name = "Spot " + std::to_string(channels.size() + 1), .flags = COLOUR_LAB};
        // A length of 0, or one that reaches beyond the block, leaves the name "Spot" with the
        // channel's number.
        if (name < names.size() && names[name] && name + 1 + names[name] <= names.size())
            colour.name.assign(reinterpret_cast<const char*>(&names[name]) + 1, names[name]);
        // The list of names may end early; the channels behind it still count.
        if (name < names.size()) name += 1 + names[name];
        readEditorColour(one, colour);
        // What a colour of a maker's book looks like stands in a list of its own, by the channel's number.
        const std::size_t number = 4 * channels.size();
        // Entries start behind a version of 4 bytes, and each has the channel's number (4 bytes)
        // and a colour (10). Both numbers are compared as stored, so no conversion is needed. A
        // match overwrites the colour read before.
        for (std::size_t look = 4; number + 4 <= numbers.size() && look + 14 <= looks.size(); look += 14)
            if (std::equal(&numbers[number], &numbers[number] + 4, &looks[look]))
                readEditorColour(&looks[look + 4], colour);
        // A selection keeps its place in the list, so that the indices go on matching the samples
        // in the file.
        channels.push_back(one[place_of_kind] == kind_ink ? std::optional(std::move(colour)) : std::nullopt);
    }
    return channels;
}

// An ink by its name: a usual one has its usual colour, any other an unknown one.
CMYKCOLOUR inkOfName(const std::string& name)
{
    // Walks through the band types by number, so those from cyan to neon pink must stay in one
    // row. Capitals don't matter: "CYAN" finds cyan.
    for (unsigned type = BAND_CYAN; type <= BAND_NEON_PINK; ++type)
        if (const auto ink = KXBandTypeToColour(BANDTYPE(type));
            ink && ::strcasecmp(ink->name.c_str(), name.c_str()) == 0)
            return *ink;
    return {.name = name, .flags = COLOUR_LAB};
}

// Holds one handle on the file for the picture and, if there is a usable mask, a second one for
// that.
class TIFFFILE final : public PICTUREFILE {
public:
    explicit TIFFFILE(const std::string& path) : path_(path), picture_(path) {}
    // The other methods use the handle without looking, so this must be asked first, as openTiff()
    // does.
    explicit operator bool() const { return picture_.file() != nullptr; }

    // Returns 0 for a picture that is ready, 1 if there is none left, and -1 for one that can't be
    // printed.
    int next(PICTURE& picture) override
    {
        if (const int result = skip()) return result;
        picture = {};
        // This has to come before understand(): it moves through the directories, and reading one
        // anew discards what was set on it, such as the colour mode for JPEG.
        const std::uint64_t mask = findMask();
        if (understand(picture) != 0) return -1;
        // The line reader gets the format before the mask adds a channel, since it must deliver
        // only what the file itself has. layout_ is used up here and filled again for the next
        // picture.
        picture_.begin(std::move(layout_), picture.format);
        own_channels_ = picture.format.channels;
        mask_ = mask ? openMask(mask, picture) : nullptr;
        // A picture without opacity gets a further channel for the mask, so RGB grows from 3 to 4.
        // One that has opacity keeps its channels, and the mask cuts into them.
        if (mask_ && !scanlinebufHaveAlpha(picture.format)) {
            ++picture.format.channels;
            picture.format.flags = SCANLINE_ALPHA;
        }
        format_ = picture.format;
        return 0;
    }

    // Goes to the next picture that is printed, so calling it again passes over one without
    // reading it. Results are those of next().
    int skip() override
    {
        picture_.end();
        TIFF* const file = picture_.file();
        // On the first call the handle already stands at the first directory, which is examined
        // without reading on. Smaller copies and masks are stepped over.
        do {
            if (begun_ && TIFFLastDirectory(file)) return 1;
            if (begun_ && !TIFFReadDirectory(file)) {
                KXLOG(LOG_LEVEL_ERROR, "The file names a further picture, which can't be read");
                KXNoteFailureCause(FAILURE_OF_DOCUMENT);  // nobody finds those behind it
                return -1;
            }
            begun_ = true;
        } while (purposeOf(file) != 0);
        return 0;
    }

    // Only the pixels of `to` are used; they must have room for a line in the format that next()
    // gave out, with the mask's channel.
    int readLine(SCANLINEBUF& to) override
    {
        if (picture_.read(to.pixels) != 0) {
            KXLOG(LOG_LEVEL_ERROR,
                  "The picture is damaged, or a part of it is missing, from about line %u on. Send it again",
                  picture_.lineInWork() + 1);
            return -1;
        }
        SCANLINEBUF line = format_;
        line.pixels = to.pixels;
        // The added channel starts fully opaque, so the mask can clear parts of it with &=. It
        // stays opaque for the remaining lines if the mask is given up.
        if (line.channels > own_channels_) std::memset(line.plane(own_channels_), 0xFF, line.bytes_per_plane_line());
        if (mask_) cutOut(line);
        return 0;
    }

private:
    // 0 is a picture that is printed.
    static unsigned purposeOf(TIFF* file)
    {
        // Other bits are dropped, so a page of a longer document counts as printed. The mask of a
        // smaller copy has both bits set and thus differs from a plain FILETYPE_MASK.
        return field<std::uint32_t>(file, TIFFTAG_SUBFILETYPE, 0) & (FILETYPE_REDUCEDIMAGE | FILETYPE_MASK);
    }

    // Null: it can be used.
    static const char* faultOfMask(const LAYOUT& mask, const PICTURE& picture)
    {
        // Both are read in step, one line of the mask for each line of the picture, so the sizes
        // must agree. The texts complete the sentence that openMask() logs.
        if (mask.width != picture.format.width || mask.height != picture.height)
            return "has another size than the picture";
        if (mask.bits != 1 || mask.samples != 1) return "has more than one bit a pixel";
        const bool readable =
            mask.hasPossibleWidth() && mask.hasPossibleHeight() && TIFFIsCODECConfigured(mask.compression);
        return readable ? nullptr : "can't be read";
    }

    // Where the mask of the picture lies in the file; 0: it has none. The mask comes behind the picture, among smaller
    // copies that have masks of their own.
    std::uint64_t findMask() const
    {
        TIFF* const file = picture_.file();
        if (TIFFLastDirectory(file)) return 0;
        const std::uint64_t picture = TIFFCurrentDirOffset(file);
        std::uint64_t mask = 0;
        // Ends at the first plain mask, at a directory that can't be read, or at the next printed
        // picture, whose own mask lies behind it and must not be taken for this one's.
        while (!mask && !TIFFLastDirectory(file) && TIFFReadDirectory(file) && purposeOf(file) != 0)
            if (purposeOf(file) == FILETYPE_MASK) mask = TIFFCurrentDirOffset(file);
        TIFFSetSubDirectory(file, picture);  // quick, since this file has come past it
        return mask;
    }

    // Null: the picture is printed without it.
    std::unique_ptr<TIFFLINES> openMask(std::uint64_t place, const PICTURE& picture) const
    {
        // The file is opened a second time, because a handle has one current directory and the
        // lines of picture and mask are read in turn.
        auto mask = std::make_unique<TIFFLINES>(path_);
        TIFF* const file = mask->file();
        if (!file || !TIFFSetSubDirectory(file, place)) return nullptr;
        const LAYOUT layout = layoutOf(file);
        if (const char* const fault = faultOfMask(layout, picture)) {
            KXLOG(LOG_LEVEL_WARNING, "The transparency mask %s. What it leaves out is printed", fault);
            return nullptr;
        }
        mask->begin(layout, {.width = layout.width, .bits = 1});
        return mask;
    }

    // Makes clear what the next line of the mask leaves out. Colours that are multiplied by their opacity go with it.
    void cutOut(const SCANLINEBUF& line)
    {
        SCRATCH scratch;
        // The mask is read with 1 bit a pixel, then widened to the depth of the line, so that both
        // can be combined byte by byte.
        SCANLINEBUF mask{.width = line.width, .bits = 1}, shown{.width = line.width, .bits = line.bits};
        mask.pixels = scratch.bytes(mask.bytes_per_line());
        shown.pixels = scratch.bytes(shown.bytes_per_line());
        if (mask_->read(mask.pixels) != 0) {
            KXLOG(LOG_LEVEL_WARNING,
                  "The transparency mask is damaged from about line %u on. What it leaves out there is printed",
                  mask_->lineInWork() + 1);
            // Later lines go without a mask, so the warning comes once for a picture. next() opens
            // a new mask for the following one.
            mask_.reset();
            return;
        }
        scanlinebufCopy(shown, mask);
        const std::size_t size = shown.bytes_per_line();
        // Opacity is the last channel, whether it comes from the file or was added for the mask.
        // Where colours are multiplied by it, they are cleared too; otherwise they would be
        // brighter than their opacity allows.
        for (unsigned i = line.flags & SCANLINE_PREMULTIPLIED ? 0 : line.channels - 1; i < line.channels; ++i) {
            std::uint8_t* __restrict samples = line.plane(i);
            const std::uint8_t* __restrict kept = shown.pixels;
            for (std::size_t byte = 0; byte < size; ++byte) samples[byte] &= kept[byte];
        }
    }

    // `what` and `remedy` are set into one sentence. The result is -1, so that a caller can return
    // it at once.
    static int refuse(const std::string& what,
                      const char* remedy = "Save it as RGB or CMYK with 8 or 16 bits a channel")
    {
        KXLOG(LOG_LEVEL_ERROR, "The picture %s. %s, and send it again", what.c_str(), remedy);
        return -1;
    }

    // Checks the file from its size to its compression before the colours are read, and fills both
    // layout_ and `picture`.
    int understand(PICTURE& picture)
    {
        TIFF* const file = picture_.file();
        LAYOUT& layout = layout_ = layoutOf(file);
        layout.photometric = photometricOf(file, layout.samples);
        if (!layout.hasPossibleWidth())
            return refuse("has an impossible width, " + std::to_string(layout.width) + " pixels", SAVE_AGAIN);
        if (!layout.hasPossibleHeight())
            return refuse("has an impossible height, " + std::to_string(layout.height) + " pixels", SAVE_AGAIN);
        // The 0 has to be caught here, since readColours() subtracts 1 from the number of samples.
        if (!layout.samples || layout.samples > MOST_PLANES)
            return refuse("has " + std::to_string(layout.samples) + " channels, more than can be printed");
        const unsigned kind = field<std::uint16_t>(file, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT);
        if (kind == SAMPLEFORMAT_IEEEFP) return refuse("has floating-point channels");
        if (layout.bits != 1 && layout.bits != 2 && layout.bits != 4 && layout.bits != 8 && layout.bits != 16)
            return refuse("has " + std::to_string(layout.bits) + " bits a channel");
        // Only the a* and b* of L*a*b* have a meaning with a sign.
        const bool signed_lab = kind == SAMPLEFORMAT_INT && layout.photometric == PHOTOMETRIC_CIELAB;
        if (kind != SAMPLEFORMAT_UINT && kind != SAMPLEFORMAT_VOID && !signed_lab)
            return refuse("has numbers with a sign or complex numbers, as scientific programs write them");

        const unsigned compression = layout.compression;
        if (!TIFFIsCODECConfigured(layout.compression))
            return refuse("is compressed by the method " + std::to_string(compression) + ", which can't be read",
                          "Save it with LZW compression, or without any");
        // The library turns such data into RGB while decoding, so from here on the picture is
        // treated as RGB.
        if (compression == COMPRESSION_JPEG && layout.photometric == PHOTOMETRIC_YCBCR) {
            TIFFSetField(file, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
            layout.photometric = PHOTOMETRIC_RGB;
        }
        // This leaves YCbCr under other compressions, and the old kind of JPEG.
        if (layout.photometric == PHOTOMETRIC_YCBCR || compression == COMPRESSION_OJPEG) {
            if (convertByLibrary(file) != 0) return -1;
        }
        if (readColours(picture) != 0) return -1;

        picture.height = layout.height;
        picture.orientation = field<std::uint16_t>(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
        picture.format.width = layout.width;
        // Samples of 1, 2 and 4 bits are delivered with 8.
        picture.format.bits = layout.bits == 16 ? 16 : 8;
        // A colour table turns one sample into three channels. Otherwise each sample taken is a
        // channel, the opacity included: CMYK with two spot inks and opacity has 7.
        picture.format.channels = layout.palette.empty() ? unsigned(layout.taken.size()) : 3 + layout.alpha;
        const double inch =
            field<std::uint16_t>(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) == RESUNIT_CENTIMETER ? 2.54 : 1;
        // Without a unit the numbers give only a proportion, so the resolution stays unset. For
        // centimetres it is converted: 100 becomes 254 per inch.
        if (field<std::uint16_t>(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) != RESUNIT_NONE) {
            picture.x_resolution = field<float>(file, TIFFTAG_XRESOLUTION, 0) * inch;
            picture.y_resolution = field<float>(file, TIFFTAG_YRESOLUTION, 0) * inch;
        }
        std::uint32_t size = 0;
        const unsigned char* profile = nullptr;
        // A profile of 16 MiB or more is left out, and the picture is printed all the same. The
        // bytes are copied, since the library owns them.
        if (TIFFGetField(file, TIFFTAG_ICCPROFILE, &size, &profile) && size < 16 << 20)
            picture.icc_profile.assign(profile, profile + size);
        return 0;
    }

    // What the samples behind the colours are. For a file that doesn't name its colour model the library takes all but
    // the first one for such samples.
    static std::vector<std::uint16_t> extraSamples(TIFF* file)
    {
        std::uint16_t photometric = 0, count = 0;
        const std::uint16_t* kinds = nullptr;
        TIFFGetFieldDefaulted(file, TIFFTAG_EXTRASAMPLES, &count, &kinds);
        const std::uint16_t* const end = kinds + count;
        // Leading samples without a meaning are then colours. With four samples and three such
        // extras nothing is left, so photometricOf() finds four colours; from the first one with a
        // meaning on, they stay extras.
        if (!TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &photometric))
            kinds = std::find_if(kinds, end, [](std::uint16_t kind) { return kind != EXTRASAMPLE_UNSPECIFIED; });
        return {kinds, end};
    }

    // A file that doesn't name its colour model has the usual one for its number of colours.
    static unsigned photometricOf(TIFF* file, unsigned samples)
    {
        std::uint16_t photometric = 0;
        if (TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &photometric)) return photometric;
        // The minimum keeps the difference from falling below 0. Four samples are CMYK, but RGB if
        // one of them is opacity.
        const std::size_t colours = samples - std::min<std::size_t>(extraSamples(file).size(), samples);
        if (colours >= 3) return colours == 3 ? PHOTOMETRIC_RGB : PHOTOMETRIC_SEPARATED;
        // Fax data usually have 0 for white, other grey pictures 0 for black.
        return isFax(compressionOf(file)) ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
    }

    int convertByLibrary(TIFF* file)
    {
        char reason[1024] = "";
        if (!TIFFRGBAImageOK(file, reason)) return refuse(std::string("can't be converted to RGB: ") + reason);
        // From here on layout_ describes what the conversion yields, not what the file holds.
        layout_.converted = true;
        layout_.planes = false;
        layout_.samples = 3;
        layout_.bits = 8;
        layout_.photometric = PHOTOMETRIC_RGB;
        return 0;
    }

    // Which samples are delivered, and what they are.
    int readColours(PICTURE& picture)
    {
        TIFF* const file = picture_.file();
        LAYOUT& layout = layout_;
        // A converted picture has no further samples, whatever the file says of them.
        const std::vector<std::uint16_t> kinds = layout.converted ? std::vector<std::uint16_t>() : extraSamples(file);
        // At least one sample remains a colour, even if the file calls all of them extra.
        const unsigned extras = std::min(unsigned(kinds.size()), layout.samples - 1);
        const unsigned colours = layout.samples - extras;
        // Editors may call an ink transparency, too.
        const std::vector<std::optional<CMYKCOLOUR>> channels = editorChannels(file);
        // The editor's list is matched to the extra samples only if it is long enough to cover
        // them; a shorter one may leave out the opacity.
        const auto isInk = [&](unsigned extra) { return channels.size() >= extras && channels[extra]; };
        std::optional<unsigned> alpha;
        // The first opacity wins. One that colours are multiplied by is taken at its word; the
        // other kind isn't if the editor notes an ink there.
        for (unsigned i = 0; i < extras && !alpha; ++i)
            if (kinds[i] == EXTRASAMPLE_ASSOCALPHA || (kinds[i] == EXTRASAMPLE_UNASSALPHA && !isInk(i))) {
                alpha = colours + i;
                picture.format.flags =
                    kinds[i] == EXTRASAMPLE_ASSOCALPHA ? SCANLINE_PREMULTIPLIED_ALPHA : SCANLINE_ALPHA;
            }
        const auto take = [&layout](unsigned count) {
            for (unsigned i = 0; i < count; ++i) layout.taken.push_back(i);
        };
        switch (layout.photometric) {
        case PHOTOMETRIC_MINISWHITE:
        case PHOTOMETRIC_MINISBLACK:
            take(1);
            picture.type = SEP_GREY;
            layout.negative = layout.photometric == PHOTOMETRIC_MINISWHITE;
            break;
        case PHOTOMETRIC_PALETTE:
            if (readPalette(file) != 0) return -1;
            take(1);
            // readPalette() leaves the table empty for plain black and white, which then goes the
            // way of a grey picture.
            picture.type = layout.palette.empty() ? SEP_GREY : SEP_RGB;
            break;
        case PHOTOMETRIC_RGB:
        case PHOTOMETRIC_CIELAB:
        case PHOTOMETRIC_ICCLAB:
            if (layout.samples < 3)
                return refuse("has " + std::to_string(layout.samples) + " of the three channels of its colour model",
                              SAVE_AGAIN);
            take(3);
            picture.type = layout.photometric == PHOTOMETRIC_RGB ? SEP_RGB : SEP_LAB;
            // Inks beside L*a*b* colours are not taken, and a converted picture has no samples for
            // them.
            if (picture.type == SEP_RGB && !layout.converted) addSpots(picture, colours, alpha);
            break;
        case PHOTOMETRIC_SEPARATED: readInks(picture, colours, alpha); break;
        default: return refuse("has an unusual colour model, number " + std::to_string(layout.photometric));
        }
        // It must come last, behind the spot inks, because cutOut() looks for it there.
        if (alpha) layout.taken.push_back(*alpha);
        layout.alpha = alpha.has_value();
        picture.black_and_white = layout.bits == 1 && layout.samples == 1 && picture.type == SEP_GREY;
        return 0;
    }

    int readPalette(TIFF* file)
    {
        const std::uint16_t* map[3] = {};
        if (layout_.bits > 8 || (layout_.samples != 1 && layout_.bits != 8) ||
            !TIFFGetField(file, TIFFTAG_COLORMAP, &map[0], &map[1], &map[2]))
            return refuse("has a colour table that can't be read");
        // Some programs write a table of 8 bits a colour, where 16 are prescribed.
        const unsigned count = 1u << layout_.bits;
        // One value above 255 shows that the table has 16 bits, and the high byte is used.
        // Otherwise the values are taken as they are, so 255 stays 255 instead of turning into 0.
        const bool wide = std::ranges::any_of(
            map, [count](const std::uint16_t* values) { return *std::max_element(values, values + count) > 255; });
        for (unsigned i = 0; i < count; ++i)
            for (const std::uint16_t* colour : map)
                layout_.palette.push_back(std::uint8_t(wide ? colour[i] >> 8 : colour[i]));
        // This must come before the table is lengthened, since takeBlackAndWhite() expects exactly
        // two colours in it.
        if (layout_.bits == 1 && layout_.samples == 1) takeBlackAndWhite();
        // Filled up with black to 256 colours, so that a sample of 8 bits can't point beyond the
        // end: 16 colours grow from 48 to 768 bytes.
        if (!layout_.palette.empty()) layout_.palette.resize(3 * 256);
        return 0;
    }

    // Line art needs no table for its two colours.
    void takeBlackAndWhite()
    {
        // Black before white is a normal grey picture, white before black a negative one. With
        // `first` 255 the second colour must be 0, and the other way round. Other pairs keep their
        // table.
        for (const std::uint8_t first : {0, 255})
            if (std::all_of(layout_.palette.begin(), layout_.palette.begin() + 3, [=](auto c) { return c == first; }) &&
                std::all_of(layout_.palette.begin() + 3, layout_.palette.end(),
                            [=](auto c) { return c + first == 255; })) {
                layout_.negative = first == 255;
                layout_.palette.clear();
                return;
            }
    }

    // The inks that image editors add to the `colours` of a picture, as samples without a meaning in the file itself.
    std::vector<CMYKCOLOUR> takeSpots(unsigned colours, std::optional<unsigned> alpha)
    {
        std::vector<CMYKCOLOUR> spots;
        std::vector<std::optional<CMYKCOLOUR>> channels = editorChannels(picture_.file());
        // If the list is as long as the extra samples, the opacity has an entry in it, too. With
        // three colours, opacity in sample 3 and an ink in sample 4, a list of two gives the ink
        // entry 1, and a list of one gives it entry 0.
        const bool lists_alpha = channels.size() >= layout_.samples - colours;
        for (unsigned sample = colours, channel = 0; sample < layout_.samples && channel < channels.size(); ++sample) {
            const bool is_alpha = sample == alpha;
            // Saved selections are neither taken nor delivered. The colours must be in `taken`
            // already, as the inks are appended to it.
            if (!is_alpha && channels[channel]) {
                layout_.taken.push_back(sample);
                spots.push_back(std::move(*channels[channel]));
            }
            channel += !is_alpha || lists_alpha;
        }
        return spots;
    }

    // Without spots the picture stays plain RGB. With them its channels need a list of colours,
    // which starts with the three lights in the order of their samples.
    void addSpots(PICTURE& picture, unsigned colours, std::optional<unsigned> alpha)
    {
        std::vector<CMYKCOLOUR> spots = takeSpots(colours, alpha);
        if (spots.empty()) return;
        for (const BANDTYPE light : {BAND_RED, BAND_RGB_GREEN, BAND_BLUE}) {
            picture.colours.push_back(KXBandTypeToColour(light).value_or(CMYKCOLOUR{}));
            picture.colours.back().channel = KXBandTypeToSepType(light);
        }
        picture.colours.insert(picture.colours.end(), spots.begin(), spots.end());
        picture.type = SEP_NONE;
    }

    void readInks(PICTURE& picture, unsigned colours, std::optional<unsigned> alpha)
    {
        TIFF* const file = picture_.file();
        std::vector<CMYKCOLOUR> inks;
        const char* names = nullptr;
        if (field<std::uint16_t>(file, TIFFTAG_INKSET, INKSET_CMYK) != INKSET_CMYK) {
            // the library takes those after the fourth for extras
            colours = alpha.value_or(layout_.samples);
            if (TIFFGetField(file, TIFFTAG_INKNAMES, &names) && names)
                for (; inks.size() < colours && *names; names += std::strlen(names) + 1)
                    inks.push_back(inkOfName(names));
        }
        // Fills the places that have no name yet, each with the ink that belongs there: after two
        // named inks, yellow and black are added. It depends on the four band types having numbers
        // in a row.
        for (const BANDTYPE ink : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK})
            if (inks.size() < colours && inks.size() == ink - BAND_CYAN + 0u)
                inks.push_back(KXBandTypeToColour(ink).value_or(CMYKCOLOUR{}));
        while (inks.size() < colours) inks.push_back(inkOfName("Ink " + std::to_string(inks.size() + 1)));
        // The inks of the file come first, since takeSpots() appends its samples behind them.
        for (unsigned i = 0; i < colours; ++i) layout_.taken.push_back(i);
        const std::vector<CMYKCOLOUR> spots = takeSpots(colours, alpha);
        inks.insert(inks.end(), spots.begin(), spots.end());
        // Just these four inks in just this order are CMYK. The same inks in another order are
        // delivered with a list of their colours.
        const bool cmyk =
            inks.size() == 4 &&
            std::equal(inks.begin(), inks.end(), std::begin({BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}),
                       [](const CMYKCOLOUR& ink, BANDTYPE type) { return ink.band_type == type; });
        picture.type = cmyk ? SEP_CMYK : SEP_NONE;
        if (!cmyk) picture.colours = std::move(inks);
    }

    static constexpr const char* SAVE_AGAIN = "Save it again in an image editor";

    // Kept for opening the file again to read a mask.
    std::string path_;
    TIFFLINES picture_;
    std::unique_ptr<TIFFLINES> mask_;  // null: all of the picture is shown
    LAYOUT layout_;                    // of a picture that is being understood
    // The format of the lines handed out, including a channel added for the mask.
    SCANLINEBUF format_;
    unsigned own_channels_ = 0;  // the others come from the mask
    // False until skip() has looked at the first directory.
    bool begun_ = false;
};

}  // namespace

// The caller owns the result. It is null if the library can't open the file; whether a picture in
// it can be printed shows only with next().
std::unique_ptr<PICTUREFILE> openTiff(const std::string& path)
{
    auto file = std::make_unique<TIFFFILE>(path);
    if (*file) return file;
    KXLOG(LOG_LEVEL_ERROR, "The picture is damaged, or its end is missing. Send it again");
    return nullptr;
}
