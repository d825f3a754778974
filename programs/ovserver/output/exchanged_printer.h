#pragma once
#include "kxlib/items/job.h"

// Logs a warning when the printer says that it is of another model than the page was made for. That matters where the
// printer lists its papers itself, as each model has its own. It is no reason to fail, since a printer may print pages
// for a model like it.
void warnOfExchangedPrinter(const KXJOB& job);
