#pragma once
// A job, its pages and their files. Times are seconds since 1970, durations seconds, sizes bytes.

#include "kxlib/draw/draxel.h"
#include "kxlib/items/attached.h"
#include "kxlib/items/keys.h"
#include "kxlib/items/setup.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum KXQUEUE : unsigned {
    QUEUE_SPOOL = 1,
    QUEUE_IMAGE = 2,
    QUEUE_PRINT = 3,
    QUEUE_DONE = 4,
    QUEUE_AUTODETECT = 5,
    QUEUE_NEST = 6,
    QUEUE_NESTED = 7,
    QUEUE_RENDER = 8,
    QUEUE_DUPLEX = 9,
    QUEUE_DUPLEXED = 10,
    QUEUE_ASSET = 11
};
enum JOBSTATUS : unsigned {
    JOBSTATUS_ACTIVE = 0,  // a worker holds the job
    JOBSTATUS_WAITING = 1,
    JOBSTATUS_HELD = 2,
    JOBSTATUS_FAILED = 3,
    JOBSTATUS_WAITING_MEDIA = 4,  // for the correct media; print, nest and duplex queues
    JOBSTATUS_AVAILABLE = 5       // asset queue: the asset can be used
};
enum : unsigned {         // job types: an input filter announces its own
    JOBTYPE_UNKNOWN = 0,  // until an input filter claims the job
    JOBTYPE_PAGE_INVERT_FIRST = 39,
    JOBTYPE_PAGE_INVERT_LAST = 41  // these carry the inversion in their page data
};

enum : unsigned {                   // KXJOB::flags
    JOB_FILES_IN_PLACE = 0x8,       // files of a remote source on this host need no fetching
    JOB_MULTI_ENTRY = 0x10,         // multi-entry file
    JOB_DELETE_INPUT_FILES = 0x80,  // input files were taken in place and go once they are used
    JOB_NO_COLOUR_ADJUSTMENTS = 0x100,
    // no driver or custom separations, KCMY order or ink limit; separated input untransformed
    JOB_NO_SEPARATIONS = 0x200,
    JOB_SECOND_PHASE = 0x400,    // second progress phase; the web pages show "Rotating"
    JOB_SEPARATED = 0x800,       // made by automatic separation or colour keys
    JOB_TILED = 0x1000,          // made by tiling
    JOB_DEIMPOSED = 0x2000,      // made by de-imposition
    JOB_NEST = 0x4000,           // rendered for nesting; also set on a finished nest sheet
    JOB_ICC_TARGET = 0x40000,    // profiling or calibration chart: no transforms, scale 1, no layout options
    JOB_MANUAL_NEST = 0x400000,  // kept for a manual nest; cleared on a Draxel nest
    JOB_ASSET = 0x800000,
    JOB_ROTATE_90 = 0x2000000,
    JOB_J4 = 0x4000000,                       // seen by J4 clients only; removed instead of finished when cancelled
    JOB_NO_SEPARATION_TABLE1 = 0x20000000,    // drop the page set-up's first separation table
    JOB_NO_COLOUR_ADJUSTMENT = 0x40000000,    // drop colour_adjustment_key
    JOB_KEEP_COLOUR_ADJUSTMENT = 0x80000000,  // keep colour_adjustment_key on a chart
    JOB_NO_INLINE_LABEL = 0x80040300          // mask: any of these, and a measuring driver prints no results label
};
enum : unsigned {  // KXJOB::flags2
    JOB2_DUPLEX = 0x1,
    JOB2_DRAXEL_SCREENPRINT = 0x8,  // isDraxelScreenprintSJOB
    JOB2_PAGE_RANGE = 0x10,         // the input page's number holds a page range
    JOB2_CALCHECK_CHART = 0x20,     // the job is a calibration-check chart: isCalcheckChart
    JOB2_DRAXEL_NEST = 0x40,        // a nested Draxel sheet, colours already converted: isDraxelNestedKXJOB
    JOB2_AUTOMATIC_CHECK = 0x80,    // a calibration check that no user looks at: a failure takes its printer offline
    JOB2_WITHOUT_LOGIN = 0x10000,   // came in where nobody logs in: its failure is kept and mailed within limits
    JOB2_OWN_TICKET = 0x20000,      // came with a job ticket of its own, which stays with it when it is moved
    JOB2_REST_FAILED = 0x40000,     // failed, with all that is left of its document: that can't be read any further
    JOB2_COPIES_APART = 0x80000,    // a later page of a document: copies don't count in its number, as they did earlier
    JOB2_COPIES_TO_COME = 0x100000,  // a page that failed in imaging: without the copies that its document asks for
    JOB2_CUT_OFF = 0x200000          // somebody has released the page, though it doesn't fit on its paper
};

