#pragma once
// How often in a row a start has found a job active. A job that crashes a decoder or a driver would otherwise end the
// daemon again after every start. The counts lie in "<item database>.jobs.interrupted", which is there from a start to
// the next orderly stop.

#include <cstdint>
#include <map>
#include <vector>

struct ACTIVEJOB {  // it is another one once it has moved on or delivered a copy
    unsigned id = 0;
    std::int64_t position = 0;
    unsigned copies_printed = 0;
    auto operator<=>(const ACTIVEJOB&) const = default;
};

bool lastStopWasOrderly();
// Counts this start for these jobs and forgets all others.
std::map<ACTIVEJOB, unsigned> countInterruptions(const std::vector<ACTIVEJOB>& jobs);
void forgetInterruptions();  // at an orderly stop
