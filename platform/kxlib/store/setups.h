#pragma once
// How page set-up, media set-up and job ticket come together in the copy that a job is processed with.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"

#include <functional>
#include <optional>

// Empty for a pool and for a key that names nothing.
std::optional<PAGESETUPREF> findPagesetupRef(KXKEY_ELEMENT pagesetup);

// Each merges into a copy of a page set-up, unless that is done (OPTION3_JOBTICKET_MERGED, OPTION3_MEDIA_MERGED). A
// job's own copy counts first, then the job's key, then the page set-up's; an unset key merges nothing. -1: it can't be
// read.
int loadJobticketIntoPagesetupUsingKXJOB(PAGESETUP& copy, const KXJOB& job);
int loadJobticketIntoPagesetupUsingKey(PAGESETUP& copy, KXKEYTO<TYPE_JOBTICKET> key);
int loadMediaIntoPagesetupUsingKXJOB(PAGESETUP& copy, const KXJOB& job);
int loadMediaIntoPagesetupUsingKey(PAGESETUP& copy, KXKEYTO<TYPE_MEDIASETUP> key);
int loadJobticketIntoKXJOB(KXJOB& job);  // attaches the ticket that this order finds, if any

std::optional<JOBTICKET> getJobticketUsingKey(KXKEYTO<TYPE_JOBTICKET> key);  // the default ticket for an unset key
JOBTICKET createDefaultJobticket();                                          // merging it changes nothing

// The fields that a merge moves, the other way.
JOBTICKET createJobticketFromPagesetup(const PAGESETUP& pagesetup);
MEDIASETUP createMediaFromPagesetup(const PAGESETUP& pagesetup);  // with the driver of its printer
PAGESETUP createPagesetupFromMedia(const MEDIASETUP& media);
void unloadJobticketFromPagesetup(PAGESETUP& pagesetup);  // gives them their defaults

// What a new job takes from its page set-up; 0 for an unknown key. Of a pool, the first member gives the copies. The
// flags come later, from the member that gets the job.
unsigned KXGetCopiesForPagesetup(KXKEY_ELEMENT key);
unsigned KXGetJobFlagsForPagesetup(KXKEY_ELEMENT key);
unsigned KXGetJobFlags2ForPagesetup(KXKEY_ELEMENT key);

// The driver options by which a printer's model is known: those of the media set-up of a page set-up that prints there,
// else of the first media set-up with options for the same driver. `decode` gets their key, which may be unset, and
// gives the result. -1: there is none.
int extractPrinterConfigFromPrinterid(int printer_id, const std::function<int(KXKEYTO<TYPE_USERGUI>)>& decode);