struct PAGEFILETYPE {    // format code pair of one plate; equal for a plain plate
    unsigned code = 0;   // SEPTYPE: SEP_BLACK for every plate of a file without a colour list
    unsigned code2 = 0;  // else the `channel` of the plate's colour
    KX_FIELDS(PAGEFILETYPE, code, code2)
};

enum : unsigned {
    PAGEFILE_ALPHA = 0x4,      // carries an alpha plate
    PAGEFILE_ALPHA_KIND = 0x8  // with PAGEFILE_ALPHA: line flags 0x180 instead of 0x80
};
struct PAGEFILE {
    std::string path;
    std::uint64_t size = 0;
    std::vector<PAGEFILETYPE> plates;  // empty for a received file
    unsigned flags = 0;                // PAGEFILE_
    KX_FIELDS(PAGEFILE, path, size, plates, flags)
};

enum RIPJOBPAGETYPE : unsigned {
    PAGE_IMAGED = 1,
    PAGE_PRINT = 2,
    PAGE_NEST = 3,
    PAGE_PRINT_PREVIEW = 4,
    PAGE_DUPLEX = 5,
    PAGE_RENDERED = 7,       // made by no step; goes with the rendered pages
    PAGE_RENDERED_INFO = 8,  // description of the rendered page, no file
    PAGE_IMAGED_INK = 9,
    PAGE_RENDERED_INK = 10,  // ink usage, in the colours' ink totals
    PAGE_CALCHECK = 11,
    PAGE_DUMP_CONTONE = 12,
    PAGE_DUMP_SCREENED = 13
};
enum : unsigned {  // RIPJOBPAGE::flags
    PAGEFLAG_INVERT = 0x100,
    PAGEFLAG_MULTI_ENTRY = 0x400,
    PAGEFLAG_MARKED = 0x100000,  // its input filter has INPUTFILTER_MARKS_PAGES
    PAGEFLAG_ICC_EMBEDDED = 0x200000,
    PAGEFLAG_ICC_USED = 0x400000,             // the embedded profile was used; icc_profile_name names it
    PAGEFLAG_MEASURED_BY_PRINTER = 0x800000,  // calibration strip that the printer measures
    PAGEFLAG_MIRRORED = 0x1000000,            // of an imaged page: its raster is mirrored already,
    PAGEFLAG_NEGATIVE = 0x2000000,            // or inverted
    PAGEFLAG_LOOK_NOTED = 0x4000000,          // those two are right; an earlier version never set them
    PAGEFLAG_TRIMMED = 0x8000000,             // of an imaged page: its margins are cut away already
    PAGEFLAG_CUT_BY_FRAME = 0x10000000  // of a template's sheet: a frame shows only the middle of a far larger page
};
struct RIPJOBPAGE {
    int x_position = 0, y_position = 0;  // pixels on the sheet
    unsigned width = 0, height = 0;      // pixels
    double x_resolution = 0, y_resolution = 0;
    RIPJOBPAGETYPE type = {};              // 0 for an input page
    unsigned page_number = 0;              // or a range: first * 65536 + last
    std::uint64_t size = 0;                // the sum of its files
    std::vector<PAGEFILE> files;           // raster files
    std::vector<PAGEFILE> received_files;  // as received: spool file, fetched remote files
    std::vector<PAGEFILE> further_files;   // of a remote job
    std::vector<CMYKCOLOUR> colours;       // of the plates, with their dot-gain curve keys
    unsigned flags = 0;                    // PAGEFLAG_
    std::vector<unsigned> bits;            // bits per sample of each plate
    KXSHAREDBYTES icc_profile;             // embedded in the received file
    int intent = -1;                       // rendering intent, -1 = none
    std::string icc_profile_name;
    std::optional<CALCHECKCHART> calcheck_chart;    // type 11
    std::vector<CALCHECKRESULTS> calcheck_results;  // type 11
    double x_scale = 1, y_scale = 1;                // applied while imaging; 0 or less counts as 1
    KX_FIELDS(RIPJOBPAGE, x_position, y_position, width, height, x_resolution, y_resolution, type, page_number, size,
              files, received_files, further_files, colours, flags, bits, icc_profile, intent, icc_profile_name,
              calcheck_chart, calcheck_results, x_scale, y_scale)
};

struct JOBSUBENTRY {  // entry of a multi-entry file
    std::string name;
    unsigned flags = 0;  // PAGEFLAG_INVERT
    KX_FIELDS(JOBSUBENTRY, name, flags)
};

struct LOGMESSAGE {
    std::string module, routine, text;
    std::int64_t time = 0;
    int level = 2;        // 2 error, 3 warning, 4 server event, 5 job event, 6 debugging
    int session = 0;      // log session that it is sent to, else 0
    unsigned job_id = 0;  // job whose step logged it, else 0
    KXQUEUE queue = {};   // of a message that stays with its job: the queue of that step
    KX_FIELDS(LOGMESSAGE, module, routine, text, time, level, session, job_id, queue)
};

