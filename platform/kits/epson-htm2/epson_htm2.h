#pragma once
// Epson's halftone modules. CreateInstance, StartJob; for each page StartPage, BandOut every 64 lines, EndPage; EndJob,
// DeleteInstance.

#include <cstddef>
#include <cstdint>

// The inks of one layer of a page, and the conversions that feed it.
struct tagEPHR_GROUP_INFO {
    std::int32_t inks;
    const std::int32_t* inkset;
    std::int32_t indexes;
    const std::int32_t* index;
};
// The paper. A page of one layer has no groups.
struct tagEPHR_BASE_INFO {
    std::int32_t zero, paperWidth, paperLength, groups;
    const tagEPHR_GROUP_INFO* group;
    std::uint8_t rest[16];
};
// The pixels of one layer, as the driver hands them over.
struct tagEPHR_IMAGE_INFO {
    std::int32_t xdpi, ydpi, width, height, cspace, inks;
    const std::int32_t* inkset;
    std::int32_t bytesPerPixel, zero;
};
// The inks into which the module converts the image with that index.
struct tagEPHR_CONVERT_INFO {
    std::int32_t index, inks;
    const std::int32_t* inkset;
    std::int32_t reprod;
    std::uint8_t rest[12];
};
// The place of a band on the page.
struct tagEPHR_AREA_INFO {
    std::int32_t left, top, right, bottom;
    std::uint8_t ones[16];
};
// The lines of a band, for one layer.
struct tagEPHR_BANDBMP_INFO {
    const void* data;
    std::uint32_t bytesPerLine, zero;
};
using EPHR_PARAM_ID = std::int32_t;
using EPHRWRITE = int (*)(void* user, signed char* data, int length);  // 1: all written, 0: not

// A module exports these with "EPHR_" before their names, and each answers 0 for success.
struct HTM2FUNCTIONS {
    int (*CreateInstance)(void** instance, const char* settingsPath, EPHRWRITE, void* user);  // user may be null
    int (*DeleteInstance)(void* instance);
    int (*StartJob)(void* instance);
    int (*EndJob)(void* instance);
    int (*StartPage)(void* instance, tagEPHR_BASE_INFO*, int images, tagEPHR_IMAGE_INFO*, int converts,
                     tagEPHR_CONVERT_INFO*);
    int (*EndPage)(void* instance, int value);  // 1 from Close, 0 given up
    int (*BandOut)(void* instance, unsigned one, tagEPHR_AREA_INFO*, int bitmaps, tagEPHR_BANDBMP_INFO*);
    int (*SetValue)(void* instance, EPHR_PARAM_ID, const void* data, int count);
    int (*GetValue)(void* instance, EPHR_PARAM_ID, void* data, int* count);  // in: capacity, out: number
    int (*EnumPmIndex)(void* instance, int* indices, int* count);            // null: only the count
    int (*EnumPmInfoID)(void* instance, EPHR_PARAM_ID* ids, int* count);
    int (*GetPmInfoValue)(void* instance, int printmode, EPHR_PARAM_ID, void* values, int* count);
};

static_assert(sizeof(tagEPHR_GROUP_INFO) == 32);
static_assert(sizeof(tagEPHR_BASE_INFO) == 40);
static_assert(sizeof(tagEPHR_IMAGE_INFO) == 40);
static_assert(sizeof(tagEPHR_CONVERT_INFO) == 32);
static_assert(sizeof(tagEPHR_AREA_INFO) == 32);
static_assert(sizeof(tagEPHR_BANDBMP_INFO) == 16);
