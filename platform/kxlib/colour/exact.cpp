/*
 * Converts 16-bit pixels from one ICC profile to another, or through a device link, with lcms2.
 * make opens the profiles, checks them against the request and settles the options; link builds
 * the transforms on the first convert and keeps them in links_. convert turns planes into pixels
 * and back around run, which applies the transforms, with L*a*b* corrections in between when there
 * are any, and then sets pure black and white by rules of their own. An empty vector or a null
 * transform in links_ switches off the step that would use it.
 */
#include "kxlib/colour/icc.h"
#include "kxlib/colour/profile.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imaging_settings.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <lcms2_plugin.h>

namespace {

constexpr unsigned absolute = INTENT_ABSOLUTE_COLORIMETRIC;

std::string text(unsigned signature)
{
    std::string name;
    for (int shift = 24; shift >= 0; shift -= 8) name += static_cast<char>(signature >> shift);
    return name;
}

// CMYK is 4CLR, and MCHn is nCLR.
bool fits(unsigned asked, unsigned found)
{
    const auto isInks = [](unsigned signature) {
        return signature == cmsSigCmykData || signature >> 8 == 0x4D4348 || (signature & 0xFFFFFF) == 0x434C52;
    };
    // lcms2 has four bits for the channel count in a pixel format, so 16 would spill into the next
    // field.
    const unsigned channels = numActualsChannelsFromIccColourspace(found);
    return channels > 0 && channels < 16 &&
           (asked == found ||
            (isInks(asked) && isInks(found) && numActualsChannelsFromIccColourspace(asked) == channels));
}

cmsUInt32Number formatOf(unsigned signature)
{
    // Two bytes a channel, pixel by pixel; for inks 0 is bare paper and 65535 is solid.
    return static_cast<cmsUInt32Number>(
               COLORSPACE_SH(_cmsLCMScolorSpace(static_cast<cmsColorSpaceSignature>(signature)))) |
           CHANNELS_SH(numActualsChannelsFromIccColourspace(signature)) | BYTES_SH(2);
}

bool isWhiteInk(unsigned signature)
{
    // True where white is the lack of ink. A colour space that isn't named here counts as inks.
    return signature != cmsSigGrayData && signature != cmsSigRgbData && signature != cmsSigLabData;
}

std::vector<std::uint16_t> whiteOf(unsigned signature)
{
    // L* 100 is 65535, and a neutral a* or b* is 128 in 8 bits, which makes 128 * 257 = 32896 in
    // 16.
    if (signature == cmsSigLabData) return {65535, 128 * 257, 128 * 257};
    return std::vector<std::uint16_t>(numActualsChannelsFromIccColourspace(signature),
                                      isWhiteInk(signature) ? 0 : 65535);
}

// How dark the tints of one ink are, from 0 for paper to 1 for its solid; they never get lighter. None: the profile
// doesn't say what its inks look like.
std::vector<double> darknessOfTints(const PROFILE& profile, unsigned ink)
{
    constexpr unsigned tints = 256;
    const PROFILEPOINTER lab = labProfile();
    const cmsHTRANSFORM to_lab =
        cmsCreateTransformTHR(lcmsContext(), profile.handle, formatOf(profile.colourspace), lab->handle, TYPE_Lab_DBL,
                              INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
    if (!to_lab) return {};
    const unsigned inks = numActualsChannelsFromIccColourspace(profile.colourspace);
    std::vector<std::uint16_t> colours(std::size_t{tints} * inks);
    // The other inks stay 0. The factor spreads 8 bits over 16: 255 * 257 = 65535.
    for (unsigned tint = 0; tint < tints; ++tint)
        colours[std::size_t{tint} * inks + ink] = static_cast<std::uint16_t>(tint * 257);
    std::vector<cmsCIELab> seen(tints);
    cmsDoTransform(to_lab, colours.data(), seen.data(), tints);
    cmsDeleteTransform(to_lab);

    std::vector<double> darkness(1);
    // With paper at L* 95 and the solid at 15 the range is 80, and a tint at 55 gets the darkness
    // 0.5. If the solid is no darker than the paper, the loop doesn't run and the answer is an
    // empty list.
    const double range = seen.front().L - seen.back().L;
    // The previous value as lower bound keeps the list ascending, which the search in tonesAsDark
    // needs. The solid ends it at 1, so that search finds an entry.
    for (unsigned tint = 1; tint < tints && range > 0; ++tint)
        darkness.push_back(std::clamp((seen.front().L - seen[tint].L) / range, darkness.back(), 1.0));
    return darkness.size() == tints ? darkness : std::vector<double>{};
}

// For each tint of the first ink the one of the second that is as dark, as a part of its solid.
std::vector<std::uint16_t> tonesAsDark(const std::vector<double>& first, const std::vector<double>& second)
{
    std::vector<std::uint16_t> tones;
    for (unsigned tint = 0; tint < 256; ++tint) {
        // Unless both lists are there, a tint keeps its own value: 128 gives 32896.
        double tone = tint;
        if (!first.empty() && !second.empty()) {
            // Finds the first entry that is at least as dark, then steps back towards the one
            // before. For 0.5 between entry 99 with 0.4 and entry 100 with 0.6 the tone is 100 -
            // 0.1 / 0.2 = 99.5. At the very first entry above equals below, and the test avoids a
            // division by zero.
            const auto darker = std::ranges::lower_bound(second, first[tint]);
            const double above = *darker, below = darker == second.begin() ? above : darker[-1];
            tone = double(darker - second.begin()) - (above > below ? (above - first[tint]) / (above - below) : 0);
        }
        tones.push_back(static_cast<std::uint16_t>(tone * 257 + 0.5));
    }
    return tones;
}

}  // namespace

std::optional<cmsCIELab> paperOf(const PROFILE& profile)
{
    const PROFILEPOINTER lab = labProfile();
    // The absolute intent keeps the paper's own colour; a relative one would map it to L* 100.
    const cmsHTRANSFORM to_lab =
        cmsCreateTransformTHR(lcmsContext(), profile.handle, formatOf(profile.colourspace), lab->handle, TYPE_Lab_DBL,
                              absolute, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
    if (!to_lab) return std::nullopt;
    cmsCIELab seen;
    cmsDoTransform(to_lab, whiteOf(profile.colourspace).data(), &seen, 1);
    cmsDeleteTransform(to_lab);
    return seen;
}

EXACTTRANSFORM::LINKS::~LINKS()
{
    for (const cmsHTRANSFORM transform : {whole, to_lab, from_lab, black})
        if (transform) cmsDeleteTransform(transform);
}
EXACTTRANSFORM::~EXACTTRANSFORM() = default;

std::unique_ptr<EXACTTRANSFORM> EXACTTRANSFORM::make(const CMSREQUEST& request)
{
    // A device link holds both ends of the conversion, so the request's two profiles are ignored.
    if (!request.devicelink_profile.empty()) {
        auto link = openProfile(request.devicelink_profile);
        return link ? make(request, std::move(link), nullptr) : nullptr;
    }
    const auto profileOf = [](unsigned signature, const std::string& path) {
        return signature == cmsSigLabData && path.empty() ? labProfile() : openProfile(path);
    };
    auto source = profileOf(request.source, request.source_profile);
    auto destination = source ? profileOf(request.destination, request.destination_profile) : nullptr;
    return destination ? make(request, std::move(source), std::move(destination)) : nullptr;
}

std::unique_ptr<EXACTTRANSFORM> EXACTTRANSFORM::make(const CMSREQUEST& request, PROFILEPOINTER source,
                                                     PROFILEPOINTER destination)
{
    // A device link names its output where other profiles name their connection space.
    const unsigned from = source->colourspace, to = destination ? destination->colourspace : source->connection;
    if (!fits(request.source, from) || !fits(request.destination, to)) {
        KXLOG(LOG_LEVEL_ERROR, "The ICC profiles lead from '%s' to '%s', not from '%s' to '%s'", text(from).c_str(),
              text(to).c_str(), text(request.source).c_str(), text(request.destination).c_str());
        return nullptr;
    }
    if (!destination && source->device_class != cmsSigLinkClass) {
        KXLOG(LOG_LEVEL_ERROR, "%s is no device link", request.devicelink_profile.c_str());
        return nullptr;
    }
    std::unique_ptr<EXACTTRANSFORM> made(new EXACTTRANSFORM);
    made->request_ = request;
    // Later code indexes tables of four by the intent, so a 7 becomes 3, the absolute one.
    made->request_.intent = std::min(request.intent, 3u);
    made->source_ = std::move(source);
    made->destination_ = std::move(destination);
    made->inputs_ = numActualsChannelsFromIccColourspace(from);
    made->outputs_ = numActualsChannelsFromIccColourspace(to);
    const bool white =
        made->request_.intent == absolute &&
        std::any_of(request.white_point.begin(), request.white_point.end(), [](double v) { return v > 0; });
    // A white point that doesn't count is cleared, so that it neither alters key nor reaches run.
    if (!white) made->request_.white_point = {};
    made->tweaked_ = made->destination_ && (white || request.tweak != ICCTWEAK{});
    // Some profiles' tables leave a trace of ink on white paper.
    const bool stays_white = made->request_.intent != absolute && !made->tweaked_;
    // With the absolute intent or a correction, white may properly become a tint of ink, so only
    // the setting maps it then. A device link never does.
    made->map_white_ = made->destination_ && (stays_white || imagingSettings().map_white);
    return made;
}

bool EXACTTRANSFORM::isIdentity() const { return destination_ && !tweaked_ && source_->digest == destination_->digest; }

std::string EXACTTRANSFORM::key() const
{
    const ICCTWEAK& t = request_.tweak;
    const auto& w = request_.white_point;
    char numbers[512];
    // %a writes a double exactly, so values that differ in the last bit give different keys. Black
    // retained in channel 3, with black point and white mapping on, gives 411; the 1 that is added
    // keeps channel 0 apart from no retaining.
    std::snprintf(numbers, sizeof numbers, " %u %u%d%d %a %a %a %a %a %a %a %a", request_.intent,
                  request_.retain_black ? 1 + request_.black_channel : 0, request_.black_point, map_white_, t.lightness,
                  t.contrast, t.chroma, t.a_shift, t.b_shift, w[0], w[1], w[2]);
    return source_->digest + ' ' + (destination_ ? destination_->digest : "link") + numbers;
}

unsigned EXACTTRANSFORM::ownPoints() const
{
    // Indexed by intent. The absolute one has no table of its own and shares that of the relative
    // one.
    constexpr cmsTagSignature tables[] = {cmsSigAToB0Tag, cmsSigAToB1Tag, cmsSigAToB2Tag, cmsSigAToB1Tag};
    for (const cmsTagSignature tag : {tables[request_.intent], cmsSigAToB0Tag}) {
        const auto* steps = cmsIsTag(source_->handle, tag)
                                ? static_cast<const cmsPipeline*>(cmsReadTag(source_->handle, tag))
                                : nullptr;
        for (const cmsStage* stage = steps ? cmsPipelineGetPtrToFirstStage(steps) : nullptr; stage;
             stage = cmsStageNext(stage))
            if (cmsStageType(stage) == cmsSigCLutElemType)
                return static_cast<const _cmsStageCLutData*>(cmsStageData(stage))->Params->nSamples[0];
    }
    return 0;
}

void EXACTTRANSFORM::link() const
{
    const cmsContext context = lcmsContext();
    // Without cmsFLAGS_NOOPTIMIZE lcms2 may fold the profiles into a coarser table of its own, at
    // a cost in accuracy.
    const cmsUInt32Number flags =
        cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE | (request_.black_point ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0);
    const cmsUInt32Number from = formatOf(source_->colourspace);
    if (!destination_) {
        cmsHPROFILE only[] = {source_->handle};
        links_.whole = cmsCreateMultiprofileTransformTHR(context, only, 1, from, formatOf(source_->connection),
                                                         request_.intent, flags);
        links_.usable = links_.whole;
        // For a device link the white and black members stay empty, so run does nothing beyond the
        // transform.
        return;
    }
    const cmsUInt32Number to = formatOf(destination_->colourspace);
    // Two halves let run change the L*a*b* values between them.
    if (tweaked_) {
        const PROFILEPOINTER lab = labProfile();
        const bool own_white =
            request_.white_point[0] > 0 || request_.white_point[1] > 0 || request_.white_point[2] > 0;
        links_.to_lab =
            cmsCreateTransformTHR(context, source_->handle, from, lab->handle, TYPE_Lab_DBL, request_.intent, flags);
        // With a white point in the request, run scales the colours to that paper itself; an
        // absolute second half would bring in the profile's paper as well.
        links_.from_lab =
            cmsCreateTransformTHR(context, lab->handle, TYPE_Lab_DBL, destination_->handle, to,
                                  own_white ? unsigned{INTENT_RELATIVE_COLORIMETRIC} : request_.intent, flags);
        links_.usable = links_.to_lab && links_.from_lab;
    } else {
        links_.whole =
            cmsCreateTransformTHR(context, source_->handle, from, destination_->handle, to, request_.intent, flags);
        links_.usable = links_.whole;
    }
    // Inks need a channel that can take the black; RGB and the like show it as a grey.
    const bool has_black = !isWhiteInk(destination_->colourspace) || request_.black_channel < outputs_;
    if (request_.retain_black && source_->colourspace == cmsSigCmykData && has_black) linkBlack(flags);
    links_.white_to = whiteOf(destination_->colourspace);
    if (map_white_) links_.white_from = whiteOf(source_->colourspace);
}

// Rounding leaves white a little short, which 16 bits would print as single dots.
bool EXACTTRANSFORM::isNearlyWhite(const std::uint16_t* answer) const
{
    constexpr int rounding = 16;  // of 65535
    // The test for empty matters: std::equal is true for no values, and all answers of a device
    // link would count as white. For CMYK an answer of 12, 0, 9, 0 is white, while 17 in one
    // channel is not.
    return !links_.white_to.empty() &&
           std::equal(links_.white_to.begin(), links_.white_to.end(), answer,
                      [](int white, int value) { return std::abs(white - value) <= rounding; });
}

void EXACTTRANSFORM::linkBlack(cmsUInt32Number flags) const
{
    // lcms2 has no absolute intent that keeps black, so the fourth entry repeats the relative one.
    constexpr cmsUInt32Number keeping[] = {
        INTENT_PRESERVE_K_ONLY_PERCEPTUAL, INTENT_PRESERVE_K_ONLY_RELATIVE_COLORIMETRIC,
        INTENT_PRESERVE_K_ONLY_SATURATION, INTENT_PRESERVE_K_ONLY_RELATIVE_COLORIMETRIC};
    const unsigned to = destination_->colourspace;
    if (!isWhiteInk(to)) {
        links_.black =
            cmsCreateTransformTHR(lcmsContext(), srgbProfile()->handle, formatOf(cmsSigRgbData), destination_->handle,
                                  formatOf(to), INTENT_RELATIVE_COLORIMETRIC, flags | cmsFLAGS_BLACKPOINTCOMPENSATION);
        // No list of tones stands in here, so a failure makes the whole conversion unusable.
        links_.usable = links_.usable && links_.black;
        return;
    }
    // lcms2 refuses a black whose solid is lighter than a tint of it; without a context it does so silently.
    if (to == cmsSigCmykData)
        links_.black = cmsCreateTransformTHR(nullptr, source_->handle, formatOf(source_->colourspace),
                                             destination_->handle, formatOf(to), keeping[request_.intent], flags);
    // Inks other than CMYK, and CMYK pairs that lcms2 refused, match black by its darkness
    // instead.
    if (!links_.black)
        links_.black_tones =
            tonesAsDark(darknessOfTints(*source_, 3), darknessOfTints(*destination_, request_.black_channel));
}

// Solid black stays solid, for text and lines without holes, however dark the ink is.
void EXACTTRANSFORM::convertBlack(std::uint16_t tint, std::uint16_t* answer) const
{
    const unsigned to = destination_->colourspace;
    if (!links_.black) {
        // Leads from 16 bits back to the 256 tones: 32768 / 257 is about 127.5, halfway between
        // tones 127 and 128. Solid gives 255, and the next index is held there.
        const double place = tint / 257.0;
        const auto below = static_cast<std::size_t>(place);
        const double tone = links_.black_tones[below],
                     above = links_.black_tones[std::min<std::size_t>(below + 1, 255)];
        std::fill_n(answer, outputs_, std::uint16_t{0});
        // A dark ink may match the source's solid before its own full tone, so 65535 bypasses the
        // list.
        answer[request_.black_channel] =
            tint == 65535 ? tint
                          : static_cast<std::uint16_t>(std::lround(std::lerp(tone, above, place - double(below))));
    } else if (to == cmsSigCmykData) {
        const std::uint16_t colour[4] = {0, 0, 0, tint};
        cmsDoTransform(links_.black, colour, answer, 1);
        // Whatever the transform put into the other inks, pure black stays in one ink.
        answer[0] = answer[1] = answer[2] = 0;
        if (tint == 65535) answer[3] = 65535;
    } else {
        const auto light = static_cast<std::uint16_t>(65535 - tint);
        const std::uint16_t grey[3] = {light, light, light};
        cmsDoTransform(links_.black, grey, answer, 1);
        if (light == 0) std::fill_n(answer, outputs_, std::uint16_t{0});
    }
}

void EXACTTRANSFORM::run(const std::uint16_t* from, std::uint16_t* to, unsigned pixels) const
{
    if (links_.whole) {
        cmsDoTransform(links_.whole, from, to, pixels);
    } else {
        std::vector<cmsCIELab> colours(pixels);
        cmsDoTransform(links_.to_lab, from, colours.data(), pixels);
        const ICCTWEAK& t = request_.tweak;
        const cmsCIELab white_lab{request_.white_point[0], request_.white_point[1], request_.white_point[2]};
        cmsCIEXYZ white;
        cmsLab2XYZ(nullptr, &white, &white_lab);
        const bool own_white = white.Y > 0;
        for (cmsCIELab& lab : colours) {
            // Contrast turns about L* 50: with 10 percent, 70 becomes 72. Lightness is added after
            // that.
            lab.L = std::clamp(50 + (lab.L - 50) * (1 + t.contrast / 100) + t.lightness, 0.0, 100.0);
            lab.a = lab.a * (1 + t.chroma / 100) + t.a_shift;
            lab.b = lab.b * (1 + t.chroma / 100) + t.b_shift;
            if (own_white) {  // what was measured, as seen beside this paper
                cmsCIEXYZ xyz;
                cmsLab2XYZ(nullptr, &xyz, &lab);
                // Moves the request's white point to D50, so that a colour equal to it becomes L*
                // 100 with a* and b* at 0.
                xyz.X *= cmsD50_XYZ()->X / white.X;
                xyz.Y *= cmsD50_XYZ()->Y / white.Y;
                xyz.Z *= cmsD50_XYZ()->Z / white.Z;
                cmsXYZ2Lab(nullptr, &lab, &xyz);
                lab.L = std::min(lab.L, 100.0);
            }
        }
        cmsDoTransform(links_.from_lab, colours.data(), to, pixels);
    }
    const bool keeps_black = links_.black || !links_.black_tones.empty();
    for (unsigned x = 0; x < pixels; ++x) {
        const std::uint16_t* colour = from + std::size_t{x} * inputs_;
        std::uint16_t* answer = to + std::size_t{x} * outputs_;
        // keeps_black comes first because it implies a CMYK source; in an RGB pixel colour[3]
        // would lie beyond its end.
        if (keeps_black && !colour[0] && !colour[1] && !colour[2] && colour[3]) convertBlack(colour[3], answer);
        const bool maps_white =
            !links_.white_from.empty() && std::equal(links_.white_from.begin(), links_.white_from.end(), colour);
        // Comes last, so a tint of black that falls within the rounding also ends as plain white.
        if (maps_white || isNearlyWhite(answer)) std::copy(links_.white_to.begin(), links_.white_to.end(), answer);
    }
}

int EXACTTRANSFORM::convert(const std::uint16_t* from, std::uint16_t* to, unsigned pixels) const
{
    // Threads that arrive together wait for one link, and afterwards links_ is only read. A
    // failure sticks: later calls also answer -1 and leave the output untouched.
    std::call_once(once_, [this] { link(); });
    if (!links_.usable) {
        KXLOG(LOG_LEVEL_ERROR, "The ICC profiles don't go together");
        return -1;
    }
    std::vector<std::uint16_t> colours(std::size_t{pixels} * inputs_), answers(std::size_t{pixels} * outputs_);
    // Planes become pixels: with 3 pixels and 4 channels, pixel 2 of plane 1 moves from from[5] to
    // colours[9].
    for (unsigned i = 0; i < inputs_; ++i)
        for (std::size_t x = 0; x < pixels; ++x) colours[x * inputs_ + i] = from[std::size_t{i} * pixels + x];
    run(colours.data(), answers.data(), pixels);
    for (unsigned i = 0; i < outputs_; ++i)
        for (std::size_t x = 0; x < pixels; ++x) to[std::size_t{i} * pixels + x] = answers[x * outputs_ + i];
    return 0;
}
