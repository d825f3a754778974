#pragma once

#include "kxlib/items/fields.h"

#include <cstdint>
#include <string>
#include <vector>

struct THUMBNAIL {  // type 31: a preview for a client
    unsigned job_id = 0, width = 0, height = 0;
    unsigned compressed = 0;  // 1: data is an LZ4 block (acceleration 5); 0: it did not shrink
    // RGB, 3 bytes a pixel, each byte less the same channel of the pixel before it in the row
    std::vector<std::uint8_t> data;
    KX_FIELDS(THUMBNAIL, job_id, width, height, compressed, data)
};

// The RGB preview of that file, scaled up or down to fit the box, at least 1 pixel a side: a baseline JPEG of quality
// 70 with the density that the scaled pixels have. Lines that can't be read are white. Empty after logging.
std::vector<std::uint8_t> previewToJpeg(const std::string& path, unsigned box_width, unsigned box_height);
// a bitmap file of 24 bits
std::vector<std::uint8_t> previewToBMP(const std::string& path, unsigned box_width, unsigned box_height);
