#pragma once
// Configuration, settings, and what a server or render node says of itself.

#include "kxlib/items/setup.h"

#include <cstdint>
#include <shared_mutex>
#include <string>
#include <vector>

struct MAKERVALUES {                                            // what makers' printers and kits are told
    std::string canon_application_key = "7D31C5B0";             // eight hexadecimal digits
    std::string canon_namespace_host = "http://www.canon.com";  // what the names of the IVEC namespaces begin with
    std::string hp_default_pin = "0000";                        // of private jobs whose options have none
    std::string hp_partner_id = "PIDQVM6205k", hp_fm_token = "100";
    std::string hp_application_uuid = "5d0c7a3e-91b4-4f62-8e17-c3a96b20d4f8";
    bool operator==(const MAKERVALUES&) const = default;
};

struct SERVERVARIABLES : MAKERVALUES {  // from etc/kx.conf; not an item; fixed after start-up
    std::string root;
    std::string spool_dir = "spool", print_dir = "raster", temp_dir = "tmp", drop_dir = "drop";
    std::string asset_drop_dir;                   // empty = the input's default folder
    std::string database_path = "lib/defaultkx";  // ".dbd" and ".dbh" are appended
    std::string icc_monitor_dir = "lib/icc/monitors", icc_printer_dir = "lib/icc/printers",
                icc_match_dir = "lib/icc/match";
    std::string monitor_profile = "sRGB.icc", printer_profile = "printer.icc", match_profile = "cmyk.icc";
    std::uint16_t port = 5000;  // + 3 cluster RPC, + 4 asset drop
    std::string driver_dir = "lib/drivers", inputfilter_dir = "lib/inputfilters", destination_dir = "lib/destinations";
    std::string testprint_dir = "lib/testprints";
    std::uint16_t http_port = 8080, ipp_port = 8081;
    std::string rpc_peers;            // who may call the RPC port; empty = everybody
    double free_space_reserve = -1;   // gigabytes; below 0 = 5 % of the disk, at most 20
    unsigned keep_finished_days = 0;  // 0 = no limit
    // Where drop folders, destinations' folders and logos may lie beside the usual places; ":" separates them.
    std::string allowed_directories;
    std::string host_names;  // further names of this machine for IPP and the status pages; " " separates them
    unsigned ghostscript_memory_limit = 8192;  // megabytes; 0 = no limit
    unsigned ghostscript_time_limit = 600;     // seconds of processor time without a byte of output; 0 = no limit
    std::string update_service;                // its https address; empty = it is not asked
    std::string knowledge_base;                // web address of the maker's help pages; empty = there are none
    std::string iso28178_root = "swatch-in-iso-28178";  // the root element of colour data in the XML form of ISO 28178
    mutable std::shared_mutex lock;                     // for SLAVEPROC_LOCK_VARIABLES alone
};

enum OV_UNITS : unsigned {
    UNITS_MILLIMETRES = 0,
    UNITS_INCHES = 1,
    UNITS_CENTIMETRES = 2,
    UNITS_POINTS = 3,
    UNITS_PICAS = 4,
    UNITS_METRIC5 = 5,  // counts as millimetres
    UNITS_METRES = 6,
    UNITS_FEET = 7
};
enum : unsigned {  // SYSTEMSETTINGS::options
    SETTING_QUICK_PREVIEW = 0x2,
    SETTING_OLD_MERGING = 0x10,      // older spot-colour plate merging
    SETTING_PLOT_UNDETECTED = 0x20,  // print undetected jobs as plot files
    SETTING_SECURE_MODE = 0x40,      // counts only while a user list is stored
    SETTING_MAP_WHITE = 0x80,        // source white to paper white
    SETTING_LOG_PRINTED_JOBS = 0x100,
    SETTING_DITHER = 0x200,  // when reducing to 8 bits
    SETTING_NO_WEBSERVER = 0x400,
    SETTING_FIXED_JOBTICKETS = 0x2000,
    SETTING_NO_ASSET_DROP = 0x8000,
    SETTING_CALCHECK_HISTORY = 0x10000,
    SETTING_JOB_STATS = 0x20000,
    SETTING_DUMP_SCREENING = 0x40000,
    SETTING_DUMP_COLOURSPACE = 0x80000
};
struct SYSTEMSETTINGS {
    unsigned options = SETTING_FIXED_JOBTICKETS;
    int interpolator = 0;
    double max_preview_resolution = 196;
    ICCFILE rgb_profile, monitor_profile, match_profile, printer_profile;
    unsigned log_keep_time = 0;  // 0 = 604800
    unsigned image_slots = 1, render_slots = 1;
    int broadcast_pacing = 2;
    std::string mail_server, mail_sender;
    unsigned log_level = 5;                       // highest level that is logged
    int preview_compression = 0;                  // compressionSystemsettings; 0 = quick
    int multiresolution = 1;                      // multiresSystemsettings; 0 = no mipmaps
    OV_UNITS units = UNITS_MILLIMETRES;           // that users see
    OWNERSHIP ownership;                          // createOwnershipUsingSystemSettings
    KXKEYTO<TYPE_KXCOMBOCOLOUR> colour_list_key;  // this and the next: what clients put into new page set-ups
    KXKEYTO<TYPE_JOBTICKET> jobticket_key;
    KX_FIELDS(SYSTEMSETTINGS, options, interpolator, max_preview_resolution, rgb_profile, monitor_profile,
              match_profile, printer_profile, log_keep_time, image_slots, render_slots, broadcast_pacing, mail_server,
              mail_sender, log_level, preview_compression, multiresolution, units, ownership, colour_list_key,
              jobticket_key)
};

struct OEMINFO {  // all four must be set, or the daemon doesn't start
    std::string maker;
    std::string product;
    std::string product_key;   // short, lower case
    std::string product_line;  // not used
    KX_FIELDS(OEMINFO, maker, product, product_key, product_line)
};

enum : unsigned {  // PRODUCTINFO::node_flags
    NODE_ENABLED = 0x1,
    NODE_IMAGE = 0x2,
    NODE_RENDER = 0x4,
    NODE_STARTS_ONLINE = 0x8,  // counts as online when the list is loaded
    NODE_LOCAL_LAST = 0x10,    // the daemon itself works last
    NODE_ASSET = 0x20
};
struct PRODUCTINFO {
    std::string product;  // a render slave's ends in " Cluster Node"
    std::string node_name;
    std::string version;
    std::string host;  // "localhost" in "SlaveConfig" = the daemon itself
    std::string os;    // operating-system text
    std::string os_name;
    int os_major = 0, os_minor = 0, os_patch = 0;
    std::string processor;
    unsigned cpus = 0;
    double speed = 0;  // speed figure
    unsigned port = 0;
    unsigned protocol = 11;
    std::uint64_t broadcast_id = 0;
    unsigned node_flags = 0;
    KXKEYTO<TYPE_PAGESETUPPOOL> pool_key;                         // unset = takes jobs of every page set-up
    std::vector<PAGESETUPREF> members;                            // of that pool
    unsigned image_limit = 0, render_limit = 0, asset_limit = 0;  // 0 = 1
    std::string node_state;  // what a node does now, or why it gets no jobs, for people to read; never stored
    KX_FIELDS(PRODUCTINFO, product, node_name, version, host, os, os_name, os_major, os_minor, os_patch, processor,
              cpus, speed, port, protocol, broadcast_id, node_flags, pool_key, members, image_limit, render_limit,
              asset_limit, node_state)
};
