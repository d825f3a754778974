/*
 * Turns a printed job into rows of two SQLite tables, both in jobstats.db: one for the copies, one
 * for the media length used. For the copies, newRowsOf decides how many rows a job gives and rowOf
 * fills each of them, before writeHistory is called. For the media, a row is written first and the
 * total is then read back to give percentages. A report has to call findRows before
 * selectJobStats, because the first stores in the filter the range of ids that the second reads.
 */
#include "programs/ovserver/web/sqldb_jobstats.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/copies.h"

#include <algorithm>
#include <ctime>

namespace {

// The packed job has to stay the last column, because columns() drops the last name to keep it
// from clients. SQLite numbers the id by itself when an insert leaves it out, as rowOf does.
constexpr SQLCOLUMN job_columns[] = {{"id", "INTEGER PRIMARY KEY NOT NULL"},
                                     {"uid", "INTEGER NOT NULL"},
                                     {"gid", "INTEGER NOT NULL"},
                                     {"pmask", "INTEGER NOT NULL"},
                                     {"jobid", "INTEGER NOT NULL"},
                                     {"jobname", "TEXT NOT NULL"},
                                     {"submit_time", "INTEGER NOT NULL"},
                                     {"receive_time", "INTEGER NOT NULL"},
                                     {"process_time", "INTEGER NOT NULL"},
                                     {"done_time", "INTEGER NOT NULL"},
                                     {"size", "INTEGER NOT NULL"},
                                     {"image_time", "INTEGER NOT NULL"},
                                     {"render_time", "INTEGER NOT NULL"},
                                     {"print_time", "INTEGER NOT NULL"},
                                     {"copies_printed", "INTEGER DEFAULT 0"},
                                     {"pagesetup", "TEXT"},
                                     {"media", "TEXT"},
                                     {"jobticket", "TEXT"},
                                     {"output", "TEXT"},
                                     {"wres", "REAL"},
                                     {"hres", "REAL"},
                                     {"width", "REAL"},
                                     {"height", "REAL"},
                                     {"inkweight", "REAL"},
                                     {"comment", "TEXT"},
                                     {"jobpk", "BLOB NOT NULL"}};
constexpr SQLTABLE job_table{"jobstats.db", "jobstats", 0.2, job_columns, "done_time"};

constexpr SQLCOLUMN media_columns[] = {
    {"id", "INTEGER PRIMARY KEY NOT NULL"}, {"uid", "INTEGER NOT NULL"},       {"gid", "INTEGER NOT NULL"},
    {"pmask", "INTEGER NOT NULL"},          {"media_low", "INTEGER NOT NULL"}, {"media_high", "INTEGER NOT NULL"},
    {"jobid", "INTEGER NOT NULL"},          {"done_time", "INTEGER NOT NULL"}, {"length", "REAL NOT NULL"}};
// The columns named at the end are those by which insertMediaUse adds up lengths, in the same
// order: both halves of the key, then a time.
constexpr SQLTABLE media_table{"jobstats.db", "mediause", 0.1, media_columns, "media_low,media_high,done_time"};

// The page that says how large a finished job is.
const RIPJOBPAGE& finishedPage(const KXJOB& job)
{
    // The order is one of preference. A job that has both a print page and a nest page is measured
    // by its print page.
    for (const RIPJOBPAGETYPE type : {PAGE_PRINT, PAGE_RENDERED_INFO, PAGE_NEST, PAGE_DUPLEX, PAGE_IMAGED})
        if (const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, type)) return *page;
    // Static, because a reference to it is returned. A job without output or input pages thus gets
    // the size of a default page.
    static const RIPJOBPAGE none;
    return job.input_pages.empty() ? none : job.input_pages.front();
}

// 3600 pixels at a resolution of 300 are 12 inches. An unknown resolution of 0 gives 0 instead of
// a division by zero.
double inches(unsigned pixels, double resolution) { return resolution > 0 ? pixels / resolution : 0; }

// of a document for both sides; else 1
unsigned sidesOf(const KXJOB& job)
{
    const auto sides = std::ranges::count(job.output_pages, PAGE_DUPLEX, &RIPJOBPAGE::type);
    return static_cast<unsigned>(std::max(sides, std::ptrdiff_t{1}));
}

double inkOfCopy(const KXJOB& job)  // grams
{
    double grams = 0;
    if (const RIPJOBPAGE* const ink = KXFindRipJobPageOfType(job.output_pages, PAGE_RENDERED_INK))
        for (const CMYKCOLOUR& colour : ink->colours) grams += colour.ink_usage;
    return grams;
}

