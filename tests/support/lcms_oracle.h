#pragma once
// What lcms2 answers, for tests of faster ways.

#include <cstdint>
#include <lcms2.h>
#include <vector>

// Planar samples of 16 bits through a transform, pixel by pixel.
inline std::vector<std::uint16_t> convertPlanes(cmsHTRANSFORM transform, const std::vector<std::uint16_t>& planes,
                                                unsigned pixels)
{
    const unsigned inputs = T_CHANNELS(cmsGetTransformInputFormat(transform)),
                   outputs = T_CHANNELS(cmsGetTransformOutputFormat(transform));
    std::vector<std::uint16_t> answer(std::size_t{pixels} * outputs);
    for (unsigned x = 0; x < pixels; ++x) {
        std::uint16_t in[cmsMAXCHANNELS], out[cmsMAXCHANNELS];
        for (unsigned i = 0; i < inputs; ++i) in[i] = planes[std::size_t{i} * pixels + x];
        cmsDoTransform(transform, in, out, 1);
        for (unsigned i = 0; i < outputs; ++i) answer[std::size_t{i} * pixels + x] = out[i];
    }
    return answer;
}
