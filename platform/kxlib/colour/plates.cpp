/*
 * Shows a set of ink or light plates as they look together in the channels of an output profile.
 * Preparing a renderer does the slow work once: it decides which plates go through the input
 * profile as a group, builds that transform, and computes for each other plate the solid that it
 * adds. Painting then only reads the renderer: it cuts the line into pieces, lays down the
 * converted ground or bare paper, and paints the remaining plates over it in order. Two separate
 * helpers find where a line has ink and lay one set of inks over another.
 */
#include "kxlib/colour/plates.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/lut.h"
#include "kxlib/colour/profile.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/colour/transform.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>

// What a request comes to, filled once and then only read. A plate is reached through `together`
// or through `paints`, not both, or its coverage would be laid down twice.
class PLATESRENDERER {
public:
    struct PAINT {  // one plate that is painted by itself
        unsigned plate = 0;
        std::vector<double> solid;  // of each output channel, 0 to 1
    };
    unsigned bits = 8, outputs = 0, inputs = 0;  // inputs: channels that go through the transform together
    // With light_plates a full sample coming in means no ink, with light_output a full sample
    // going out; the two are independent. adds drops the term that keeps overlapping inks from
    // exceeding full, and changes nothing where the channels hold light.
    bool light_plates = false, light_output = false, paint_over = false, adds = false;
    std::vector<KXDOTGAINCURVE> curves;
    std::vector<const void*> tables;  // of each plate; null: as it is
    std::vector<int> together;        // the plate of each input, -1: none
    std::unique_ptr<KXCMS> transform;
    std::vector<PAINT> paints;
};
// Users of the header see an incomplete class, which they couldn't delete; the deletion has to
// stand here, after the definition.
void std::default_delete<PLATESRENDERER>::operator()(PLATESRENDERER* renderer) const { delete renderer; }