// `size` is that of one copy.
SQLROW rowOf(const KXJOB& job, const RIPJOBPAGE& size, unsigned copies)
{
    const JOBNAMES names = namesForJob(job);
    // Width and height stay those of one copy, while ink is for all copies of the row: 2.5 grams a
    // copy and 4 copies are stored as 10.
    return {job.ownership,
            {{"jobid", job.id},
             {"jobname", job.name},
             {"submit_time", job.submit_time},
             {"receive_time", job.receive_time},
             {"process_time", job.process_time},
             {"done_time", job.done_time},
             {"size", static_cast<std::int64_t>(job.size)},
             {"image_time", job.image_time},
             {"render_time", job.render_time},
             {"print_time", job.print_time},
             {"copies_printed", copies},
             {"pagesetup", textOrNull(names.pagesetup)},
             {"media", textOrNull(names.media)},
             {"jobticket", jobticketName(job)},
             {"output", textOrNull(names.output)},
             {"wres", size.x_resolution},
             {"hres", size.y_resolution},
             {"width", inches(size.width, size.x_resolution)},
             {"height", inches(size.height, size.y_resolution)},
             {"inkweight", inkOfCopy(job) * copies},
             {"comment", textOrNull(job.comment)},
             {"jobpk", packJob(job)}}};
}

// An entry stands for one page on a sheet, and its page_number is the id of that page's job. A
// nest page that has files is not an entry.
bool isEntry(const RIPJOBPAGE& page) { return page.type == PAGE_NEST && page.files.empty(); }

// For the copies that aren't listed yet. Each page on a sheet may be another customer's, and has a row of its own.
std::vector<SQLROW> newRowsOf(const KXJOB& job, const SHEETPAGES& pages)
{
    // With 5 copies printed and 3 listed, the row is for 2. The number listed must not exceed the
    // number printed, since the unsigned result would wrap.
    const unsigned copies = job.copies_printed - job.copies_listed;
    RIPJOBPAGE whole = finishedPage(job);
    whole.height *= sidesOf(job);  // they lie one behind the other
    if (pages.empty()) return {rowOf(job, whole, copies)};
    double length = 0;
    // The heights of all entries together, by which the printing time is shared out below.
    for (const RIPJOBPAGE& entry : job.output_pages) length += isEntry(entry) ? entry.height : 0;
    std::vector<SQLROW> rows;
    for (const RIPJOBPAGE& entry : job.output_pages) {
        if (!isEntry(entry)) continue;
        // An entry's height covers all its repetitions. A height of 6000 with 3 repetitions is
        // 2000 for one, and 2 sheets then count as 6 copies.
        const unsigned times = timesOnSheet(entry);
        RIPJOBPAGE size = entry;
        size.height /= times;
        size.x_resolution = whole.x_resolution;
        size.y_resolution = whole.y_resolution;
        // A copy, as the job in the map is shared and constant. The map must come from
        // pagesOfSheet for this same job, else at() throws.
        KXJOB page = *pages.at(entry.page_number);
        page.submit_time = job.submit_time;
        page.done_time = job.done_time;
        // Shared by height: of 600 for the sheet, entries of 2000 and 4000 pixels get 200 and 400.
        // The fraction is cut off.
        page.print_time = static_cast<int>(job.print_time * (entry.height / length));
        page.comment = job.comment;
        page.printer_id = job.printer_id;
        page.media_key = mediaKeyOfJob(job);
        rows.push_back(rowOf(page, size, copies * times));
    }
    return rows;
}

}  // namespace

SQLVALUE jobticketName(const KXJOB& job)
{
    if (job.jobticket) return "Custom";
    KXKEY_ELEMENT key = job.jobticket_key;
    // The page set-up's ticket counts only when the job names none itself.
    if (!key.isSet() && job.pagesetup) key = job.pagesetup->jobticket_key;
    if (!key.isSet()) return "Default";
    std::string name;
    KXDBFindIdFromKey(key, TYPE_JOBTICKET, &name);
    return textOrNull(name);
}

// The job is taken by value, so that what is removed here stays in the caller's job.
std::vector<std::uint8_t> packJob(KXJOB job)
{
    job.kept_pagesetup.reset();
    if (job.media) {
        MEDIASETUP media = *job.media;
        media.driver_custom_data.reset();
        job.media = std::move(media);
    }
    return packItem(PACKETITEM::make<TYPE_KXJOB>(std::move(job)));
}

JobStatsDB::JobStatsDB() : SqlDB(job_table) {}

