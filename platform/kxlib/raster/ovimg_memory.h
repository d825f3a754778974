#pragma once
// A page that is written or read holds rows of tiles in memory. It needs one, and more keep the cores busy. All pages
// of the process share the memory for those, so that many large ones at once don't use it up.

#include <cstddef>

class OVIMGMEMORY {
public:
    // Half of what other pages have left, but no more than `wanted` rows and at least one.
    OVIMGMEMORY(std::size_t row_bytes, std::size_t wanted);
    ~OVIMGMEMORY();
    OVIMGMEMORY(const OVIMGMEMORY&) = delete;

    std::size_t rows() const { return rows_; }

private:
    const std::size_t row_bytes_;
    std::size_t rows_ = 1;
};
