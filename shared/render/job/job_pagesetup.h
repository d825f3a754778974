#pragma once
// A step works with a copy of the page set-up that fits the job. What imaging and rendering change alike stands here.

#include "kxlib/draw/draxel.h"
#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "kxlib/items/setup.h"

#include <optional>

// The stored page set-up that the job names, with neither job ticket nor media set-up merged in. It is as the job has
// kept it, but for its media set-up. Once it belongs to another printer, all of it counts as it is now.
std::optional<PAGESETUP> storedPagesetupOf(const KXJOB& job);
// While job tickets are immutable, a job also keeps its page set-up and logo. This reads files.
void keepPagesetup(KXJOB& job);
void keepForOnePrint(KXJOB& job, const PAGESETUP& wanted);  // what its sender has chosen for this print alone

// along the page's own sides, before it is turned
struct PAGESCALE {
    double x = 1, y = 1;
};
// what an imaged page remembers, so that rendering makes up for a change
PAGESCALE scaleOf(const PAGESETUP& pagesetup);
// the same for mirrored and negative pages: PAGEFLAG_ of an imaged page
unsigned lookOf(const PAGESETUP& pagesetup);
// also the factors that fit a page to a size, which imaging alone applies
PAGESCALE imagingScaleOf(const PAGESETUP& pagesetup);

// The installation's printer profile for a colour space; empty where it has none, as for N-colour.
ICCFILE usualOutputProfile(SERVER_COLOURSPACE colourspace, const SYSTEMSETTINGS& settings);
// Where nobody has chosen a profile for the document's colours, the installation's take their place.
void nameUsualProfiles(ICCFILE& press_profile, ICCFILE& rgb_profile, const SYSTEMSETTINGS& settings);

PAGESCALING scalingOf(const PAGESETUP& pagesetup);
// A target or a page for a press of many inks has plates that only its own profile understands.
bool hasPlatesOfItsOwn(const KXJOB& job, const PAGESETUP& pagesetup);

void setRotation(PAGESETUP& pagesetup, PAGEROTATION rotation);
void setScaling(PAGESETUP& pagesetup, PAGESCALING scaling);
void clearScales(PAGESETUP& pagesetup);  // extra factors and scales
void clearColourAdjustments(PAGESETUP& pagesetup);
void nameRightAngle(DRAXELFRAME& frame);                       // a free angle that is a right one becomes that
void turnLikeFrame(PAGESETUP& pagesetup, DRAXELFRAME& frame);  // names the frame's right angle too