// The page set-up and its logo's picture as a document found them when it came: a change is for the next one.
struct KEPTPAGESETUP {
    PAGESETUP pagesetup;
    std::string logo_path;
    KXSHAREDBYTES logo_picture;  // what that file held; empty: it is read for each page
    KX_FIELDS(KEPTPAGESETUP, pagesetup, logo_path, logo_picture)
};

struct KXJOB {
    std::optional<OWNERSHIP> ownership;
    std::string name;
    unsigned id = 0;
    unsigned type = JOBTYPE_UNKNOWN;
    JOBSTATUS status = JOBSTATUS_ACTIVE;
    KXQUEUE queue = QUEUE_SPOOL;
    unsigned percent = 0;
    std::int64_t submit_time = 0;   // start of the current step
    std::int64_t receive_time = 0;  // duration
    std::int64_t process_time = 0;  // duration of the last step
    std::int64_t done_time = 0;     // time
    KXKEY_ELEMENT pagesetup_key;    // a page set-up or a pool
    KXKEYTO<TYPE_INPUTFILTER> inputfilter_key;
    std::uint64_t size = 0;               // received file, later the sum of the output files
    std::string source;                   // user and host, or the input's name
    std::string imaged_preview;           // the file goes with it
    std::vector<RIPJOBPAGE> input_pages;  // normally one
    std::vector<RIPJOBPAGE> output_pages;
    unsigned copies = 0;  // 0 = the page set-up's, or 1
    unsigned autodetect_error = 0;
    std::vector<JOBSUBENTRY> sub_entries;
    unsigned flags = 0;  // JOB_
    KXATTACHED<PAGESETUP> pagesetup;
    std::string node_name;                                // cluster node; empty for local jobs
    std::vector<LOGMESSAGE> log;                          // errors and warnings of a failed step
    KXKEY_ELEMENT origin_key;                             // item that the job was made from, any class
    unsigned origin_id = 0;                               // job that it was made from; parent of an asset page
    int image_time = 0, render_time = 0, print_time = 0;  // durations
    std::string publication_name;
    std::string rendered_preview;
    KXKEYTO<TYPE_MEDIASETUP> media_key;  // unset = the page set-up's
    KXATTACHED<MEDIASETUP> media;
    unsigned publication_hash = 0;            // StringHash(publication_name)
    std::optional<DRAXELFRAME> draxel_frame;  // set = isDraxelKXJOB
    std::string inputfilter_file_name;        // the plug-in that claimed the job
    KXKEYTO<TYPE_JOBTICKET> jobticket_key;
    KXATTACHED<JOBTICKET> jobticket;  // wins over the key
    unsigned copies_printed = 0;
    unsigned flags2 = 0;  // JOB2_
    std::string section_name;
    std::string comment;
    KXKEYTO<TYPE_COLOURADJUSTMENT> colour_adjustment_key;  // wins over the ticket's
    int printer_id = 0;                                    // chosen when rendering begins; 0 = not chosen yet
    std::string document_name;     // page job of a document while it is imaged: the document's name
    unsigned document_page = 0;    // and its page in the document, where imaging goes on after a stop
    std::string driver_file_name;  // of the driver that makes its print data; chosen with the printer
    std::string waits_for;         // what a waiting job lacks, for people to read; empty: it waits for its turn
    unsigned document = 0;         // number of the job that brought the document, which its pages and sheets share
    std::string sender;            // address of the machine that sent the document; empty: it comes from this one
    std::string user;              // by his login there, or as his program says
    std::uint64_t sent_size = 0;   // of the document as it came, where nobody had logged in: it counts for its sender
    KXKEYTO<TYPE_PAGESETUPPOOL> pool_key;  // has chosen its printer, and may choose another until that one begins
    unsigned copies_listed = 0;            // of those printed: the list of prints has them
    KXATTACHED<KEPTPAGESETUP> kept_pagesetup;
    KX_FIELDS(KXJOB, ownership, name, id, type, status, queue, percent, submit_time, receive_time, process_time,
              done_time, pagesetup_key, inputfilter_key, size, source, imaged_preview, input_pages, output_pages,
              copies, autodetect_error, sub_entries, flags, pagesetup, node_name, log, origin_key, origin_id,
              image_time, render_time, print_time, publication_name, rendered_preview, media_key, media,
              publication_hash, draxel_frame, inputfilter_file_name, jobticket_key, jobticket, copies_printed, flags2,
              section_name, comment, colour_adjustment_key, printer_id, document_name, document_page, driver_file_name,
              waits_for, document, sender, user, sent_size, pool_key, copies_listed, kept_pagesetup)
};
