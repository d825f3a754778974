#pragma once
// What a module is told about a job besides its pixels.

#include "kxlib/items/job.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace epson_modules {

// The network address of the printer that the job's page set-up belongs to, fit to be the name of a file or directory.
// It is empty when the printer has none.
std::string printerAddressOf(const KXJOB& job);

// The beginning of a UTF-8 text that fits into so many bytes, without half a character at its end.
std::string cutToBytes(std::string_view text, std::size_t bytes);

// A JPEG picture of the job for the printer's display, of at most 54 x 54 pixels. It has no bytes when the job has no
// preview. There is none, after logging, when the preview can't be read.
std::optional<std::vector<std::uint8_t>> thumbnailOf(const KXJOB& job);

}  // namespace epson_modules
