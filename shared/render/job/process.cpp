#include "shared/render/job/process.h"

ABORTFLAG server_shutting_down = 0;
std::atomic<int> interpolator_static = 0;
std::atomic<bool> use_sbm_3_4_merging_static = false;
std::atomic<bool> jobtickets_are_immutable_static = true;
std::atomic<bool> screening_pipeline_dump_static = false;
std::atomic<bool> colourspace_pipeline_dump_static = false;
RENDERSLAVEHOOKS render_slave;
