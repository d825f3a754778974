#include "programs/ovserver/web/sqldb_jobstats.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"

#include <algorithm>
#include <ctime>

namespace {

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
constexpr SQLTABLE media_table{"jobstats.db", "mediause", 0.1, media_columns, "media_low,media_high,done_time"};

// The page that says how large a finished job is.
const RIPJOBPAGE& finishedPage(const KXJOB& job)
{
    for (const RIPJOBPAGETYPE type : {PAGE_PRINT, PAGE_RENDERED_INFO, PAGE_NEST, PAGE_DUPLEX, PAGE_IMAGED})
        if (const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, type)) return *page;
    static const RIPJOBPAGE none;
    return job.input_pages.empty() ? none : job.input_pages.front();
}

double inches(unsigned pixels, double resolution) { return resolution > 0 ? pixels / resolution : 0; }

// All sides of a document for both sides lie one behind the other.
double printedLength(const KXJOB& job, const RIPJOBPAGE& page)
{
    const auto sides = std::ranges::count(job.output_pages, PAGE_DUPLEX, &RIPJOBPAGE::type);
    return inches(page.height, page.y_resolution) * static_cast<double>(std::max(sides, std::ptrdiff_t{1}));
}

double inkWeight(const KXJOB& job)
{
    double grams = 0;
    if (const RIPJOBPAGE* const ink = KXFindRipJobPageOfType(job.output_pages, PAGE_RENDERED_INK))
        for (const CMYKCOLOUR& colour : ink->colours) grams += colour.ink_usage;
    return grams * job.copies_printed;
}

}  // namespace

SQLVALUE jobticketName(const KXJOB& job)
{
    if (job.jobticket) return "Custom";
    KXKEY_ELEMENT key = job.jobticket_key;
    if (!key.isSet() && job.pagesetup) key = job.pagesetup->jobticket_key;
    if (!key.isSet()) return "Default";
    std::string name;
    KXDBFindIdFromKey(key, TYPE_JOBTICKET, &name);
    return textOrNull(name);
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
    std::string condition = "1";
    if (filter.job_id > 0) condition += " and jobid=" + std::to_string(filter.job_id);
    if (filter.from > 0) condition += " and " + done_time + ">=" + std::to_string(filter.from);
    if (filter.to > 0) condition += " and " + done_time + "<=" + std::to_string(filter.to);
    return condition;
}

bool JobStatsDB::findRows(JOBSTATSFILTER& filter)
{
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
    return select(names + "id", "id between " + std::to_string(filter.first_id) + " and " +
                                    std::to_string(filter.last_id) + " and " + conditionOf(filter, "+done_time") +
                                    " order by id");
}

void insertJobStats(const KXJOB& job)
{
    const RIPJOBPAGE& page = finishedPage(job);
    const JOBNAMES names = namesForJob(job);
    std::vector<SQLFIELD> row{{"jobid", job.id},
                              {"jobname", job.name},
                              {"submit_time", job.submit_time},
                              {"receive_time", job.receive_time},
                              {"process_time", job.process_time},
                              {"done_time", job.done_time},
                              {"size", static_cast<std::int64_t>(job.size)},
                              {"image_time", job.image_time},
                              {"render_time", job.render_time},
                              {"print_time", job.print_time},
                              {"copies_printed", job.copies_printed},
                              {"pagesetup", textOrNull(names.pagesetup)},
                              {"media", textOrNull(names.media)},
                              {"jobticket", jobticketName(job)},
                              {"output", textOrNull(names.output)},
                              {"wres", page.x_resolution},
                              {"hres", page.y_resolution},
                              {"width", inches(page.width, page.x_resolution)},
                              {"height", printedLength(job, page)},
                              {"inkweight", inkWeight(job)},
                              {"comment", textOrNull(job.comment)},
                              {"jobpk", packItem(PACKETITEM::make<TYPE_KXJOB>(job))}};
    JobStatsDB history;
    if (history.open() && !history.insert(job.ownership, std::move(row)))
        KXLOG(LOG_LEVEL_ERROR, "Error inserting jobstats for jobid \"%d\" [ %s ]", static_cast<int>(job.id),
              history.error().c_str());
}

std::optional<MEDIAUSE> insertMediaUse(const KXJOB& job)
{
    const KXKEY_ELEMENT key = mediaKeyOfJob(job);
    const auto media = key.isSet() ? KXPeekDBItemUsingKey(key, TYPE_MEDIASETUP) : nullptr;
    if (!media) return std::nullopt;
    const MEDIASETUP& supply = *media->get<TYPE_MEDIASETUP>();
    if (supply.supply_length <= 0) return std::nullopt;
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
    const double length = page ? inches(page->height, page->y_resolution) : 0;
    std::vector<SQLFIELD> row{{"media_low", key.low},
                              {"media_high", key.high},
                              {"jobid", job.id},
                              {"done_time", std::time(nullptr)},
                              {"length", length}};

    SqlDB history(media_table);
    if (!history.open()) return std::nullopt;
    if (!history.insert(job.ownership, std::move(row))) {
        KXLOG(LOG_LEVEL_ERROR, "Error inserting media use for jobid \"%d\" [ %s ]", static_cast<int>(job.id),
              history.error().c_str());
        return std::nullopt;
    }
    SQLSTATEMENT used = history.select("total(length)", "media_low=? and media_high=? and done_time>=?");
    if (!used.with(key.low, key.high, supply.supply_since).row()) return std::nullopt;
    const double after = used.real(0), percent = 100 / supply.supply_length;
    return MEDIAUSE{(after - length) * percent, after * percent};
}
