#pragma once

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"

#include <functional>
#include <optional>

std::optional<PAGESETUPREF> findPagesetupRef(KXKEY_ELEMENT pagesetup);
int  loadJobticketIntoPagesetupUsingKXJOB(PAGESETUP& copy, const KXJOB& job);
int  loadJobticketIntoPagesetupUsingKey(PAGESETUP& copy, KXKEYTO<TYPE_JOBTICKET> key);
int  loadMediaIntoPagesetupUsingKXJOB(PAGESETUP& copy, const KXJOB& job);
int  loadMediaIntoPagesetupUsingKey(PAGESETUP& copy, KXKEYTO<TYPE_MEDIASETUP> key);
int  loadJobticketIntoKXJOB(KXJOB& job);
std::optional<JOBTICKET> getJobticketUsingKey(KXKEYTO<TYPE_JOBTICKET> key);
JOBTICKET  createDefaultJobticket();
JOBTICKET  createJobticketFromPagesetup(const PAGESETUP& pagesetup);
MEDIASETUP createMediaFromPagesetup(const PAGESETUP& pagesetup);
PAGESETUP  createPagesetupFromMedia(const MEDIASETUP& media);
void unloadJobticketFromPagesetup(PAGESETUP& pagesetup);
unsigned KXGetCopiesForPagesetup(KXKEY_ELEMENT key);
unsigned KXGetJobFlagsForPagesetup(KXKEY_ELEMENT key);
unsigned KXGetJobFlags2ForPagesetup(KXKEY_ELEMENT key);
int  extractPrinterConfigFromPrinterid(int printer_id, const std::function<int(KXKEYTO<TYPE_USERGUI>)>& decode);
