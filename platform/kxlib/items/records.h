#pragma once
// Every record that has a type number. For the tables over all types and their tests.

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"
#include "kxlib/draw/calcheck.h"
#include "kxlib/draw/draxel.h"
#include "kxlib/items/client.h"
#include "kxlib/items/input.h"
#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/items/server.h"
#include "kxlib/items/setup.h"
#include "kxlib/items/user.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/plugins/printer_status.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/usergui/usergui.h"
