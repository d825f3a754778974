/*
 * Describes the binary interface of the measuring library: two records whose fields must sit at
 * fixed byte offsets, and a table of function pointers that speclib() hands out. A caller fills a
 * target, passes it to InitTarget and the measuring calls, reads the patches through its results
 * pointer and gives them back with FreeTarget. Single spots bypass the target and are read through
 * Get_s_SpectroData.
 */
#pragma once
// The library of the measuring tables that move a head over a chart.

#include <cstddef>
#include <cstdint>

struct SPECLIBPATCH {  // 7896
    // 48, 72, 80, 2976 (380 nm, 10 nm)
    std::uint8_t r1[48];
    double L;
    double r2[2];
    double a, b;
    std::uint8_t r3[2888];
    // 41 values in steps of 10 nm from 380 nm, so the last one is at 380 + 40 * 10 = 780 nm.
    double spectrum[41];
    std::uint8_t r4[4592];
};
// Numbers in field names are byte offsets. Packing is needed because three lies at 1260, which is
// no multiple of 8 and would otherwise be padded to 1264; aligned(8) then restores the alignment
// that packing takes from the whole record.
struct SPECLIBTARGET {  // 7072
    // 32 to 64, mm
    std::uint8_t r1[32];
    std::int32_t perRow, rows, patches;
    std::int32_t one44, one48;
    std::uint8_t r2[4];
    double width, height;
    std::uint8_t r3[304];
    std::int32_t one376, one380;
    std::uint8_t r4[516];
    std::int32_t ones900[4];
    std::uint8_t r5[4];
    SPECLIBPATCH** results;  // 920  an array of rows, made by the measurement
    // 928, 1260 ...
    char originator[332];
    std::int64_t three;
    std::int32_t one1268;
    std::uint8_t r6[1324];
    std::int32_t one2596;
    std::uint8_t r7[12];
    std::int32_t c2612, aperture;
    std::uint8_t r8[3624];
    std::int32_t one6244;
    std::uint8_t r9[620];
    std::int32_t condition;
    std::uint8_t r10[200];  // 6868
} __attribute__((packed, aligned(8)));
using SPECTROHANDLER = int (*)(...);            // answers 1
struct SpeclibKit {                             // exports "Spectro_" + name; non-zero success
    int (*GetInstrument)(int zero, int zero2);  // result not used
    void (*Set_s_pSpectroPath)(const char* directory);
    int (*OpenTcpConnection)(const char* host, int port);  // 1 connected
    void (*Set_s_nEnableSocket)(int on);
    void (*CloseTcpConnection)();
    int (*Init)(int zero, int zero2);
    const char* (*Get_s_pModel)();
    void (*Close)();
    void (*Set_s_bCancel)(int on);  // any thread; ends a running call
    void (*SetErrorHandler)(SPECTROHANDLER);
    void (*SetDebugMessageHandler)(SPECTROHANDLER);
    void (*SetProgressor)(SPECTROHANDLER);
    void (*SetDoEventsHandler)(SPECTROHANDLER /* null */);
    int (*SendCommand)(const char* textWithCr);
    double (*GetAperture)();
    int (*SetAperture)(int mm);
    int (*SetReflection)(int zero);
    int (*SetTransmission)(int zero);
    int (*Calibrate)();
    int (*Get_s_nXYTableHomeX)();
    int (*Get_s_nXYTableHomeY)();
    int (*Get_s_nXYTableMaxX)();
    int (*moveabsxy)(int x, int y);
    int (*InitTarget)(SPECLIBTARGET*);
    int (*AutoPositioning)(SPECLIBTARGET*, int zero);
    int (*MeasureTarget)(SPECLIBTARGET*);
    int (*MeasureLine)(SPECLIBTARGET*, int row);
    void (*FreeTarget)(SPECLIBTARGET*);  // frees the results only
    int (*MeasureSpotMode)();
    const SPECLIBPATCH* (*Get_s_SpectroData)();  // or null
};

const SpeclibKit* speclib();  // null: not installed

// Changing a field means resizing the filler beside it. For a patch, 88 + 2888 = 2976 starts the
// spectrum, and 2976 + 41 * 8 + 4592 = 7896 ends the record.
static_assert(sizeof(SPECLIBPATCH) == 7896);
static_assert(offsetof(SPECLIBPATCH, spectrum) == 2976);
static_assert(sizeof(SPECLIBTARGET) == 7072);
static_assert(offsetof(SPECLIBTARGET, results) == 920);
static_assert(offsetof(SPECLIBTARGET, three) == 1260);
static_assert(offsetof(SPECLIBTARGET, condition) == 6868);
