#pragma once

#include "kxlib/items/input.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct POLLREQUEST {
    int          item_id = 0;     // input filter or book filter
    unsigned     flags = 0;       // 0 automatic, POLL_MANUAL
    unsigned     number = 0;
    bool         running = false;
    std::int64_t added = 0;
};

struct KXINPUT {                  // one published input of a page set-up or pool
    int          socket4 = -1, socket6 = -1;
    std::string  name;            // the page set-up's, or "asset drop"
    unsigned     kind = 0;        // INPUT_ mask of its row in kxinput_table
    int          item_id = 0;
    std::atomic<bool> stop = false;
    std::atomic<bool> stopped = true;   // no thread serves it
    unsigned     port = 0, actual_port = 0;
    KXKEY_ELEMENT key;            // page set-up or pool; ASSETDROP_KEY = {11, 0} marks the asset drop
    std::vector<PAGESETUPREF> members;
    std::string  drop_folder;
};

struct CHARTPRINT {
    std::optional<PAGESETUP> pagesetup;
    KXJOB        job;
    KXKEYTO<TYPE_CALCHECKCHART> chart_key;   // temporary chart item; unset = none
    int          slot = -1;       // measuring slot, -1 = none
};
