#pragma once
// Canon's library of media, print modes and tables. Create and the tables tell their size when they get no memory.

#include <cstddef>
#include <cstdint>

// callers read words 0 and 1
struct IPFMMEDIAID {
    std::uint16_t word[12];
};
struct IpfmKit {  // exports "IPFML_" + name; 1 success
    using U16 = unsigned short;
    using U64 = unsigned long long;
    using ID = const IPFMMEDIAID*;
    using SEL = const U16*;
    U16(*Create)
    (const char* model, const char* directory, void* memory, U64* memorySize, void* null, char* buffer,
     U64* bufferSize);
    U16 (*Init)(void* handle);
    U16 (*Terminate)(void* handle);  // the caller frees the memory afterwards
    U16 (*MediaCount)(void* handle, int colourMode, U16* count);
    U16 (*MediaID)(void* handle, int colourMode, U16 mediaNumber, IPFMMEDIAID* id);  // numbers from 1
    // with its NUL
    U16 (*MediaString)(void* handle, int colourMode, ID, const char* language, char* buffer, U64* length);
    U16 (*FilterOptimizeMode)(void* handle, int colourMode, ID, U16 bit);  // 4 image, 2 line drawing and text, 1 office
    U16 (*OptimizeModeOption)(void* handle, int colourMode, ID, void* option8);  // word 0 bit 15: fine text and lines
    U16 (*SupportedPrintQuality)(void* handle, int colourMode, ID, U16* mask);   // 1 draft, 2 normal, 4 high
    U16 (*SupportedResolution)(void* handle, int colourMode, ID, U16 qualityBit, U16* mask);  // 1, 2, 4, 8
    // byte 1 bit 0, bit 4; word 0 bit 15
    U16 (*ResolutionOption)(void* handle, int colourMode, ID, SEL, void* option4);
    U16 (*SupportedResoParam)(void* handle, int colourMode, ID, SEL, U16 parameters[4]);
    U16 (*TableInputGamma)(void* handle, U16 inputGammaSelector, void* buffer, U64* size);
    U16 (*TableCSC)(void* handle, int lutSet, int one, int intent, ID, SEL, void* buffer, U64* size);
    U16 (*TableOutputGamma)(void* handle, int colourMode, int lutSet, ID, SEL, void* buffer, U64* size);
    U16 (*TableResConv)(void* handle, int colourMode, int lutSet, ID, SEL, void* buffer, U64* size);
    U16 (*TableED)(void* handle, int colourMode, int lutSet, ID, SEL, void* buffer, U64* size);
    U16 (*TableIndexData)(void* handle, int colourMode, int lutSet, ID, SEL, void* buffer, U64* size);
};

const IpfmKit* ipfmlib();  // null: not installed

static_assert(sizeof(IPFMMEDIAID) == 24);