namespace {

// In the channel order of CMYK and RGB profiles: the position of a type is the channel that its
// plate feeds.
constexpr BANDTYPE process[] = {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK},
                   lights[] = {BAND_RED, BAND_RGB_GREEN, BAND_BLUE};

bool isLight(const PROFILE& profile)
{
    // Grey counts as light because its full value is white. Other spaces are treated as ink.
    return profile.colourspace == cmsSigRgbData || profile.colourspace == cmsSigGrayData;
}

// Which plates go through the profile together: for each of its channels the plate, or -1.
std::optional<std::vector<int>> platesOfProfile(const PLATESREQUEST& request, unsigned channels)
{
    std::vector<int> plates(channels, -1);
    std::vector<KXCOMBOCOLOUR> inks = request.press_inks;
    // Inks that don't belong to the press have no channel in its profile and would upset the count
    // that is compared below.
    std::erase_if(inks, [](const KXCOMBOCOLOUR& ink) { return ink.flags & COLOUR_NOT_PRESS; });
    const std::span<const BANDTYPE> types = request.rgb_plates ? std::span<const BANDTYPE>(lights) : process;
    const bool by_name = !request.rgb_plates && !inks.empty();
    if ((by_name ? inks.size() : types.size()) != channels) {
        KXLOG(LOG_LEVEL_ERROR, "The input profile has %u channels, its inks are %zu", channels,
              by_name ? inks.size() : types.size());
        return std::nullopt;
    }
    for (unsigned channel = 0; channel < channels; ++channel)
        for (std::size_t plate = 0; plate < request.colours.size() && plates[channel] < 0; ++plate) {
            const CMYKCOLOUR& colour = request.colours[plate];
            // The first plate that fits a channel wins. Named inks are compared by name only;
            // otherwise the band type decides, and a plate of unknown type may still fit by its
            // separation channel. A channel that finds no plate keeps -1 and is later fed as
            // empty.
            if (by_name ? isSameInkName(colour.name, inks[channel].name)
                        : colour.band_type == types[channel] || (colour.band_type == BAND_UNKNOWN &&
                                                                 colour.channel == KXBandTypeToSepType(types[channel])))
                plates[channel] = static_cast<int>(plate);
        }
    return plates;
}

// The first `width` samples of the plate as coverage, with its dot gain; null when they are all empty.
template <class Sample>
const Sample* coverage(const PLATESRENDERER& renderer, unsigned plate, const Sample* from, Sample* memory,
                       unsigned width)
{
    const Sample empty = renderer.light_plates ? static_cast<Sample>(-1) : 0;
    Sample any = 0;
    // Collects the bits that differ from an empty sample, so one pass tells whether the piece has
    // any coverage, for ink and for light plates alike.
    for (unsigned x = 0; x < width; ++x) any |= static_cast<Sample>(from[x] ^ empty);
    const void* table = renderer.tables[plate];
    // An empty plate can be skipped only without a table, since a curve may give ink even at
    // coverage 0.
    if (!any && !table) return nullptr;
    if (renderer.light_plates) {
        bufNegative(from, memory, width * sizeof(Sample));
        from = memory;
    }
    // The result may be the caller's own samples, not `memory`; callers that need it in `memory`
    // must compare the pointers and copy.
    if (!table) return from;
    applyLUT(from, memory, width, table, renderer.bits);
    return memory;
}

// A channel changes by t (a + b c), c being what it holds and t the plate's coverage.
template <class Sample>
void paint(Sample* __restrict to, const Sample* __restrict plate, unsigned width, float a, float b)
{
    constexpr float full = static_cast<Sample>(-1);
    for (unsigned x = 0; x < width; ++x) {
        // Both t and c are in sample units, so b carries a division by full. With 8 bits, c = 128,
        // t = 128 and a full solid (a = 1, b = -1 / 255) the ink becomes 128 + 128 * (1 - 128 /
        // 255) = 191.75, stored as 192. The upper limit matters when inks are added up: without it
        // the sum would wrap round to a small value.
        const float c = to[x], t = plate[x], changed = c + t * (a + b * c) + 0.5f;
        to[x] = static_cast<Sample>(static_cast<int>(changed < full ? changed : full));
    }
}

// A piece of a line, short enough to stay in the cache while all plates go over it. Distances between planes are
// samples.
template <class Sample> struct PIECE {
    const Sample* from;
    std::size_t from_plane;
    Sample* to;
    std::size_t to_plane;
    unsigned width;
};

// The process plates through their profile, or bare paper.
template <class Sample> int paintGround(const PLATESRENDERER& renderer, const PIECE<Sample>& piece)
{
    const unsigned width = piece.width;
    if (!renderer.transform) {
        // Without a transform there is only paper: full light, or no ink.
        for (unsigned k = 0; k < renderer.outputs; ++k)
            std::fill_n(piece.to + k * piece.to_plane, width, static_cast<Sample>(renderer.light_output ? -1 : 0));
        return 0;
    }
    SCRATCH scratch;
    auto* const inputs =
        reinterpret_cast<Sample*>(scratch.bytes(std::size_t{width} * renderer.inputs * sizeof(Sample)));
    auto* const answers =
        reinterpret_cast<Sample*>(scratch.bytes(std::size_t{width} * renderer.outputs * sizeof(Sample)));
    for (unsigned i = 0; i < renderer.inputs; ++i) {
        // The plane itself serves as the working memory of coverage, so a negated or curved plate
        // is already in place and only an untouched one is copied. The transform expects its
        // planes `width` samples apart, unlike the caller's, which is why inputs and answers both
        // pass through scratch memory.
        Sample* const plane = inputs + std::size_t{i} * width;
        const int number = renderer.together[i];
        const Sample* const plate =
            number < 0 ? nullptr : coverage(renderer, number, piece.from + number * piece.from_plane, plane, width);
        if (!plate) std::fill_n(plane, width, Sample{0});
        else if (plate != plane) std::copy_n(plate, width, plane);
        // Curves and empty channels were handled as coverage, but an RGB profile wants light, so
        // the plane is turned back. A channel without a plate becomes full light this way.
        if (renderer.light_plates) bufNegative(plane, plane, width * sizeof(Sample));
    }
    if (KXCMSConvert(*renderer.transform, inputs, answers, width) != 0) return -1;
    for (unsigned k = 0; k < renderer.outputs; ++k)
        std::copy_n(answers + std::size_t{k} * width, width, piece.to + k * piece.to_plane);
    return 0;
}

template <class Sample> void paintSpots(const PLATESRENDERER& renderer, bool negative, const PIECE<Sample>& piece)
{
    constexpr float full = static_cast<Sample>(-1);
    // Once the ground has been inverted for black the channel holds ink, although the output
    // profile is one of light.
    const bool light = renderer.light_output && !negative;
    SCRATCH scratch;
    auto* const memory = reinterpret_cast<Sample*>(scratch.bytes(piece.width * sizeof(Sample)));
    for (const PLATESRENDERER::PAINT& spot : renderer.paints) {
        const Sample* const plate =
            coverage(renderer, spot.plate, piece.from + spot.plate * piece.from_plane, memory, piece.width);
        for (unsigned k = 0; plate && k < renderer.outputs; ++k) {
            Sample* const channel = piece.to + k * piece.to_plane;
            // The solid was computed in the profile's lightness: 143 of 255 in grey is an ink of
            // 112 of 255 in black.
            const float solid = static_cast<float>(negative ? 1 - spot.solid[k] : spot.solid[k]);
            // Light gets c + t c (s - 1) / full, which is c (1 - t (1 - s)) with t as a fraction.
            // A solid of 1 in light, or of 0 in ink, changes nothing and is skipped.
            if (light && solid != 1) paint(channel, plate, piece.width, 0, (solid - 1) / full);
            if (!light && solid != 0) paint(channel, plate, piece.width, solid, renderer.adds ? 0 : -solid / full);
        }
    }
}

template <class Sample>
int paintLine(const PLATESRENDERER& renderer, bool negative, Sample* to, std::size_t to_plane, const Sample* from,
              std::size_t from_plane, unsigned pixels)
{
    constexpr unsigned longest = 1024;
    for (unsigned first = 0; first < pixels; first += longest) {
        const PIECE<Sample> piece{from + first, from_plane, to + first, to_plane, std::min(longest, pixels - first)};
        // Over a converted line there is no ground to lay, and nothing is inverted: for black the
        // line must already hold ink. The inversion has to come before the spots, which are
        // painted as ink then. If a conversion fails, earlier pieces have already been written.
        if (!renderer.paint_over) {
            if (paintGround(renderer, piece) != 0) return -1;
            for (unsigned k = 0; negative && k < renderer.outputs; ++k)
                bufNegative(piece.to + k * to_plane, piece.to + k * to_plane, piece.width * sizeof(Sample));
        }
        paintSpots(renderer, negative, piece);
    }
    return 0;
}

template <class Sample>
void merge(Sample* to, const Sample* second, const std::uint8_t* mask1, const std::uint8_t* mask2, unsigned pixels,
           unsigned channels, std::size_t plane)
{
    // 32 bits are just enough for 16-bit samples: 65535 * 65535 + 32767 is 4294868992, below 2 to
    // the power of 32. The type must stay unsigned.
    constexpr std::uint32_t full = static_cast<Sample>(-1);
    for (unsigned k = 0; k < channels; ++k, to += plane, second += plane)
        for (unsigned x = 0; x < pixels; ++x) {
            // The first set is dropped only where it has no ink of its own and the second has
            // some. What is left there is simulated paper, which the second set brings itself. The
            // masks have one entry a pixel, shared by all channels.
            const std::uint32_t a = mask1 && mask2 && !mask1[x] && mask2[x] ? 0 : to[x], b = second[x];
            to[x] = static_cast<Sample>(a + b - (a * b + full / 2) / full);
        }
}

// What the solids of plates add to the line in the output's channels, from 0 to 1.
class SOLIDS {
public:
    // `press`: the profile whose paper colours in L*a*b* were measured on; null: none
    SOLIDS(PROFILEPOINTER output, const PROFILEPOINTER& press, const PLATESREQUEST& request)
        : output_(std::move(output)), request_(request)
    {
        // Stays empty without a press profile or a known paper, and withoutPaper then leaves
        // solids as they are.
        if (const auto paper = press ? paperOf(*press) : std::nullopt) paper_ = convert(*paper);
    }

