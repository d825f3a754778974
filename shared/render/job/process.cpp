/*
 * Holds the process-wide shutdown flag and the render slave's hooks.
 */
#include "shared/render/job/process.h"

ABORTFLAG server_shutting_down = 0;
RENDERSLAVEHOOKS render_slave;
