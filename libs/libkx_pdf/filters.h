#pragma once
// Decoding the data of streams.

#include "libs/libkx_pdf/scanner.h"

namespace pdf {

enum PDF_FILTER : unsigned { PDF_FILTER_FLATE = 0, PDF_FILTER_LZW = 1, PDF_FILTER_NONE = 2 };

struct ENCODING {
    PDF_FILTER filter = PDF_FILTER_NONE;
    std::uint64_t predictor = 1;
    std::uint64_t row_bytes = 1;  // without the tag that PNG prediction puts before each row
};

// The arguments are the values of /Filter and /DecodeParms. There is no result for an unknown filter or a chain of
// them.
std::optional<ENCODING> encodingOf(const std::string& filter, const std::string& parameters);

// The result is the decoded data of the `length` bytes at the offset.
std::optional<std::string> PDF_decode_stream(SOURCE& source, std::uint64_t offset, std::uint64_t length,
                                             const ENCODING& encoding);

}  // namespace pdf