    std::vector<double> of(const CMYKCOLOUR& colour)
    {
        const bool to_cmyk = output_->colourspace == cmsSigCmykData;
        // Relies on cyan, magenta, yellow and black being consecutive band types in the order of
        // the output's channels. Sent through L*a*b*, a pure ink would come back as a mixture.
        if (to_cmyk && colour.band_type >= BAND_CYAN && colour.band_type <= BAND_BLACK) {  // the output's own ink
            std::vector<double> solid(4);
            solid[colour.band_type - BAND_CYAN] = 1;
            return solid;
        }
        const double top = colour.flags & COLOUR_16BIT ? 65535 : 255;
        // The device values hold black first, the profiles want it last. For an RGB colour the
        // same three places after the first are red, green and blue.
        const std::array<double, 4> cmyk{colour.device[1] / top, colour.device[2] / top, colour.device[3] / top,
                                         colour.device[0] / top};
        const bool has_lab =
            colour.flags & (COLOUR_LAB | COLOUR_NCOLOUR) || colour.L != 0 || colour.a != 0 || colour.b != 0;
        if (!has_lab && colour.flags & COLOUR_RGB)
            return convert(rgb_, cmsSigRgbData, request_.rgb_profile, std::span(cmyk).first(3));
        if (!has_lab && cmyk != std::array<double, 4>{}) {
            const std::string& own = request_.cmyk_profile.empty() ? request_.press_profile : request_.cmyk_profile;
            // With no profile to say otherwise, the values are taken as inks of the output itself.
            if (to_cmyk && own.empty()) return {cmyk.begin(), cmyk.end()};
            // The profile named may be missing or of another colour space, and CMYK values can't
            // go through that; the default CMYK profile replaces it. The paper is then that of the
            // same profile, found by converting no ink at all.
            const bool usable = ICCColourspaceFromFile(own) == cmsSigCmykData;
            const std::string profile = usable ? own : defaultMatchProfile();
            return withoutPaper(convert(cmyk_, cmsSigCmykData, profile, cmyk),
                                convert(cmyk_, cmsSigCmykData, profile, std::array<double, 4>{}));
        }
        if (has_lab && colour.L == 0 && colour.a == 0 && colour.b == 0)
            KXLOG(LOG_LEVEL_WARNING, "Nothing says what the colour \"%s\" looks like. It is taken for black",
                  colour.name.c_str());
        const CMYKCOLOUR paper{.L = 100};  // no ink of a press
        // Without any values, the usual colour of the band type is taken. A type that has none
        // gets the lightness of paper.
        const CMYKCOLOUR usual = has_lab ? colour : KXBandTypeToColour(colour.band_type).value_or(paper);
        return withoutPaper(convert({usual.L, usual.a, usual.b}), paper_);
    }

private:
    // The absolute intent shows the paper of a press in each of its colours, but the line has it already.
    std::vector<double> withoutPaper(std::vector<double> solid, const std::vector<double>& paper) const
    {
        if (request_.intent != INTENT_ABSOLUTE_COLORIMETRIC) return solid;
        // Undoes the painting formula, so that full coverage on the paper ends at the solid. For
        // ink with paper 67 and solid 216 of 255 this gives (216 - 67) / (255 - 67) = 0.79, and
        // painting that over 67 leads back to 216. The limits catch solids that are lighter than
        // the paper.
        for (std::size_t k = 0; k < std::min(solid.size(), paper.size()); ++k)
            solid[k] = isLight(*output_) ? std::min(1.0, solid[k] / paper[k])
                                         : std::max(0.0, (solid[k] - paper[k]) / (1 - paper[k]));
        return solid;
    }
    std::vector<double> convert(const cmsCIELab& lab)
    {
        // Scales L*a*b* to 0 to 1 as ICC's 16-bit encoding does: a = 58 becomes 186 / 255.
        return convert(lab_, cmsSigLabData, {}, std::array{lab.L / 100, (lab.a + 128) / 255, (lab.b + 128) / 255});
    }
    std::vector<double> convert(std::unique_ptr<EXACTTRANSFORM>& transform, unsigned source, const std::string& profile,
                                std::span<const double> colour)
    {
        // Made at first use and kept. Later calls with the same transform ignore source and
        // profile, so each member must serve one source and one profile only. An empty answer
        // means failure.
        if (!transform) {
            auto from = source == cmsSigLabData ? labProfile() : profile.empty() ? srgbProfile() : openProfile(profile);
            if (!from) return {};
            // colours in RGB hold no paper
            const bool relative = source == cmsSigRgbData && request_.intent == INTENT_ABSOLUTE_COLORIMETRIC;
            transform = EXACTTRANSFORM::make({.source = source,
                                              .destination = output_->colourspace,
                                              .intent = relative ? INTENT_RELATIVE_COLORIMETRIC : request_.intent,
                                              // what was measured must stay as dark
                                              .black_point = request_.black_point && source != cmsSigLabData,
                                              .white_point = request_.white_point},
                                             std::move(from), output_);
            if (!transform) return {};
        }
        std::uint16_t from[4], to[16];
        for (std::size_t i = 0; i < colour.size(); ++i)
            from[i] = static_cast<std::uint16_t>(std::clamp(colour[i], 0.0, 1.0) * 65535 + 0.5);
        if (transform->convert(from, to, 1) != 0) return {};
        std::vector<double> solid;
        for (unsigned k = 0; k < transform->outputs(); ++k) solid.push_back(to[k] / 65535.0);
        return solid;
    }

