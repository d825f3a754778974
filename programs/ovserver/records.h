#pragma once

#include <cstdint>

struct POLLREQUEST {
    int          item_id = 0;     // input filter or book filter
    unsigned     flags = 0;       // 0 automatic, POLL_MANUAL
    unsigned     number = 0;
    bool         running = false;
    std::int64_t added = 0;
};
