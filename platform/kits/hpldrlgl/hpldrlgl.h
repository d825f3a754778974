#pragma once
// HP's raster library. A job: JobStart; for each page PageStart, RasterStart, the rows, RasterEnd, PageEnd; JobEnd or
// JobAbort. Callers hold hpRasterlibMutex().

#include <cstddef>
#include <cstdint>

// 1/9600 inch
struct HPMARGINS {
    std::uint32_t left, top, right, bottom;
};
// small, normal, extended
struct HPPAPERSOURCE {
    char name[28];
    HPMARGINS margins[3];
    std::uint8_t rest[16];
};
struct HPPRINTERINFO {   // 1552 bytes
    std::uint32_t size;  //    0  1552
    std::uint8_t unread1[116];
    HPPAPERSOURCE paperSources[10];  //  120
    std::uint32_t paperSourceCount;  // 1040
    std::uint32_t capabilities1;     // 1044
    std::uint32_t capabilities2;     // 1048
    std::uint8_t unread2[48];
    std::uint32_t continuousPrinting;  // 1100
    std::uint8_t unread3[440];
    struct {
        std::uint16_t left, top, right, bottom;
    } overspray;  // 1544  1/9600 inch
};
// Given to JobStart as "%p" texts. Answers the number of bytes written.
using HPDRLGLWRITE = std::size_t (*)(const void* data, unsigned length, void* userData);

struct HpldrlglKit {  // exports "HPDRLGL_" + name; 0 success, else an error code
    int (*QueryPrinterInfo)(const char* model, HPPRINTERINFO* info, int zero);
    int (*QueryPrinterInfoXML)(const char* model, char* buffer, std::uint32_t* size, int zero);
    int (*JobStart)(void** job, const char* jobXml);
    int (*PageStart)(void* job, const char* pageXml);
    int (*RasterStart)(void* job, const char* rasterXml, int zero1, int zero2, int zero3, unsigned width,
                       unsigned height, unsigned width2, unsigned height2);
    int (*RasterRow)(void* job, const void* row);
    int (*RasterEnd)(void* job);
    int (*EmbedPrintPreview)(void* job, const void* jpeg, unsigned length);
    int (*PageEnd)(void* job);
    int (*JobEnd)(void* job);    // success frees the handle
    int (*JobAbort)(void* job);  // frees it always; never writes
    int (*ReconfigureMediaSettingsByBuffer)(const char* model, const void* settings, unsigned length);
};

const HpldrlglKit* hpldrlgl();  // null: not installed

static_assert(sizeof(HPPRINTERINFO) == 1552);
static_assert(offsetof(HPPRINTERINFO, paperSources) == 120);
static_assert(offsetof(HPPRINTERINFO, paperSourceCount) == 1040);
static_assert(offsetof(HPPRINTERINFO, continuousPrinting) == 1100);
static_assert(offsetof(HPPRINTERINFO, overspray) == 1544);