    const PROFILEPOINTER output_;
    const PLATESREQUEST& request_;
    std::unique_ptr<EXACTTRANSFORM> lab_, rgb_, cmyk_;
    std::vector<double> paper_;  // of the press, in the output's channels
};

}  // namespace

std::unique_ptr<PLATESRENDERER> KX_PlatesRendererInitCMYKCOLOUR(const PLATESREQUEST& request)
{
    const auto output = openProfile(request.output_profile);
    if (!output) return nullptr;
    std::unique_ptr<PLATESRENDERER> renderer(new PLATESRENDERER);
    renderer->bits = request.bits;
    renderer->outputs = numActualsChannelsFromIccColourspace(output->colourspace);
    renderer->light_plates = request.rgb_plates;
    renderer->light_output = isLight(*output);
    renderer->paint_over = request.paint_over;
    renderer->adds = imagingSettings().old_merging;
    renderer->curves = request.dotgain;
    // coverage looks up a table by plate number, so there must be one for each colour; plates
    // without a curve get an empty one.
    renderer->curves.resize(request.colours.size());
    for (KXDOTGAINCURVE& curve : renderer->curves) renderer->tables.push_back(curveTable(curve, request.bits));

    // Starts with every plate painted by itself; those that find a channel of the input profile
    // are taken out below.
    std::vector<bool> painted(request.colours.size(), true);
    const std::string& input = request.rgb_plates ? request.rgb_profile : request.press_profile;
    if (!request.paint_over && !input.empty()) {
        const unsigned signature = ICCColourspaceFromFile(input);
        renderer->inputs = numActualsChannelsFromIccColourspace(signature);
        auto together = platesOfProfile(request, renderer->inputs);
        if (!together) return nullptr;
        renderer->together = std::move(*together);
        renderer->transform = KXCMSInit({.source = signature,
                                         .destination = output->colourspace,
                                         .source_profile = input,
                                         .destination_profile = request.output_profile,
                                         .intent = request.intent,
                                         .bits = request.bits,
                                         .retain_black = request.retain_black,
                                         .black_point = request.black_point,
                                         .white_point = request.white_point});
        if (!renderer->transform) return nullptr;
        for (const int plate : renderer->together)
            if (plate >= 0) painted[static_cast<std::size_t>(plate)] = false;
    }
    // Also holds when painting over a line, which was converted with the press's paper in it.
    // Under other intents paper is white and there is nothing to take off.
    const bool shows_paper = request.intent == INTENT_ABSOLUTE_COLORIMETRIC && !input.empty();
    SOLIDS solids(output, shows_paper ? openProfile(input) : nullptr, request);
    for (unsigned plate = 0; plate < request.colours.size(); ++plate) {
        if (!painted[plate]) continue;
        auto solid = solids.of(request.colours[plate]);
        // One colour that can't be converted fails the whole renderer, as leaving out its plate
        // would show a wrong picture.
        if (solid.empty()) return nullptr;
        renderer->paints.push_back({plate, std::move(solid)});
    }
    return renderer;
}

