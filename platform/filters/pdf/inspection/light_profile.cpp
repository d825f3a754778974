/*
 * Builds a CMYK profile in memory whose inks act like the light of an RGB screen: cyan, magenta
 * and yellow take away red, green and blue, and black takes away everything. makeLightProfile
 * reads the three colours and curves of an RGB profile into LIGHTS. From these, writeInksToLight
 * makes the table from inks to XYZ, and writeLightToInks the one back, which leaves black empty.
 */
#include "light_profile.h"

#include "../preload/light_profile.h"

#include <array>
#include <cmath>
#include <lcms2.h>
#include <memory>
#include <vector>

namespace {

constexpr unsigned STEPS = 4096;                    // of each curve
// A table's 16 bits reach almost to 2, so an XYZ of 1 is stored as 32768.
constexpr double HIGHEST_XYZ = 1 + 32767. / 32768;  // that a table can hold
constexpr cmsUInt16Number FULL = 65535;

struct CLOSEPROFILE {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using PROFILE = std::unique_ptr<void, CLOSEPROFILE>;
struct FREECURVE {
    void operator()(cmsToneCurve* curve) const { cmsFreeToneCurve(curve); }
};
using CURVE = std::unique_ptr<cmsToneCurve, FREECURVE>;

// The curves belong to the RGB profile they were read from, which has to stay open while they are
// used.
struct LIGHTS {
    std::array<cmsCIEXYZ, 3> colours;           // red, green and blue
    std::array<const cmsToneCurve*, 3> curves;  // from a value to light
};

// False if a colour or curve is missing, as in a profile made of tables; lights may then be filled
// in part.
bool readLights(cmsHPROFILE rgb, LIGHTS& lights)
{
    constexpr cmsTagSignature colours[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag},
                              curves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
    for (unsigned i = 0; i < 3; ++i) {
        const auto* const colour = static_cast<const cmsCIEXYZ*>(cmsReadTag(rgb, colours[i]));
        lights.curves[i] = static_cast<const cmsToneCurve*>(cmsReadTag(rgb, curves[i]));
        if (!colour || !lights.curves[i]) return false;
        lights.colours[i] = *colour;
    }
    return true;
}

template <class Value> CURVE curve(const Value& value)
{
    std::vector<cmsUInt16Number> table(STEPS);
    // The ends are met exactly: step 0 gives 0 and step 4095 gives 65535.
    for (unsigned i = 0; i < STEPS; ++i) table[i] = value(cmsUInt16Number(i * FULL / (STEPS - 1)));
    return CURVE(cmsBuildTabulatedToneCurve16(nullptr, STEPS, table.data()));
}

void addCurves(cmsPipeline* pipeline, const std::vector<CURVE>& curves)
{
    std::vector<cmsToneCurve*> list;
    for (const CURVE& one : curves) list.push_back(one.get());
    // The stage takes copies of the curves, so the caller's may go afterwards.
    cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocToneCurves(nullptr, unsigned(list.size()), list.data()));
}

// Curves that change nothing, for the side of a table that has light or XYZ in three channels.
void addStraightCurves(cmsPipeline* pipeline)
{
    std::vector<CURVE> curves;
    for (unsigned i = 0; i < 3; ++i) curves.emplace_back(cmsBuildGamma(nullptr, 1));
    addCurves(pipeline, curves);
}

// Light adds up, so the corners of the cube say all.
void writeInksToLight(cmsHPROFILE profile, const LIGHTS& lights)
{
    std::vector<CURVE> curves;
    for (const cmsToneCurve* const light : lights.curves)
        curves.push_back(curve([&](unsigned ink) { return cmsEvalToneCurve16(light, cmsUInt16Number(FULL - ink)); }));
    // The fourth channel is turned round as well: no black ink gives 65535, full black 0.
    curves.push_back(curve([](unsigned ink) { return cmsUInt16Number(FULL - ink); }));
    // The first channel is the highest bit, the last the lowest. Corner 9, binary 1001, is red
    // light without black and gets red's XYZ; corner 8 is the same under full black and stays 0.
    constexpr unsigned corners = 16, not_black = 1;
    std::array<cmsUInt16Number, 3 * corners> table{};
    for (unsigned corner = 0; corner < corners; ++corner) {
        cmsCIEXYZ sum{};
        for (unsigned i = 0; i < 3; ++i)
            if (corner & not_black && corner >> (3 - i) & 1) {
                sum.X += lights.colours[i].X;
                sum.Y += lights.colours[i].Y;
                sum.Z += lights.colours[i].Z;
            }
        for (unsigned i = 0; i < 3; ++i)
            table[3 * corner + i] = cmsUInt16Number(std::lround((&sum.X)[i] / HIGHEST_XYZ * FULL));
    }
    cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, 4, 3);
    addCurves(pipeline, curves);
    cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocCLut16bit(nullptr, 2, 4, 3, table.data()));
    addStraightCurves(pipeline);
    cmsWriteTag(profile, cmsSigAToB0Tag, pipeline);
    // The profile has its own copy of the tag by now.
    cmsPipelineFree(pipeline);
}