std::vector<std::string> JobStatsDB::columns()
{
    std::vector<std::string> names;
    for (const SQLCOLUMN& column : job_columns) names.push_back(column.name);
    names.pop_back();
    return names;
}

// `done_time` is that column, or a form of it that keeps SQLite from looking the rows up by time.
static std::string conditionOf(const JOBSTATSFILTER& filter, const std::string& done_time)
{
    // Starting with a true condition lets each part begin with "and": job 7 from time 100 gives "1
    // and jobid=7 and done_time>=100". Both time limits are inclusive.
    std::string condition = "1";
    if (filter.job_id > 0) condition += " and jobid=" + std::to_string(filter.job_id);
    if (filter.from > 0) condition += " and " + done_time + ">=" + std::to_string(filter.from);
    if (filter.to > 0) condition += " and " + done_time + "<=" + std::to_string(filter.to);
    return condition;
}

bool JobStatsDB::findRows(JOBSTATSFILTER& filter)
{
    // An aggregate yields one row even when nothing matches, so false means that the query failed,
    // not that there are no rows.
    SQLSTATEMENT ids = select("min(id),max(id)", conditionOf(filter, "done_time"));
    if (!ids.row()) return false;
    filter.first_id = ids.number(0);
    filter.last_id = ids.number(1);
    return true;
}

SQLSTATEMENT JobStatsDB::selectJobStats(const std::vector<std::string>& columns, const JOBSTATSFILTER& filter)
{
    std::string names;
    for (const std::string& column : columns) names += column + ',';
    // The ids only bound the search. The filter is applied again, because rows of other jobs or
    // times may lie between the first and the last id.
    return select(names + "id", "id between " + std::to_string(filter.first_id) + " and " +
                                    std::to_string(filter.last_id) + " and " + conditionOf(filter, "+done_time") +
                                    " order by id");
}

SHEETPAGES pagesOfSheet(const KXJOB& job)
{
    SHEETPAGES pages;
    // One page whose job isn't found empties the whole map, and newRowsOf then writes a single row
    // for the sheet.
    for (const RIPJOBPAGE& entry : job.output_pages)
        if (isEntry(entry) && !(pages[entry.page_number] = KXJobFindByJobIDReadonly(entry.page_number))) return {};
    return pages;
}

void insertJobStats(const KXJOB& job, const SHEETPAGES& pages)
{
    writeHistory(job_table, "jobstats for jobid \"" + std::to_string(job.id) + '"',
                 [rows = newRowsOf(job, pages)](SqlDB& history) {
                     // Stops at the first row that can't be inserted, and reports failure for all
                     // of them.
                     return std::ranges::all_of(rows, [&](const SQLROW& row) { return history.insert(row); });
                 });
}

std::optional<MEDIAUSE> insertMediaUse(const KXJOB& job)
{
    const KXKEY_ELEMENT key = mediaKeyOfJob(job);
    const auto media = key.isSet() ? KXPeekDBItemUsingKey(key, TYPE_MEDIASETUP) : nullptr;
    if (!media) return std::nullopt;
    const MEDIASETUP& supply = *media->get<TYPE_MEDIASETUP>();
    // This also keeps the division by the supply's length below from dividing by zero.
    if (supply.supply_length <= 0) return std::nullopt;
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
    // Two sides share one sheet, and an odd side takes one of its own: 1 and 2 sides give 1, 3
    // sides give 2.
    const unsigned sheets = (sidesOf(job) + 1) / 2;  // of a document for both sides, else 1
    const double length = page ? inches(page->height, page->y_resolution) * sheets : 0;
    const SQLROW row{job.ownership,
                     {{"media_low", key.low},
                      {"media_high", key.high},
                      {"jobid", job.id},
                      {"done_time", std::time(nullptr)},
                      {"length", length}}};
    if (!writeHistory(media_table, "media use for jobid \"" + std::to_string(job.id) + '"',
                      [row](SqlDB& history) { return history.insert(row); }))
        return std::nullopt;

    // The total includes the row just written, so the share before this copy is found by
    // subtracting its length again.
    SqlDB history(media_table);
    if (!history.open()) return std::nullopt;
    SQLSTATEMENT used = history.select("total(length)", "media_low=? and media_high=? and done_time>=?");
    if (!used.with(key.low, key.high, supply.supply_since).row()) return std::nullopt;
    // With a supply of 50, a total of 20 and a copy of 5, the shares are 30 and 40 percent. The
    // supply's length has to be in inches like the rows, and the result may pass 100.
    const double after = used.real(0), percent = 100 / supply.supply_length;
    return MEDIAUSE{(after - length) * percent, after * percent};
}
