/*
 * Stores the calcheck results of jobs and of media set-ups in two tables of one file and reads
 * them back by date. The column lists fix the order for both ways of reading a row: selectRange()
 * names the columns in it, and READER takes the values by position. appendCheck() adds the fields
 * that both tables share. The two insert functions gather a whole row first and give
 * writeHistory() a step that owns it, because that step may run later or again.
 */
#include "programs/ovserver/web/sqldb_calcheck.h"

#include "kxlib/draw/checkchart.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/web/sqldb_jobstats.h"

namespace {

// Nine columns in the order of `statistics` below, which must change along with them. The prefix
// has to be a string literal, as it is joined to each name: "de_" "cyan" is "de_cyan".
#define DELTA_COLUMNS(prefix)                                                                                  \
    {prefix "cyan", "REAL"}, {prefix "magenta", "REAL"}, {prefix "yellow", "REAL"}, {prefix "black", "REAL"},  \
        {prefix "gray", "REAL"}, {prefix "paper", "REAL"}, {prefix "average", "REAL"}, {prefix "max", "REAL"}, \
    {                                                                                                          \
        prefix "sdev", "REAL"                                                                                  \
    }
// Five columns and three times nine deltas, in the order in which READER::check() reads them.
#define CHECK_COLUMNS                                                                                             \
    {"calcheckdate", "INTEGER NOT NULL"}, {"chartname", "TEXT NOT NULL"}, {"score", "REAL NOT NULL"},             \
        {"pass", "INTEGER NOT NULL"}, {"detype", "INTEGER NOT NULL"}, DELTA_COLUMNS("de_"), DELTA_COLUMNS("dh_"), \
        DELTA_COLUMNS("dCh_")
#define OWNER_COLUMNS                                                                                 \
    {"id", "INTEGER PRIMARY KEY NOT NULL"}, {"uid", "INTEGER NOT NULL"}, {"gid", "INTEGER NOT NULL"}, \
    {                                                                                                 \
        "pmask", "INTEGER NOT NULL"                                                                   \
    }

// In the order of the columns; the first six are there when the chart has such patches.
constexpr double CALCHECKDELTAS::*statistics[] = {
    &CALCHECKDELTAS::cyan,    &CALCHECKDELTAS::magenta, &CALCHECKDELTAS::yellow,
    &CALCHECKDELTAS::black,   &CALCHECKDELTAS::gray,    &CALCHECKDELTAS::paper,
    &CALCHECKDELTAS::average, &CALCHECKDELTAS::maximum, &CALCHECKDELTAS::standard_deviation};
// The 27 delta columns alone, for appendCheck() to walk along beside the values.
constexpr SQLCOLUMN delta_columns[] = {DELTA_COLUMNS("de_"), DELTA_COLUMNS("dh_"), DELTA_COLUMNS("dCh_")};

// Taken up by an upgrade of a stored table: values under the left name move to the right one.
constexpr SQLRENAMED renamed[] = {
    {"dc_cyan", "dCh_cyan"},       {"dc_magenta", "dCh_magenta"}, {"dc_yellow", "dCh_yellow"},
    {"dc_black", "dCh_black"},     {"dc_gray", "dCh_gray"},       {"dc_paper", "dCh_paper"},
    {"dc_average", "dCh_average"}, {"dc_max", "dCh_max"},         {"dc_sdev", "dCh_sdev"}};
// The packed item must stay last, since selectRange() leaves out the last column.
constexpr SQLCOLUMN media_columns[] = {OWNER_COLUMNS,
                                       {"medianame", "TEXT NOT NULL"},
                                       {"drivername", "TEXT NOT NULL"},
                                       CHECK_COLUMNS,
                                       {"mediapk", "BLOB NOT NULL"}};
constexpr SQLTABLE media_table{"calcheck.db", "medias", 0.1, media_columns, "calcheckdate", renamed};
constexpr SQLCOLUMN job_columns[] = {OWNER_COLUMNS,
                                     {"jobid", "INTEGER NOT NULL"},
                                     {"jobname", "TEXT NOT NULL"},
                                     {"jobdate", "INTEGER NOT NULL"},
                                     {"pagesetup", "TEXT"},
                                     {"media", "TEXT"},
                                     {"jobticket", "TEXT"},
                                     {"output", "TEXT"},
                                     CHECK_COLUMNS,
                                     {"jobpk", "BLOB NOT NULL"}};
// The same file as media_table, so the two share one mutex: a thread that holds an object of one
// table must end it before it makes one of the other.
constexpr SQLTABLE job_table{"calcheck.db", "jobs", 0.1, job_columns, "calcheckdate", renamed};

void appendCheck(std::vector<SQLFIELD>& row, const CALCHECKCHART& chart, const CALCHECKRESULTS& results)
{
    row.insert(row.end(), {{"calcheckdate", results.date},
                           {"chartname", chart.name},
                           {"score", results.score},
                           {"pass", calcheckPasses(results)},
                           {"detype", static_cast<int>(chart.deltae_type)}});
    // Says which of the first six statistics the chart has patches for. The ones after them, such
    // as the average, are stored whenever there are deltas.
    const auto has = hasPatchTypes(chart);
    // Moves on with each statistic, also one that isn't stored, so name and value stay together:
    // the paper value of delta_h is at 9 + 5 = 14, "dh_paper". A column that is passed over isn't
    // named in the row and becomes NULL.
    const SQLCOLUMN* column = delta_columns;
    for (const auto* deltas : {&results.delta_e, &results.delta_h, &results.delta_ch})
        for (std::size_t i = 0; i < std::size(statistics); ++i, ++column)
            if (*deltas && (i >= has.size() || has[i])) row.emplace_back(column->name, (**deltas).*statistics[i]);
}

// Hands out a row's values in the order of the columns.
class READER {
public:
    explicit READER(const SQLSTATEMENT& row) : row_(row) {}
    // Takes integers, flags and enumerations. The overloads for double and std::string are
    // preferred to it; without the one for double, a score would be read as a whole number.
    template <class Number> void operator()(Number& value) { value = static_cast<Number>(row_.number(at_++)); }
    void operator()(double& value) { value = row_.real(at_++); }
    void operator()(std::string& value) { value = row_.text(at_++); }
    template <class Row> void owner(Row& row)
    {
        (*this)(row.id);
        (*this)(row.ownership.uid);
        (*this)(row.ownership.gid);
        (*this)(row.ownership.mask);
    }
    template <class Row> void check(Row& row)
    {
        (*this)(row.calcheck_date);
        (*this)(row.chart_name);
        (*this)(row.score);
        (*this)(row.pass);
        (*this)(row.deltae_type);
        // The order of the prefixes in CHECK_COLUMNS: de_, dh_, dCh_.
        for (CALCHECKDELTAS* const deltas : {&row.delta_e, &row.delta_h, &row.delta_ch})
            for (const auto statistic : statistics) (*this)(deltas->*statistic);
    }

private:
    const SQLSTATEMENT& row_;
    int at_ = 0;
};

SQLSTATEMENT selectRange(SqlDB& history, std::span<const SQLCOLUMN> columns, const DATERANGE& range)
{
    // "1" is true for each row, so a bound can be added with "and" whether or not there is
    // another. From 100 with no end gives "1 and calcheckdate>=100 order by id".
    std::string names, condition = "1";
    // Leaves out the packed item, which a list of rows doesn't need; itemsOfRows() fetches it by
    // id.
    for (const SQLCOLUMN& column : columns.first(columns.size() - 1))
        names += (names.empty() ? "" : ",") + std::string(column.name);
    // Both bounds belong to the range, and one of 0 or less leaves that side open.
    if (range.from > 0) condition += " and calcheckdate>=" + std::to_string(range.from);
    if (range.to > 0) condition += " and calcheckdate<=" + std::to_string(range.to);
    return history.select(names, condition + " order by id");
}

}  // namespace

