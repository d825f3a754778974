#pragma once
// The packets that frame a job, in a print file or on the spectro channel. Each function appends to the buffer.

#include "libs/libkx_canon/cpca2/packets.h"

#include <string_view>

namespace canon {

// A text as the value of an attribute, cut to 32 bytes.
void appendCPCA2Text(KXMEMBUF& parameters, std::string_view text);

struct CPCA2JOBSTART {
    std::string_view name;
    bool store = false;            // the printer keeps the job after printing it
    bool printer_screens = false;  // such jobs carry one more attribute
};
// The first three packets of a job: its description, the sending application, and the present time.
void appendCPCA2JobStart(KXMEMBUF& buffer, const CPCA2JOBSTART& job);
// The method that hands over the setting canon_application_key.
void appendCPCA2ApplicationKey(KXMEMBUF& buffer);
// The three packets that open the job's binder and its document.
void appendCPCA2DocumentStart(KXMEMBUF& buffer);
// The document's medium and its size in tenths of a millimetre. The last byte depends on the kind of job.
void appendCPCA2Paper(KXMEMBUF& buffer, std::uint8_t medium, unsigned width, unsigned length, std::uint8_t last_byte);
// The four packets that close the document, the binder and the job.
void appendCPCA2JobEnd(KXMEMBUF& buffer);

}  // namespace canon
