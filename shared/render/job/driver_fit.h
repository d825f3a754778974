#pragma once
// What a page set-up asks for, and what the printer's driver can do of it.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"

#include <string>
#include <vector>

struct OUTPUTDRIVERINFO;

// For a page set-up with the job's media set-up merged in: the driver has its say on the resolution, and the colours
// that the set-up gives to inks are those that the printer has. False after logging: the media set-up was made for
// another driver, or the driver can't print at that resolution.
bool fitPagesetupToDriver(PAGESETUP& pagesetup, const KXJOB& job);

// Empty, or a sentence that says which resolutions the driver has. A driver that chooses the resolution itself takes
// any that is above 0.
std::string objectionToResolution(const OUTPUTDRIVERINFO& driver, double x, double y);

// Warns of colours of the document that are named like white, clear or metallic ink. A name alone says nothing of the
// printer's inks, until the set-up ties them together. Also of those that its colour lists spell in another way.
void tellOfUntiedInks(const PAGESETUP& pagesetup, const KXJOB& job, const std::vector<std::string>& colours);

// Warns of white, clear and metallic ink that the document has on the imaged page, but that prints nothing there. The
// driver generates none on such a page. The page set-up has been fitted to the driver.
void tellOfEmptyCoatings(PAGESETUP& pagesetup, const KXJOB& job);
