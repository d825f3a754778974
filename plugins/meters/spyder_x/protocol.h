#pragma once
// The commands of the SpyderX. The device is open only during one of these functions, so it may be unplugged between
// them. They throw FAILURE.

#include "plugins/meters/common/instrument.h"

namespace spyder_x {

enum ERRORCODE : unsigned {
    BAD_REPLY = 0,  // of the wrong length, or with a status
    WRITE_FAILED = 0x10003,
    READ_FAILED = 0x10005,
    NO_CALIBRATION_CHOICE = 0x1000A,
    NO_USB = 0x10011,
    NO_DEVICE = 0x10012,
    CLAIM_FAILED = 0x10013,
    START_FAILED = 0x10014,
    WRONG_CHECKSUM = 0x10015
};
struct FAILURE {
    ERRORCODE code;
};

unsigned readHardwareVersion();
// This measures with one of the four calibrations that the instrument holds.
meters::XYZ ReadXYZ(std::uint8_t calibration);
unsigned ReadAmbientLight();

}  // namespace spyder_x
