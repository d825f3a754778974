/*
 * Defines the plain records exchanged with clients: requests, small answers, calibration check
 * history and pushes of changes. Each record ends with a KX_FIELDS list of its members in the
 * order of their declaration, and the macro knows a new member only once it is added there. For
 * pushes, changeBit turns the class of a changed item into one bit of CHANGERECORD::mask, and the
 * lists in that record carry the ids concerned.
 */
#pragma once
// What clients send and get beside the stored records.

#include "kxlib/draw/calcheck.h"
#include "kxlib/items/keys.h"

#include <cstdint>
#include <string>
#include <vector>

// One shape serves many commands, so a member that a command doesn't use just keeps its default.
struct DBREQUEST {               // generic request
    unsigned storage_class = 0;  // 0 = filled in from the id
    int id = 0;
    std::string name;
    int value = 0;  // mask, index, queue, switch: as the command says
    KXKEY_ELEMENT key;
    std::vector<unsigned char> data;
    // The default of 0 therefore overwrites without a check; a client that wants to notice
    // somebody else's change has to send back the version it read.
    std::uint64_t version = 0;  // of a PUT: that of the item as the client read it; 0 = replace whatever is stored
    KX_FIELDS(DBREQUEST, storage_class, id, name, value, key, data, version)
};
struct JOBREQUEST {
    unsigned job_id = 0;
    int value = 0;
    // An untyped key, because it may name either of two classes. The media and job ticket keys
    // below carry their class in the type.
    KXKEY_ELEMENT pagesetup_key;  // a page set-up or a pool
    std::string name;             // file name
    unsigned copies = 0;
    KXKEYTO<TYPE_MEDIASETUP> media_key;
    KXKEYTO<TYPE_JOBTICKET> jobticket_key;
    unsigned flags = 0, flags2 = 0;  // JOB_, JOB2_
    KX_FIELDS(JOBREQUEST, job_id, value, pagesetup_key, name, copies, media_key, jobticket_key, flags, flags2)
};
// There are two ways to say which plug-in is meant: by kind and file name, or by an item that uses
// it.
struct PLUGINREQUEST {
    unsigned kind = 0;  // type of the plug-in's description: 12, 18, 22, 63, 69, 84
    std::string plugin_file_name;
    int item_id = 0;  // or an item whose plug-in is meant
    KX_FIELDS(PLUGINREQUEST, kind, plugin_file_name, item_id)
};
struct EFFECTREQUEST {  // settings of a render effect
    std::string plugin_file_name;
    int pagesetup_id = 0;
    KX_FIELDS(EFFECTREQUEST, plugin_file_name, pagesetup_id)
};
struct PATHENTRY {  // path or name; also the file entry of the render pre-processors
    std::string path;
    // What is counted depends on the use of the entry, so the number means nothing without knowing
    // the command.
    unsigned number = 0;  // page, tile or colour key
    KX_FIELDS(PATHENTRY, path, number)
};
struct INTVALUE {
    int value = 0;
    KX_FIELDS(INTVALUE, value)
};
struct JOBIDLIST {
    std::vector<unsigned> ids;
    KX_FIELDS(JOBIDLIST, ids)
};
// Each end is open on its own: the defaults leave the range unlimited, and from 0 with to 1000
// limits only the upper end.
struct DATERANGE {
    std::int64_t from = 0, to = 0;
    KX_FIELDS(DATERANGE, from, to)
};  // 0 or less = open
// The spool and print directories may share a disk, in which case both pairs describe the same
// room and must not be added up.
struct DISKSPACEINFO {
    std::uint64_t spool_free = 0, spool_total = 0, print_free = 0, print_total = 0;
    KX_FIELDS(DISKSPACEINFO, spool_free, spool_total, print_free, print_total)
};
struct CLIENTMESSAGE {
    // Connection ids start at 1, so the default 0 is not the id of any connection.
    int connection_id = 0;
    std::string text;
    KX_FIELDS(CLIENTMESSAGE, connection_id, text)
};
struct CONNECTEDCLIENT {                                // for SLAVEPROC_LIST_CLIENTS and KXRPCclient::clientlist
    int id = 0;                                         // connection id, from 1
    std::string address, hostname, username, nickname;  // address: numeric
    std::uint16_t port = 0;
    std::int64_t connected = 0;
    bool j4 = false;
    KX_FIELDS(CONNECTEDCLIENT, id, address, hostname, username, nickname, port, connected, j4)
};

