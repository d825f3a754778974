#include "programs/ovserver/inputs/incoming_job.h"

#include "kxlib/files/files.h"

KXJOB makeIncomingJob(const std::string& name, const std::string& source, const std::string& spool_path, std::uint64_t size,
                      KXKEY_ELEMENT pagesetup, const OWNERSHIP& owner)
{
    KXJOB job;
    job.ownership = owner;
    job.name = name;
    job.id = AllocateJobNo();
    job.source = source;
    job.size = size;
    job.pagesetup_key = pagesetup;
    job.input_pages.emplace_back().received_files.push_back({.path = spool_path, .size = size});
    return job;
}
