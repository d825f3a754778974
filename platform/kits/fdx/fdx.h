#pragma once
// The library of the FDX hand-held instruments: strips, spots and displays.

#include <cstddef>
#include <cstdint>

// 44
struct FDXPORT {
    std::int32_t type /* 0 Ethernet, 1 USB */;
    char port[36];
    std::int32_t serial;
};
struct FDXDESCRIPTOR {
    float* values;
    std::int32_t capacity;
};
// 796: 0, 4, 12, 16
struct FDXREQUEST {
    std::int32_t condition, two, r1, densityStatus, kind;
    std::uint8_t rest[776];
};
// 0 spot, 1 strip, 2 display kind 1, 3 other display kind
struct FDXCONDITION {
    std::int32_t code, zero;
};
struct FDXSOUND {
    std::uint8_t on, rest[15];
};
using FDXEVENT = void (*)(int event, int value, int error);  // a thread of the kit
struct FdxKit {                                              // exports "FDX_" + name; negative: error code
    int (*GetDevicePortList)(FDXPORT* orNull, int* count, int capacity);
    int (*Connect)(const FDXPORT*, int ten);
    void (*Disconnect)();
    void (*RegisterDeviceEventHandler)(FDXEVENT);
    void (*SetSoundSetting)(const FDXSOUND*);
    int (*SetMeasureCondition)(const FDXCONDITION*);
    int (*SetCalibration)(int type);  // 0 white tile, 1, 2 display
    int (*Calibration)(int type);
    int (*StartMeasurement)();
    int (*StopMeasurement)();
    int (*GetMeasureData)(FDXDESCRIPTOR* orNull, int* count, int* status, int descriptors, const FDXREQUEST*);
};

const FdxKit* fdx();  // null: not installed

static_assert(sizeof(FDXPORT) == 44);
static_assert(sizeof(FDXREQUEST) == 796);
static_assert(offsetof(FDXREQUEST, kind) == 16);
