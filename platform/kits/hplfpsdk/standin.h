#pragma once
// What the files of the stand-in for HP's LFP SDK share. It packs a job into a PAM image for each page, with every
// setting as a comment. Its answers are the files "sample....xml" in lib/media/hp/MODEL, unless KX_KIT_DATA's directory
// has a file of that name. Beside the usual keys, hplfpsdk.json may have:
//   "status": [4, 9, 7, 9]    what getStatus answers in turn, the last one for ever; without it 9
//   "measured": 35            the number of patches that a measurement has; without it, as many as were asked for
//   "no_buffer": true         a measurement ends without any text
//   "port": 8085              printers on the network are asked for their documents: they get a file's name on a line,
//                             and what they send until they close is the answer
// Playing "acquireBuffer" acts as if the memory handler had no memory.

#include "kits/common/kit.h"
#include "kits/hplfpsdk/hplfpsdk.h"

#include <memory>

namespace standin {

extern KIT kit;

enum : unsigned {
    SUCCESS = 0,
    INVALID_PARAMETER = 1,
    INVALID_SEQUENCE = 3,
    NO_MEMORY = 5,
    CONNECTION_ERROR = 53,
    DEVICE_EXISTS = 55,
    FILE_NOT_FOUND = 56,
    UNKNOWN_MODEL = 62,
    NOT_INITIALISED = 65,
};

// Hands a text over in a buffer for hplfpsdk_deleteBuffer.
unsigned answer(const std::string& text, unsigned char** buffer, unsigned long* size);

struct RASTERCONFIG {
    std::string key;
    std::string channels;
    unsigned bits = 0;
};
HPLFPSDK::IJobPacker* newJobPacker(const RASTERCONFIG& config);
HPLFPSDK::ISolPacker* newSolPacker(const RASTERCONFIG& config);

}  // namespace standin
