#pragma once
// Working memory of the calling thread.

#include <cstddef>
#include <cstdint>

class SCRATCH {  // taken in a scope and given back at its end, scopes may nest
public:
    SCRATCH();
    ~SCRATCH();
    SCRATCH(const SCRATCH&) = delete;
    std::uint8_t* bytes(std::size_t);  // 64-byte aligned, undefined content; after the first lines nothing is allocated

private:
    std::size_t block_, used_;  // where the thread's memory stood
};
