#pragma once
// Questions over set-ups and jobs.

#include "kxlib/draw/picture_size.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/plugin_info.h"

#include <string>
#include <vector>

bool pagesetupSimulatesScreening(const PAGESETUP&);  // screening method 0 and a simulated one set
bool pagesetupWillScreen(const PAGESETUP&);          // that, or a method set
int usualScreening(const OUTPUTDRIVERINFO&);         // method; 0: the driver takes no dots
bool haveDevicecolourCalcheckChart(const PAGESETUP&);
bool retainBlackFromPagesetup(const PAGESETUP&);
bool hasMulticolourProfile(const PAGESETUP&);  // the document's colours are those of a press with many inks
PAGEROTATION rotationOf(const PAGESETUP&);
// The page set-up for one print, whose sender may choose how large it is and how it lies.
PAGESETUP forOnePrint(PAGESETUP stored, const PAGESETUP& wanted);
// Whether a page of that size is turned to lie like the area that it is to fill.
bool isTurnedToFill(const PAGESETUP&, PICTURESIZE page);
// The size that such a page is scaled to, before it is turned.
PICTURESIZE sizeToFill(const PAGESETUP&, PICTURESIZE page);
// A page that is turned by a quarter later is drawn with the two resolutions exchanged. An input filter does that, but
// describes the page with the resolutions as it was asked for them: its host exchanges them there.
void exchangeForTurning(const PAGESETUP&, double& x, double& y);
// Whether pages are imaged in RGB or grey rather than in inks. For a printer without colour inks of its own, the way
// through a press profile would turn black grey and dull the colours. Screen printing needs the plates of the press.
bool isDrawnInLight(const PAGESETUP&);
// In which colours pages are imaged. One that moves to a set-up with others is imaged anew.
struct IMAGINGCOLOURS {
    bool in_light = false;           // isDrawnInLight
    bool black_ink_is_black = true;  // else black ink alone is as light as in the press profile
    // The spot colours that the set-up gives. In light, only these have plates of their own; in inks, only mixtures
    // with one of them are drawn ink by ink.
    std::vector<std::string> spot_plates;
    bool operator==(const IMAGINGCOLOURS&) const = default;
};
IMAGINGCOLOURS imagingColoursOf(const PAGESETUP&);
// Path of the profile that CMYK belongs to: the press profile, or the installation's where that has other inks.
std::string cmykProfileOf(const PAGESETUP&);
// Of the pages that print with an item's driver options: those of a media set-up or a page set-up; else CMYK.
SERVER_COLOURSPACE colourspaceOfItem(int id);
bool isCalcheckChart(const KXJOB&);
bool isDraxelKXJOB(const KXJOB&);
bool isDraxelNestedKXJOB(const KXJOB&);
bool isDraxelScreenprintSJOB(const KXJOB&);
bool screenedSourceKXJOB(const KXJOB&);  // the imaged page has fewer than 8 bits a plate
