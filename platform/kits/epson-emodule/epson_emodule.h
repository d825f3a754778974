#pragma once
// Epson's E-modules. InitJob; for each page InitPage, BandOut every 64 lines, TerminatePageEx; DestroyJob.
// Numbers in comments are offsets in bytes. Fields named r1, r2 and so on are reserved and stay zero.

#include <cstddef>
#include <cstdint>

struct _RECT {
    std::int32_t left, top, right, bottom;
};
// The lines of a band.
struct tagBANDBMP {
    std::uint32_t bytesPerLine, zero;
    const void* data;
};
struct tagOSDEP3 {
    std::uint32_t zero[3];
};
struct tagTPINFOSTRUCT {
    std::uint32_t one, zero;
};
using EMODULEWRITE = bool (*)(void* context, char* data, unsigned length);  // false: not all written
// Where the module finds its helpers, and where it sends the print data.
struct tagOPTION {
    const char* module2;
    const char* module3;
    std::uint32_t kind;
    EMODULEWRITE write;
    void* context;
};
// Asks for the calibration data of the printer at an address, which go into the folder.
struct tag_CalibDataReq_1 {
    std::uint32_t one;
    const char* tool;
    std::uint32_t one2;
    const char* address;
    const char* folder;
};
struct tagBORDERLESS {
    std::uint32_t code /* 0x00020001 */, zero[2];
};
// The settings for advanced black-and-white photos.
struct tagABWPINFO {
    std::int32_t one, x, y, gamma, brightness, contrast, shadow, highlight, density, highlightPoint;
};
struct tagPATHINFO {
    std::uint32_t version;
    const char* module5;  // 8
    std::uint64_t r1;
    const char* module4;  // 24
    std::uint64_t r2[4];
    const char* address;  // 64
    const char* folder;   // 72
};
struct tagMEDIAADJUST {  // a field counts only with its bit in the mask
    std::uint16_t version;
    std::uint32_t mask, inkDuty;                                  // 0, 4, 8 (0x1)
    std::uint16_t feed, dryPerPass, thickness, suction, r1[2];    // 12 (0x2), 14 (0x4), 16 (0x8), 18 (0x10)
    std::uint16_t dryTime, platenGap, r2[2], rollTension, r3[9];  // 24 (0x40), 26 (0x80), 32 (0x400)
    std::uint32_t channelDuty[16];                                // 52 (0x100000)
    std::uint8_t r4[12];
};
struct EMODULETEXT {
    const void* data;
    std::uint32_t length;
};
// The names that the printer shows and logs.
struct tagJOBINFO {
    std::uint16_t version;
    EMODULETEXT one, application, document, host;  // 0, 8, 24, 40, 56
    std::uint32_t jobId;
    EMODULETEXT maker, system, paper, output;  // 72, 80, 96, 112, 128
};
// The job record.
struct _tagPRTSTRUCT3 {
    std::uint16_t version;
    std::uint32_t format, output, xdpi, ydpi, modeXdpi, modeYdpi;  // 0, 4, 8, 12, 16, 20, 24
    // 28, 32, 36, 40, 44, 48, 52, 56
    std::uint32_t paperWidth, paperLength, width, length, width2, length2, top, bottom;
    std::uint32_t media, bits, r1, modeFlags, jobFlags, r2, source, sheet;  // 60, 64, 72, 76, 84, 88
    std::uint16_t allOnes;
    std::uint32_t r3[2], output2;  // 92, 104
    tagBORDERLESS* borderless;
    std::uint64_t r4[2];
    tagMEDIAADJUST* adjust;
    tagJOBINFO* job;  // 112, 136, 144
    std::uint64_t r5[3];
    std::uint32_t extra;
    const char* module1;
    tagPATHINFO* paths;  // 176, 184, 192
    std::uint64_t r6[2];
    void* bandBuffer;
    std::uint32_t identifier;  // 216, 224
};
// The page record.
struct tagHTSTRUCT3 {
    std::uint16_t version;
    std::uint32_t colour, zero, page, r1[6], intent, r2[11];  // 0, 4, 8, 12, 40
    tagABWPINFO* abwp;                                        // 88
    std::uint64_t r3[2];
};
// A module exports these under their names, and each answers 0 for success. It may lack GetCalibData, GetInkAmount and
// one of BandOut and BandOut2.
struct EMODULEFUNCTIONS {
    std::int32_t (*InitJob)(void** job, _tagPRTSTRUCT3*, tagOPTION*);
    std::int32_t (*InitPage)(void* job, tagHTSTRUCT3*);
    std::int32_t (*BandOut)(void* job, const _RECT* band, tagBANDBMP* first, tagBANDBMP* second, const _RECT* page,
                            tagOSDEP3*);
    std::int32_t (*TerminatePage)(void* job);  // never called
    std::int32_t (*DestroyJob)(void* job);
    std::int32_t (*ResetJob)(void** job, _tagPRTSTRUCT3*, tagOPTION*);  // never called
    std::int32_t (*TerminatePageEx)(void* job, tagTPINFOSTRUCT*);
    std::int32_t (*BandOut2)(void* job, int bands, void** data, tagOSDEP3*);  // never called
    std::int32_t (*GetCalibData)(tag_CalibDataReq_1*, const char* xioPlugin);
    std::int32_t (*GetInkAmount)(void* job, std::uint32_t* amounts);  // never called
};

static_assert(sizeof(tagBANDBMP) == 16);
static_assert(sizeof(tagOPTION) == 40);
static_assert(sizeof(tag_CalibDataReq_1) == 40);
static_assert(sizeof(tagABWPINFO) == 40);
static_assert(sizeof(tagPATHINFO) == 80);
static_assert(sizeof(tagMEDIAADJUST) == 128);
static_assert(offsetof(tagMEDIAADJUST, channelDuty) == 52);
static_assert(sizeof(tagJOBINFO) == 144);
static_assert(sizeof(_tagPRTSTRUCT3) == 232);
static_assert(offsetof(_tagPRTSTRUCT3, output2) == 104);
static_assert(offsetof(_tagPRTSTRUCT3, extra) == 176);
static_assert(sizeof(tagHTSTRUCT3) == 112);
static_assert(offsetof(tagHTSTRUCT3, abwp) == 88);