MediaCalcheckHistoryDB::MediaCalcheckHistoryDB() : SqlDB(media_table) {}
JobCalcheckHistoryDB::JobCalcheckHistoryDB() : SqlDB(job_table) {}

std::vector<MEDIACALCHECKROW> MediaCalcheckHistoryDB::selectMediaCalcheckHistory(const DATERANGE& range)
{
    std::vector<MEDIACALCHECKROW> rows;
    for (SQLSTATEMENT found = selectRange(*this, media_columns, range); found.row();) {
        MEDIACALCHECKROW& row = rows.emplace_back();
        READER read(found);
        // The calls follow media_columns from left to right, and check() comes last because its
        // columns stand just before the packed item.
        read.owner(row);
        read(row.media_name);
        read(row.driver_name);
        read.check(row);
    }
    return rows;
}

std::vector<JOBCALCHECKROW> JobCalcheckHistoryDB::selectJobCalcheckHistory(const DATERANGE& range)
{
    std::vector<JOBCALCHECKROW> rows;
    for (SQLSTATEMENT found = selectRange(*this, job_columns, range); found.row();) {
        JOBCALCHECKROW& row = rows.emplace_back();
        READER read(found);
        read.owner(row);
        read(row.job_id);
        read(row.job_name);
        read(row.job_date);
        // Four text columns that stand side by side in job_columns, in this order.
        for (std::string* const name : {&row.pagesetup, &row.media, &row.jobticket, &row.output}) read(*name);
        read.check(row);
    }
    return rows;
}