// Media and driver are kept as names rather than keys, so a row can be read without looking up
// items that may have been renamed or removed since.
struct MEDIACALCHECKROW {  // history rows
    unsigned id = 0;       // row id
    OWNERSHIP ownership;   // of the media set-up when the row was written
    std::string media_name, driver_name;
    std::int64_t calcheck_date = 0;
    std::string chart_name;
    double score = 0;
    bool pass = false;
    DELTAETYPE deltae_type = DELTAE_1976;
    // As a missing value also reads as 0, a 0 here doesn't prove a perfect match.
    CALCHECKDELTAS delta_e, delta_h, delta_ch;  // without tolerances; NULL reads as 0
    KX_FIELDS(MEDIACALCHECKROW, id, ownership, media_name, driver_name, calcheck_date, chart_name, score, pass,
              deltae_type, delta_e, delta_h, delta_ch)
};
// Here id is that of the row and job_id that of the job. The set-ups used are recorded by name, as
// in the media rows.
struct JOBCALCHECKROW {
    unsigned id = 0;
    OWNERSHIP ownership;
    unsigned job_id = 0;
    std::string job_name;
    std::int64_t job_date = 0;
    std::string pagesetup, media, jobticket, output;  // names
    std::int64_t calcheck_date = 0;
    std::string chart_name;
    double score = 0;
    bool pass = false;
    DELTAETYPE deltae_type = DELTAE_1976;
    CALCHECKDELTAS delta_e, delta_h, delta_ch;
    KX_FIELDS(JOBCALCHECKROW, id, ownership, job_id, job_name, job_date, pagesetup, media, jobticket, output,
              calcheck_date, chart_name, score, pass, deltae_type, delta_e, delta_h, delta_ch)
};

