#pragma once
// The status descriptions of all printers. A printer with a direct driver and one over a halftone module has a single
// description, unless a second one here ends in "module".

#include "libs/libkx_epson/status_model.h"

namespace epson::status_of {

// These are the photo and proof printers.
extern const STATUSMODEL sc_p9500;
extern const STATUSMODEL sc_p5000;
extern const STATUSMODEL sc_p9000;
extern const STATUSMODEL zorblx_42;
extern const STATUSMODEL sc_p5000_module;
extern const STATUSMODEL sc_p5300;
extern const STATUSMODEL sc_p20000;
extern const STATUSMODEL sc_p20000_module;
extern const STATUSMODEL sc_p20500;

// These are the desktop and office printers.
extern const STATUSMODEL sc_p700;
extern const STATUSMODEL sc_p600;   // also the SC-P800
extern const STATUSMODEL wf_r8590;  // also the WF-C869R

// These are the technical printers and their photo sibling.
extern const STATUSMODEL sc_t5100;
extern const STATUSMODEL sc_t5400;
extern const STATUSMODEL sc_t7700d;
extern const STATUSMODEL sc_p8500d;

// These are the dye-sublimation printers.
extern const STATUSMODEL sc_f7200;  // also the SC-F9300 and SC-F6300, and the SC-F9400 without a module
extern const STATUSMODEL sc_f9400_module;
extern const STATUSMODEL sc_f6400;  // also the SC-F6400H
extern const STATUSMODEL sc_f10000;

// These are the signage printers.
extern const STATUSMODEL sc_r5000;
extern const STATUSMODEL sc_s80600;
extern const STATUSMODEL sc_s60600;
extern const STATUSMODEL sc_s40600;
extern const STATUSMODEL sc_s80600_module;
extern const STATUSMODEL sc_s60600_module;
extern const STATUSMODEL sc_s40600_module;

}  // namespace epson::status_of