void SQLDBInsertCalcheckForKXJob(const KXJOB& job)
{
    if (!calcheck_history_on_static) return;
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
    // The results can be empty although the page has a chart, and front() below needs one.
    if (!page || !page->calcheck_chart || page->calcheck_results.empty()) {
        KXLOG(LOG_LEVEL_DETAIL, "Job[%d] \"%s\" has no calcheck data", static_cast<int>(job.id), job.name.c_str());
        return;
    }
    const JOBNAMES names = namesForJob(job);
    // The owner goes in by itself, as insert() adds its columns. Names that may be missing become
    // NULL and not empty texts.
    SQLROW row{job.ownership,
               {{"jobid", job.id},
                {"jobname", job.name},
                {"jobdate", job.done_time},
                {"pagesetup", textOrNull(names.pagesetup)},
                {"media", textOrNull(names.media)},
                {"jobticket", jobticketName(job)},
                {"output", textOrNull(names.output)},
                {"jobpk", packJob(job)}}};
    appendCheck(row.fields, *page->calcheck_chart, page->calcheck_results.front());
    // The step has its own copy of the row, as the job may be gone when it runs. insert() takes
    // the row by value, so the owner's columns aren't added twice when the step is repeated.
    writeHistory(job_table, "calcheck for jobid \"" + std::to_string(job.id) + '"',
                 [row](SqlDB& history) { return history.insert(row); });
}

void insertCalcheckForMedia(KXKEYTO<TYPE_MEDIASETUP> key, const CALCHECKCHART& chart, const CALCHECKRESULTS& results)
{
    // With the history switched off, or without a file for the key, this stays empty, and so does
    // `media` below: nothing more is looked up.
    const std::optional<DBASEFILEINFO> info =
        calcheck_history_on_static ? KXGetDBFINFO(KXDBFindIdFromKey(key, TYPE_MEDIASETUP)) : std::nullopt;
    std::optional<MEDIASETUP> media = info ? KXGetDBFileUsingKey(key) : std::nullopt;
    if (!media) return;
    // Changes the copy that was loaded, not the stored set-up, so that the packed item holds just
    // the chart and the result that this row is about.
    media->calcheck_charts = {chart};
    media->calcheck_results = {results};
    // A driver that isn't known here is entered under its file name.
    const OUTPUTDRIVERINFO* const driver = kxdrivers.find(media->driver_file_name);
    SQLROW row{info->ownership,
               {{"medianame", info->name},
                {"drivername", driver ? driver->display_name : media->driver_file_name},
                {"mediapk", packItem(PACKETITEM::make<TYPE_MEDIASETUP>(*media))}}};
    appendCheck(row.fields, chart, results);
    // The search and the insert run in one transaction that has the write lock from its start, so
    // no other writer can add the same check between them. A check that is already there counts as
    // success, and the write isn't kept for another try.
    writeHistory(media_table, "calcheck for media \"" + info->name + '"',
                 [row, name = info->name, date = results.date, score = results.score](SqlDB& history) {
                     // A client may also store with the media set-up what the printer has measured for it.
                     const char* const same_check = "medianame=? and calcheckdate=? and score=?";
                     return history.select("1", same_check).with(name, date, score).row() || history.insert(row);
                 });
}