void writeLightToInks(cmsHPROFILE profile, const LIGHTS& lights)
{
    // The inverse of the matrix whose columns are red, green and blue: its rows are their cross products.
    const auto cross = [](const cmsCIEXYZ& a, const cmsCIEXYZ& b) {
        return cmsCIEXYZ{a.Y * b.Z - a.Z * b.Y, a.Z * b.X - a.X * b.Z, a.X * b.Y - a.Y * b.X};
    };
    const auto& [red, green, blue] = lights.colours;
    const cmsCIEXYZ rows[] = {cross(green, blue), cross(blue, red), cross(red, green)};
    // Divides by the determinant. HIGHEST_XYZ makes up for the scale of the input, in which an XYZ
    // of 1 arrives as about a half. The white of the three colours together thus gives 1 in each
    // channel.
    const double scale = HIGHEST_XYZ / (red.X * rows[0].X + red.Y * rows[0].Y + red.Z * rows[0].Z);
    std::array<double, 9> matrix;
    for (unsigned i = 0; i < matrix.size(); ++i) matrix[i] = (&rows[i / 3].X)[i % 3] * scale;

    constexpr unsigned corners = 8;
    std::array<cmsUInt16Number, 4 * corners> table{};  // black stays empty
    // The table only adds the fourth channel and passes the three lights on: corner 5, binary 101,
    // gives full red and blue and no green.
    for (unsigned corner = 0; corner < corners; ++corner)
        for (unsigned i = 0; i < 3; ++i) table[4 * corner + i] = corner >> (2 - i) & 1 ? FULL : 0;

    std::vector<CURVE> curves;
    for (const cmsToneCurve* const light : lights.curves) {
        // From light back to the value, whose complement is the ink: full light gives 0. The curve
        // is sampled at once, so back needn't outlive this turn.
        const CURVE back(cmsReverseToneCurveEx(STEPS, light));
        curves.push_back(curve(
            [&](cmsUInt16Number value) { return cmsUInt16Number(FULL - cmsEvalToneCurve16(back.get(), value)); }));
    }
    curves.push_back(curve([](cmsUInt16Number value) { return value; }));

    cmsPipeline* const pipeline = cmsPipelineAlloc(nullptr, 3, 4);
    // The matrix has to come first, as it works on XYZ; what follows works on light.
    cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocMatrix(nullptr, 3, 3, matrix.data(), nullptr));
    addStraightCurves(pipeline);
    cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocCLut16bit(nullptr, 2, 3, 4, table.data()));
    addCurves(pipeline, curves);
    cmsWriteTag(profile, cmsSigBToA0Tag, pipeline);
    cmsPipelineFree(pipeline);
}

}  // namespace

std::string makeLightProfile(const std::string& rgb_profile)
{
    PROFILE rgb(cmsOpenProfileFromFile(rgb_profile.c_str(), "r"));
    LIGHTS lights;
    if (!rgb || !readLights(rgb.get(), lights)) {
        // A profile that can't be opened or lacks a part gives way to sRGB, which fills all of
        // lights anew.
        rgb.reset(cmsCreate_sRGBProfile());
        readLights(rgb.get(), lights);
    }
    const PROFILE profile(cmsCreateProfilePlaceholder(nullptr));
    // A profile of version 2 stores both pipelines as plain 16 bit tables.
    cmsSetProfileVersion(profile.get(), 2.1);
    cmsSetDeviceClass(profile.get(), cmsSigOutputClass);
    cmsSetColorSpace(profile.get(), cmsSigCmykData);
    cmsSetPCS(profile.get(), cmsSigXYZData);
    cmsSetHeaderModel(profile.get(), LIGHT_PROFILE_MODEL);
    cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ());
    writeInksToLight(profile.get(), lights);
    writeLightToInks(profile.get(), lights);

    cmsUInt32Number size = 0;
    // Without a buffer this only tells the size; the second call writes the bytes.
    cmsSaveProfileToMem(profile.get(), nullptr, &size);
    std::string bytes(size, '\0');
    cmsSaveProfileToMem(profile.get(), bytes.data(), &size);
    return bytes;
}