int KX_PlatesRendererPaint(const PLATESRENDERER& renderer, SERVER_COLOURSPACE space, void* to, std::size_t to_plane,
                           const void* from, std::size_t from_plane, unsigned pixels)
{
    const bool negative = space == CS_BLACK && renderer.light_output;  // grey is lightness, black is ink
    // Distances come in bytes but pointers below advance in samples, hence the halves.
    if (renderer.bits == 16)
        return paintLine(renderer, negative, static_cast<std::uint16_t*>(to), to_plane / 2,
                         static_cast<const std::uint16_t*>(from), from_plane / 2, pixels);
    return paintLine(renderer, negative, static_cast<std::uint8_t*>(to), to_plane,
                     static_cast<const std::uint8_t*>(from), from_plane, pixels);
}

void KXCalculateAlphaChannel(const void* planes, std::uint8_t* mask, unsigned channels, unsigned pixels, unsigned bits)
{
    std::fill_n(mask, pixels, std::uint8_t{0});
    for (unsigned k = 0; k < channels; ++k)
        for (unsigned x = 0; x < pixels; ++x) {
            // The planes are packed, `pixels` samples apart. 16-bit samples are read whole,
            // because one such as 256 has an empty low byte.
            const std::size_t i = std::size_t{k} * pixels + x;
            mask[x] |= (bits == 16 ? static_cast<const std::uint16_t*>(planes)[i]
                                   : static_cast<const std::uint8_t*>(planes)[i])
                           ? 255
                           : 0;
        }
}

void mergeSubtractiveBuffersUsingMasks(void* to, const void* second, const std::uint8_t* mask1,
                                       const std::uint8_t* mask2, unsigned pixels, unsigned bits, unsigned channels,
                                       std::size_t plane)
{
    // One distance, in bytes, serves both sets of planes.
    if (bits == 16)
        merge(static_cast<std::uint16_t*>(to), static_cast<const std::uint16_t*>(second), mask1, mask2, pixels,
              channels, plane / 2);
    else
        merge(static_cast<std::uint8_t*>(to), static_cast<const std::uint8_t*>(second), mask1, mask2, pixels, channels,
              plane);
}
