#pragma once
// The one way into the spool queue, for whatever brings a document.

#include "kxlib/items/job.h"

#include <cstdint>
#include <string>

struct KXINPUT;

constexpr int most_copies = 999;  // of a job

// Who or what has brought a document, for KXJOB.
struct JOBORIGIN {
    std::string source;       // for people to read
    std::string sender = {};  // the address of the connection; empty: there is none
    std::string user = {};
};

// What only the server says of a job; a sender's flags2 never have these.
constexpr unsigned flags2_of_server =
    JOB2_AUTOMATIC_CHECK | JOB2_WITHOUT_LOGIN | JOB2_OWN_TICKET | JOB2_REST_FAILED | JOB2_CUT_OFF;

// A job as it enters the spool queue: active, with a new id and one received file. The caller adds copies, keys and
// flags, calls KXJobAddToQueue, takes the data in and calls KXARRIVAL::moveOn. size: of the whole file. Where it isn't
// known before the data: 0, and the caller sets it (job and PAGEFILE) when all has arrived.
KXJOB makeIncomingJob(const std::string& name, const JOBORIGIN& from, const std::string& spool_path, std::uint64_t size,
                      KXKEY_ELEMENT pagesetup, const OWNERSHIP& owner);

// The same for a published input, with the owner, flags and copies of its page set-up or pool; the asset drop's jobs
// are assets.
KXJOB makeIncomingJob(const KXINPUT& input, const std::string& name, const JOBORIGIN& from,
                      const std::string& spool_path, std::uint64_t size);

inline constexpr const char* name_of_arriving_job = "Incoming.. no name yet";
// For a document that came without a name: what it calls itself in its first lines, else where it comes from.
std::string nameOfDocument(const std::string& spool_path, const std::string& source);

// While job tickets are immutable a job carries the one that it came in with, and its page set-up. -1 after logging:
// the ticket can't be read.
int fixJobTicket(KXJOB& job);
// For a dropped file: the options in its name, where its page set-up reads them, and then its ticket. -1 after logging:
// the name keeps its options for another try.
int takeOptionsAndTicket(KXJOB& job);

// The ending of the spool file for a document of that name: its own, which a plot file keeps when it is delivered, or
// the usual one when it has no plain one.
std::string spoolEndingFor(const std::string& file_name, const char* usual);
