#pragma once
// Sources that the server polls for jobs or books.

#include "kxlib/items/job.h"
#include "kxlib/items/keys.h"

#include <cstdint>
#include <string>
#include <vector>

enum : unsigned {  // INPUTFILTER::flags
    INPUTFILTER_INVERT = 0x1,
    // used files may go; with _IN_PLACE, "localhost" and JOB_FILES_IN_PLACE nothing is fetched
    INPUTFILTER_DELETE_SOURCE = 0x4,
    INPUTFILTER_POLLED = 0x10,
    INPUTFILTER_AGENT = 0x20,        // through the agent on agent_host
    INPUTFILTER_EXTRA_POLLS = 0x80,  // two manual polls with each automatic one
    INPUTFILTER_IN_PLACE = 0x1000,   // use the files of this host where they lie
    INPUTFILTER_FULL_POLL = 0x8000   // polls carry POLL_FULL
};
struct INPUTFILTER {
    std::string name;  // the item's
    std::string address, user_name, password;
    unsigned flags = 0;
    std::string plugin_file_name;  // without one it is never polled
    unsigned poll_interval = 0;    // 0 = 60
    std::int64_t last_poll = 0;    // 0 = never
    KXKEYTO<TYPE_POLLEDJOB> joblist_key;
    KXKEYTO<TYPE_POLLCACHEENTRY> pollcache_key;
    KXKEYTO<TYPE_USERGUI> settings_key;
    std::string agent_host;
    std::string remotefs_file_name;  // remote-file-system plug-in
    int nice = 0;                    // pacing of the remote session
    KX_FIELDS(INPUTFILTER, name, address, user_name, password, flags, plugin_file_name, poll_interval, last_poll,
              joblist_key, pollcache_key, settings_key, agent_host, remotefs_file_name, nice)
};

struct POLLEDJOB {          // a job in the list of a polled source
    std::string remote_id;  // the source's own mark of the job
    std::string name, owner;
    std::int64_t time = 0;
    std::uint64_t size = 0;
    std::vector<PAGEFILE> files;
    unsigned job_id = 0;          // our job once it is queued
    KXKEY_ELEMENT pagesetup_key;  // a page set-up or a pool; unset: the job becomes an asset
    KX_FIELDS(POLLEDJOB, remote_id, name, owner, time, size, files, job_id, pagesetup_key)
};
enum : unsigned {          // options of a poll
    POLL_MANUAL = 0x4,     // ignores the interval
    POLL_UNCHANGED = 0x8,  // answer: the job lists did not change
    POLL_FULL = 0x40       // ignore the poll cache
};
struct POLLCACHEENTRY {  // what the last poll saw
    std::string path;
    std::uint64_t size = 0;
    std::int64_t modified_time = 0;
    KX_FIELDS(POLLCACHEENTRY, path, size, modified_time)
};

enum : unsigned {  // BOOKFILTER::flags
    BOOKFILTER_ENABLED = 0x1,
    BOOKFILTER_AGENT = 0x2,
    BOOKFILTER_LOG_POLLS = 0x4,
    BOOKFILTER_EXTRA_POLLS = 0x8  // two manual polls with each automatic one
};
struct BOOKFILTER {
    std::string address;
    std::string user_name, password;
    unsigned flags = 0;
    KXKEYTO<TYPE_BOOK> booklist_key;
    std::string plugin_file_name;
    KXKEYTO<TYPE_USERGUI> settings_key;
    unsigned poll_interval = 0;  // 0 = 60
    std::int64_t last_poll = 0;
    int nice = 0;
    std::string agent_host;
    std::string remotefs_file_name;
    KX_FIELDS(BOOKFILTER, address, user_name, password, flags, booklist_key, plugin_file_name, settings_key,
              poll_interval, last_poll, nice, agent_host, remotefs_file_name)
};
struct BOOK {  // entry of a book list; only book-filter plug-ins read it
    std::string name, path;
    std::int64_t modified_time = 0;
    std::vector<unsigned> job_ids;
    std::vector<unsigned char> data;  // the plug-in's own
    KX_FIELDS(BOOK, name, path, modified_time, job_ids, data)
};
