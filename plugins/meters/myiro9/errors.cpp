#include "plugins/meters/myiro9/errors.h"

#include "plugins/meters/common/messages.h"

namespace myiro9 {

constexpr meters::ERRORTEXT texts[] = {
    {1001, "Invalid parameter"},
    {1002, "Device detection failure"},
    {1003, "Connection failure"},
    {1004, "Disconnection failure"},
    {1005, "Output buffer is not enough"},
    {1006, "Creation failure of a QR Code image."},
    {1007, "Communication error"},
    {1008, "Patch recognition failure in the clip region"},
    {1009, "Invalid parameter in QR code data"},
    {1010, "Memory allocate error"},
    {1101, "Busy (being processed)"},
    {1102, "couldn't use with disconnect state"},
    {1103, "couldn't use with connect state"},
    {1104, "couldn't use with the current SDK status"},
    {1105, "Invalid error (IP connection exists)"},
    {1106, "The number of the jobs which can be registered was exceeded."},
    {1107, "Job not found"},
    {1108, "couldn't use with registered jobs"},
    {1109, "Matching unperformed"},
    {1110, "Setting error for measurement data"},
    {1111, "Couldn’t get measurement result"},
    {1112, "Not available with Ethernet connection"},
    {1201, "fixed form detection failure"},
    {1202, "The plural adaptable insertion directions(0/90/180/270 degree) were found."},
    {1203, "The area is overlapped, but the number of lines discords."},
    {1204, "More than one area is overlapped."},
    {1205, "Area isn't overlapped."},
    {1206, "Area number disagreement"},
    {1209, "Other warning"},
    {1901, "warning: instrument has not been calibrated for at least 11 months"},
    {1999, "Other error"},
};

std::string Myiro9ErrorCodeToString(int code) { return meters::errorText(texts, code); }

}  // namespace myiro9
