/*
 * Declares the binary interface of the library: a table of function pointers and the blocks of
 * memory that go through it. Most functions take a context and a document's number; ACCELDOCUMENT
 * goes to startDocument, ACCELSEGMENT and ACCELMEASUREMENT to startPage, and ACCELRESULT comes
 * back from measurement. Sizes and offsets are fixed by the library, so fields may be renamed but
 * not moved or resized. Plain numbers in the comments beside fields are byte offsets.
 */
#pragma once
// Epson's library that prints a chart and measures it with the printer's own instrument.

#include <cstddef>
#include <cstdint>

struct ACCELDOCUMENT {  // 2672
    // 0 to 48; 1/100 mm
    std::int32_t one, document, one2, c255, zero, xdpi, ydpi, width, length, zero2[2], width2, length2;
    char jobName[1028];
    // The 13 integers take 52 bytes and the name 1028, so this starts at 1080, a multiple of 8,
    // and needs no padding.
    std::uint64_t jobNameLength;  // 52, 1080
    char application[1024];
    std::uint64_t applicationLength;  // 1088, 2112
    std::int32_t c60, one3, zero3[2], one4, label, label2;
    // Starts at 2148 and fills the struct up to 2672 bytes. A field split off from it has to
    // shorten it by the same amount.
    std::uint8_t rest[524];  // 2120, 2124, 2136, 2140, 2144
};
// At more than 1 MiB this is large for a thread's stack.
struct ACCELMEASUREMENT {                                                     // 1106480
    std::int32_t ones[5], zero[3], ones2[2], zero2, two, zero3;               // 0, 32, 44
    std::int32_t perRow, rows, patchWidth, patchHeight, firstX, firstY, one;  // 52 to 76; 1/100 mm
    // Reaches from 80 to 1105964, where m2 has to lie.
    std::uint8_t rest[1105884];
    std::int32_t m2, m0;
    std::uint8_t rest2[508];  // 1105964, 1105968
};
// 532
struct ACCELSEGMENT {
    // Five integers and the 512 bytes below make 532. startPage takes a pointer to these with a
    // count, so a wrong size would misplace each one after the first.
    std::int32_t one, one2, dryingSeconds, c70, y;
    std::uint8_t rest[512];
};
// 520
struct ACCELINFO {
    std::int32_t first, spectroProofer;
    std::uint8_t rest[512];
};
// 1088
struct ACCELSTATUS {
    std::int32_t one, unread, code;
    std::uint8_t rest[1076];
};
// 32, 40: CGATS text
struct ACCELRESULT {
    // Keeps the pointer at offset 32 and the length at 40.
    std::uint8_t unread[32];
    const char* data;
    std::uint64_t length;
};
using ACCELCALLBACK = int (*)(void* context, int document, void* user);  // any thread

// The position in the table is what counts: with pointers of 8 bytes, slot 21 lies at byte 168.
struct ACCELFUNCTIONS {  // 44 pointers, filled by ACCEL_LoadFunction(library handle, table, 352); 0 success
    void* (*createContext)(int zero);                                                                     //  0
    int (*setPrinterModel)(void* context, const char* name, std::uint64_t length);                        //  1
    int (*releaseContext)(void* context, int zero);                                                       //  2
    int (*createDocument)(void* context, int* document);                                                  //  3
    int (*deleteDocument)(void* context, int document);                                                   //  4
    int (*startDocument)(void* context, int document, ACCELDOCUMENT*);                                    //  5
    int (*endDocument)(void* context, int document);                                                      //  6
    int (*setStatusCallback)(void* context, int document, ACCELCALLBACK, void* user);                     //  7
    int (*acknowledge)(void* context, int document);                                                      //  8
    int (*stopDocument)(void* context, int document);                                                     //  9
    int (*startPage)(void* context, int document, ACCELSEGMENT*, int count, ACCELMEASUREMENT*, int one);  // 10
    int (*write)(void* context, int document, const void* data, std::uint64_t length);                    // 11
    int (*endPage)(void* context, int document);  // 12  0x400002: call again
    // Holds slot 13, so that openConnection stays at slot 14, byte 112.
    void* unused13;
    int (*openConnection)(void* context, int four, const char* address, std::uint64_t length);  // 14
    int (*printerInfo)(void* context, ACCELINFO*);                                              // 15
    int (*status)(void* context, int document, ACCELSTATUS*);                                   // 16
    // Slots 17 to 20.
    void* unused17[4];
    ACCELRESULT* (*measurement)(void* context, int document, int one, int zero, int minusOne);  // 21
    int (*releaseMeasurement)(void* context, int document, ACCELRESULT*);                       // 22
    void* unused23[2];
    int (*setupLabel)(void* context, int document, int one, int one2, int top);  // 25  1/100 mm
    int (*drawLabel)(void* context, int document, int one);                      // 26
    int (*closeConnection)(void* context);                                       // 27
    void* unused28;
    int (*initialise)(int c256, const char* directory, std::uint64_t directoryLength, const char* temporary,
                      std::uint64_t temporaryLength, unsigned c0x80000000, int zero);  // 29
    int (*terminate)(int zero);                                                        // 30
    // Slots 31 to 43 complete the 44 pointers, 352 bytes, which is the size that the library is
    // told.
    void* unused31[13];
};

const ACCELFUNCTIONS* accel();  // null: not installed

// These checks stop the build when a size or a chosen offset shifts. Two neighbouring fields of
// the same type that change places would still pass, so the order needs care by hand.
static_assert(sizeof(ACCELDOCUMENT) == 2672);
static_assert(offsetof(ACCELDOCUMENT, label) == 2140);
static_assert(sizeof(ACCELMEASUREMENT) == 1106480);
static_assert(offsetof(ACCELMEASUREMENT, m2) == 1105964);
static_assert(sizeof(ACCELSEGMENT) == 532);
static_assert(sizeof(ACCELINFO) == 520);
static_assert(sizeof(ACCELSTATUS) == 1088);
static_assert(offsetof(ACCELRESULT, data) == 32);
// Holds only where a pointer has 8 bytes.
static_assert(sizeof(ACCELFUNCTIONS) == 352);
