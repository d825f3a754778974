#pragma once
// The library of the FD9 chart reader, which finds the patches of a chart by itself.

#include <cstddef>
#include <cstdint>

// 44: 0, 4, 36
struct FD9DEVICE {
    std::int32_t type /* 0 Ethernet, 1 USB */;
    char name[32];
    char serial[8];
};
struct FD9CAPTURE {
    std::uint8_t data[1172];
};
// 32
struct FD9IMAGE {
    std::uint8_t head[16];
    void* buffer;
    std::int32_t size, zero;
};
// 3448: 12
struct FD9RECOGNITION {
    std::int32_t unread[3], patches;
    std::uint8_t rest[3432];
};
struct FD9STATUS {
    std::uint8_t data[12];
};
using FD9EVENT = void (*)(int status, int, int, int measured);  // a thread of the kit
struct Fd9Kit {                                                 // exports "FD9_" + name; 0 and 1901 success
    int (*RegisterDeviceEventHandler)(FD9EVENT orNull);
    int (*GetDeviceList)(FD9DEVICE*, int* count, int* capacity);
    int (*Connect)(const FD9DEVICE*, const char* application);
    int (*Disconnect)();
    int (*StartCapture)();
    int (*GetCaptureResult)(int* request /* 1 */, FD9CAPTURE*, int* imageSize, FD9IMAGE* orNull);
    int (*StartPatchRecognition)(int* zero, void* null, void* null2, int* rows, int* perRow);
    int (*GetPatchRecognitionResult2)(int* out, void* null, FD9RECOGNITION*);
    int (*StartMeasurement2)(int* one, int* one2);
    int (*StopMeasurement)(char* one);
    int (*ExitMeasurement)(int* zero, int zero2);  // also called from inside the handler
    int (*SetOption)(int* option, int* value);
    int (*GetData)(FD9STATUS*, float* values, int* kind /* 36 spectrum, 3 L*a*b* */, int* address /* 0, row, column */);
};

const Fd9Kit* fd9();  // null: not installed

static_assert(sizeof(FD9DEVICE) == 44);
static_assert(sizeof(FD9IMAGE) == 32);
static_assert(sizeof(FD9RECOGNITION) == 3448);