// Single bits, so that one mask can hold several kinds of change. The type is fixed at 64 bits
// because the values from KXLP_CHANGE_GROUPS on don't fit into 32. Receivers read these numbers,
// so existing ones must keep their meaning; 0x20000 is not assigned.
enum : std::uint64_t {  // CHANGERECORD::mask
    KXLP_CHANGE_QUEUES = 0x1,
    KXLP_CHANGE_JOBS = 0x2,
    KXLP_CHANGE_PRINTER_STATUS = 0x4,
    KXLP_CHANGE_ICCPROFILES = 0x8,
    KXLP_CHANGE_POLLED_JOBS = 0x10,
    KXLP_CHANGE_PAGESETUPS = 0x20,
    KXLP_CHANGE_PRINTERS = 0x40,
    KXLP_CHANGE_DESTINATIONS = 0x80,
    KXLP_CHANGE_INPUTFILTERS = 0x100,
    KXLP_CHANGE_COLOURLISTS = 0x200,
    KXLP_CHANGE_POLLCACHES = 0x400,
    KXLP_CHANGE_USERGUIS = 0x800,
    KXLP_CHANGE_REPLACECOLOURS = 0x1000,
    KXLP_CHANGE_SEPARATIONTABLES = 0x2000,
    KXLP_CHANGE_COLOURADJUSTMENTS = 0x4000,
    KXLP_CHANGE_CLUSTER = 0x8000,
    KXLP_CHANGE_OEMINFO = 0x10000,
    KXLP_CHANGE_STORED46 = 0x40000,
    KXLP_CHANGE_ICCTWEAKSETS = 0x80000,
    KXLP_CHANGE_SYSTEMSETTINGS = 0x100000,
    KXLP_CHANGE_PAPERPROFILES = 0x200000,
    KXLP_CHANGE_DOTGAINCURVES = 0x400000,
    KXLP_CHANGE_PAGESETUPPOOLS = 0x800000,
    KXLP_CHANGE_STORED64 = 0x1000000,
    KXLP_CHANGE_DRAXELTEMPLATES = 0x2000000,
    KXLP_CHANGE_STORED73 = 0x4000000,
    KXLP_CHANGE_CALCHECKCHARTS = 0x8000000,
    KXLP_CHANGE_MEDIASETUPS = 0x10000000,
    KXLP_CHANGE_HOSTTOUSER = 0x20000000,
    KXLP_CHANGE_STORED92 = 0x40000000,
    KXLP_CHANGE_USERS = 0x80000000,
    KXLP_CHANGE_GROUPS = 0x100000000,
    KXLP_CHANGE_BOOKFILTERS = 0x200000000,
    KXLP_CHANGE_BOOKLISTS = 0x400000000,
    KXLP_CHANGE_JOBTICKETS = 0x800000000,
    // Combinations for testing a mask, not bits of their own: this one is 0x180100000. Test with &
    // against 0, since comparing for equality would demand all three changes at once.
    KXLP_CHANGE_SECURITY = KXLP_CHANGE_SYSTEMSETTINGS | KXLP_CHANGE_USERS | KXLP_CHANGE_GROUPS,
    // 0x908000. It shares the system settings bit with KXLP_CHANGE_SECURITY, so a change of the
    // settings matches both.
    KXLP_CHANGE_NODES = KXLP_CHANGE_CLUSTER | KXLP_CHANGE_SYSTEMSETTINGS | KXLP_CHANGE_PAGESETUPPOOLS
};
// The bit that a change of a stored class sets; 0 for a class that clients are not told of.
constexpr std::uint64_t changeBit(unsigned storage_class)
{
    // The bits for queues, jobs and printer status are not returned for any class; whoever reports
    // such a change has to set them directly.
    switch (storage_class) {
    case TYPE_ICCPROFILEDATA: return KXLP_CHANGE_ICCPROFILES;
    case TYPE_POLLEDJOB: return KXLP_CHANGE_POLLED_JOBS;
    case TYPE_PAGESETUP: return KXLP_CHANGE_PAGESETUPS;
    case TYPE_PRINTER: return KXLP_CHANGE_PRINTERS;
    case TYPE_DESTINATION: return KXLP_CHANGE_DESTINATIONS;
    case TYPE_INPUTFILTER: return KXLP_CHANGE_INPUTFILTERS;
    case TYPE_KXCOMBOCOLOUR: return KXLP_CHANGE_COLOURLISTS;
    case TYPE_POLLCACHEENTRY: return KXLP_CHANGE_POLLCACHES;
    case TYPE_USERGUI: return KXLP_CHANGE_USERGUIS;
    case TYPE_REPLACECOLOURS: return KXLP_CHANGE_REPLACECOLOURS;
    case TYPE_SEPARATIONTABLE: return KXLP_CHANGE_SEPARATIONTABLES;
    case TYPE_COLOURADJUSTMENT: return KXLP_CHANGE_COLOURADJUSTMENTS;
    // The names differ here: a change of the product information is announced as one of the
    // cluster, and so also matches KXLP_CHANGE_NODES.
    case TYPE_PRODUCTINFO: return KXLP_CHANGE_CLUSTER;
    case TYPE_OEMINFO: return KXLP_CHANGE_OEMINFO;
    case TYPE_STORED46: return KXLP_CHANGE_STORED46;
    case TYPE_ICCTWEAKSET: return KXLP_CHANGE_ICCTWEAKSETS;
    case TYPE_SYSTEMSETTINGS: return KXLP_CHANGE_SYSTEMSETTINGS;
    case TYPE_PAPERPROFILE: return KXLP_CHANGE_PAPERPROFILES;
    case TYPE_KXDOTGAINCURVE: return KXLP_CHANGE_DOTGAINCURVES;
    case TYPE_PAGESETUPPOOL: return KXLP_CHANGE_PAGESETUPPOOLS;
    case TYPE_STORED64: return KXLP_CHANGE_STORED64;
    case TYPE_DRAXELFRAME: return KXLP_CHANGE_DRAXELTEMPLATES;
    case TYPE_STORED73: return KXLP_CHANGE_STORED73;
    case TYPE_CALCHECKCHART: return KXLP_CHANGE_CALCHECKCHARTS;
    case TYPE_MEDIASETUP: return KXLP_CHANGE_MEDIASETUPS;
    case TYPE_HOSTTOUSER: return KXLP_CHANGE_HOSTTOUSER;
    case TYPE_STORED92: return KXLP_CHANGE_STORED92;
    case TYPE_USERACCOUNT: return KXLP_CHANGE_USERS;
    case TYPE_USERGROUP: return KXLP_CHANGE_GROUPS;
    case TYPE_BOOKFILTER: return KXLP_CHANGE_BOOKFILTERS;
    case TYPE_BOOK: return KXLP_CHANGE_BOOKLISTS;
    case TYPE_JOBTICKET: return KXLP_CHANGE_JOBTICKETS;
    // Adding 0 to a mask with | changes nothing, so the result can be merged without a test. A new
    // stored class ends up here, unannounced, until it gets a case above.
    default: return 0;
    }
}

// The mask tells which kinds of things have changed, the lists tell which ones.
struct CHANGERECORD {                               // one push of changes
    std::uint64_t mask = 0;                         // KXLP_CHANGE_
    // With {3, 7} two printers are meant, with {0} every printer; an empty list names none.
    std::vector<int> print_queues, printer_status;  // printer ids, 0 = every printer
    std::vector<unsigned> jobs;
    // Bare ids without their class: the mask only narrows down which classes they can belong to.
    std::vector<int> items_added, items_changed, items_removed, items_renamed;
    KX_FIELDS(CHANGERECORD, mask, print_queues, printer_status, jobs, items_added, items_changed, items_removed,
              items_renamed)
};
