#pragma once
// Splits of an imaged page into several, made before it is rendered.

#include "kxlib/items/client.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/threads/abort.h"

#include <functional>
#include <string>
#include <vector>

// Screen printing takes single plates: 1 when the job's page has more, -1 after logging when they are no inks.
int AutoSeparateCheckIfKXJobWillSeparate(const KXJOB&, const PAGESETUP&);

bool isBlankPlate(const OVIMG&, unsigned plate, bool negative);

// A new file for each plate that has more than the page's register marks, numbered from 1, with its colour in the
// header. A page with nothing else gives one plate. Empty: it failed or was aborted, and left no file.
std::vector<PATHENTRY> AutoSeparateFile(const std::string& imaged_page, KXJOB& job, const PAGESETUP&,
                                        const std::string& print_directory, const ABORTFLAG& abort,
                                        const std::function<int(KXJOB&, double)>& progress);
