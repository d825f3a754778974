#pragma once
// Input filters, as clients and the queue managers ask for them.

#include "kxlib/plugins/input_filter.h"

#include <string>
#include <vector>

std::vector<PLUGINENTRY> GetInputFilterInfoList();  // "%s Rev %s" of each, ordered without regard to case

// Loads the plug-in and binds the entry points that read pages. False after logging; the caller closes object.handle in
// either case.
bool loadInputFilter(InputFilterObject& object, const INPUTFILTERINFO& info);

// The names of the programs that the filter starts.
std::vector<std::string> programsOfInputFilter(const std::string& file_name);

// A stored input filter has changed, or is about to go: what its polls have gathered is dropped.
// 0: the caller broadcasts KXLP_CHANGE_POLLED_JOBS.
int InputFilterInvalidateJobQueueAndCache(int inputfilter_id, bool remove);
