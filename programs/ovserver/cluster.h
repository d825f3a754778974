#pragma once
// Render nodes and the jobs that they work on.

#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "shared/render/slots.h"

#include <cstdint>
#include <memory>

struct CLUSTERNODE {                           // `local_server`, and std::list<std::shared_ptr<CLUSTERNODE>> `slave_list`
    PRODUCTINFO  product;
    SLAVESLOTS   image, render, asset;
    std::int64_t online_since = 0;
    bool         online = false;
};
struct SLAVEJOB {                              // job on a node
    unsigned     job_id = 0;
    KXQUEUE      queue = QUEUE_IMAGE;          // or QUEUE_RENDER
    KXRPC*       connection = nullptr;         // owned by SlaveJobThread
    std::shared_ptr<CLUSTERNODE> node;         // outlives a reload of the list
    KXJOB        job;
};
