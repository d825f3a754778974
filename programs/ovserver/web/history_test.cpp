#include "programs/ovserver/output/copies.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/web/sqldb_calcheck.h"
#include "programs/ovserver/web/sqldb_jobstats.h"
#include "tests/support/render_fixture.h"

#include <algorithm>

class History : public Installation {
protected:
    // Writes and reads a history as another program does.
    std::string sql(const std::string& file, const std::string& statements) const
    {
        std::filesystem::create_directories(root / "lib/databases");
        sqlite3* database = nullptr;
        EXPECT_EQ(sqlite3_open((root / "lib/databases" / file).c_str(), &database), SQLITE_OK);
        std::string text;
        char* error = nullptr;
        const auto append = [](void* to, int columns, char** values, char**) {
            for (int i = 0; i < columns; ++i)
                *static_cast<std::string*>(to) +=
                    std::string(values[i] ? values[i] : "NULL") + (i + 1 < columns ? "|" : "\n");
            return 0;
        };
        EXPECT_EQ(sqlite3_exec(database, statements.c_str(), append, &text, &error), SQLITE_OK) << (error ? error : "");
        sqlite3_close(database);
        return text;
    }
};

TEST_F(History, olderFilesAreBroughtUpToDateWithoutLoss)
{
    std::string columns =
        "id INTEGER PRIMARY KEY NOT NULL,uid INTEGER NOT NULL,gid INTEGER NOT NULL,pmask INTEGER NOT NULL,medianame TEXT NOT NULL,"
        "drivername TEXT NOT NULL,calcheckdate INTEGER NOT NULL,chartname TEXT NOT NULL,score REAL NOT NULL,pass INTEGER NOT NULL,detype INTEGER NOT NULL";
    for (const char* const prefix : {"de_", "dh_", "dc_"})
        for (const char* const suffix :
             {"cyan", "magenta", "yellow", "black", "gray", "paper", "average", "max", "sdev"})
            columns += std::string(",") + prefix + suffix + " REAL";
    sql("calcheck.db",
        "create table medias (" + columns +
            ",mediapk BLOB NOT NULL);"
            "insert into medias(id,uid,gid,pmask,medianame,drivername,calcheckdate,chartname,score,pass,detype,de_cyan,dc_sdev,mediapk) "
            "values(5,1,2,'none','Canvas','D',1000,'C',99.5,1,3,0.5,1.25,'x'),(9,0,0,484,'Film','D',2000,'C',50,0,3,4,null,'y');");
    {
        MediaCalcheckHistoryDB history;
        ASSERT_TRUE(history.open());
        const std::vector<MEDIACALCHECKROW> rows = history.selectMediaCalcheckHistory({});
        ASSERT_EQ(rows.size(), 2u);
        EXPECT_EQ(rows[0].media_name, "Canvas");
        EXPECT_EQ(rows[0].delta_e.cyan, 0.5);
        EXPECT_EQ(rows[0].delta_ch.standard_deviation, 1.25) << "its column was renamed";
        EXPECT_TRUE(rows[0].pass);
        const struct {
            DATERANGE range;
            std::size_t rows;
        } ranges[] = {{{1000, 0}, 2}, {{1001, 0}, 1}, {{0, 1999}, 1}, {{-1, 2000}, 2}, {{2001, 3000}, 0}};
        for (const auto& one : ranges)
            EXPECT_EQ(history.selectMediaCalcheckHistory(one.range).size(), one.rows) << one.range.from;

        const std::vector<OWNERSHIP> owners = history.getOwnershipsForRowIDs({9, 7, 5});
        ASSERT_EQ(owners.size(), 3u) << "callers pair them with their ids";
        EXPECT_EQ(owners[0].mask, 484u);
        EXPECT_EQ(owners[1].mask, 0u) << "no such row: nobody may";
        EXPECT_EQ(owners[2].mask, 0774u);
        EXPECT_TRUE(history.deleteRowsWithRowIDs({9, 7}));
    }
    EXPECT_EQ(
        sql("calcheck.db",
            "select table_name,version from table_versions; select id from medias; select count(*) from sqlite_master where name like '%trash%'"),
        "medias|0.1\n5\n0\n");
    EXPECT_EQ(std::filesystem::status(root / "lib/databases/calcheck.db").permissions(), std::filesystem::perms(0664));
}

TEST_F(History, newColumnsGetNeutralValuesAndAFailedRebuildLosesNothing)
{
    const std::string columns = "(id INTEGER PRIMARY KEY NOT NULL, jobid INTEGER, done_time INTEGER, jobname TEXT)";
    for (const bool damaged : {true, false}) {  // a job without a name has no place in the new table
        sql("jobstats.db", "drop table if exists jobstats; create table jobstats " + columns +
                               "; insert into jobstats values(1,7,1000,'old'),(2,8,2000," +
                               (damaged ? "null)" : "'new')"));
        JobStatsDB history;
        EXPECT_TRUE(history.open());
        JOBSTATSFILTER filter{.job_id = 7};
        EXPECT_TRUE(history.findRows(filter));
        SQLSTATEMENT row = history.selectJobStats({"jobname"}, filter);
        ASSERT_TRUE(row.row());
        EXPECT_EQ(row.text(0), "old");
        row.reset();
        EXPECT_EQ(sql("jobstats.db", "select count(*) from jobstats"), "2\n");
    }
    EXPECT_EQ(sql("jobstats.db", "select size,comment from jobstats where id=2"), "0|NULL\n");
}

TEST_F(History, listsWhatEachPrinterHasPrintedOfEachCustomersPage)
{
    const auto setup = [&](unsigned number) { return std::next(pagesetups.begin(), number)->second; };
    const RIPJOBPAGE ink{.type = PAGE_RENDERED_INK, .colours = {{.ink_usage = 0.5}}};
    KXJOB job{.name = "poster", .id = 12, .pagesetup_key = setup(0)};
    job.output_pages = {{.height = 300, .y_resolution = 100, .type = PAGE_PRINT}, ink};
    job.copies_printed = 42;
    insertJobStats(job);
    job.pagesetup_key = setup(1);  // it was moved
    job.copies_listed = 42;
    job.copies_printed = 49;
    insertJobStats(job);

    KXJOB sheet{.name = "plan and 1 more", .id = 15, .comment = "plan, banner"};
    sheet.output_pages = {{.height = 900, .y_resolution = 100, .type = PAGE_PRINT}, ink};
    for (const unsigned id : {13, 14}) {
        KXJOB page{.ownership = OWNERSHIP{int(id), 0, 0740}, .name = id == 13 ? "plan" : "banner", .id = id};
        page.queue = QUEUE_NESTED;
        page.pagesetup_key = setup(id - 13);
        page.output_pages = {ink};
        ASSERT_EQ(KXJobAddToQueue(page), 0);
        const unsigned times = id - 12;
        sheet.output_pages.push_back(pageOnSheet(page, {.height = 300, .y_resolution = 100, .type = PAGE_NEST}, times));
    }
    sheet.copies_printed = 1;
    const SHEETPAGES pages = pagesOfSheet(sheet);
    KXJobUpdate(13, [&](KXJOB& further_copies) { further_copies.pagesetup_key = setup(1); });  // they were moved
    insertJobStats(sheet, pages);
    sheet.output_pages.push_back({.type = PAGE_NEST, .page_number = 99});
    insertJobStats(sheet, pagesOfSheet(sheet));

    const std::string first = pagesetups.begin()->first, second = std::next(pagesetups.begin())->first;
    EXPECT_EQ(sql("jobstats.db", "select jobid,jobname,uid,pagesetup,copies_printed,height,inkweight from jobstats"),
              "12|poster|0|" + first + "|42|3.0|21.0\n12|poster|0|" + second + "|7|3.0|3.5\n13|plan|13|" + first +
                  "|1|3.0|0.5\n14|banner|14|" + second + "|2|3.0|1.0\n15|plan and 1 more|0|NULL|1|9.0|0.5\n")
        << "of the last one a page was cancelled";
}

TEST_F(History, writesLaterWhatFindsNoPlace)
{
    std::filesystem::create_directories(root / "lib");
    std::ofstream(root / "lib/databases").close();  // in the directory's place
    for (const unsigned id : {1, 2}) insertJobStats({.id = id, .copies_printed = 1});
    writeKeptHistory();
    std::filesystem::remove(root / "lib/databases");
    insertJobStats({.id = 3, .copies_printed = 1});
    EXPECT_FALSE(std::filesystem::exists(root / "lib/databases")) << "those before it come first";
    writeKeptHistory();
    EXPECT_EQ(sql("jobstats.db", "select jobid from jobstats"), "1\n2\n3\n");

    std::ofstream(root / "lib/databases/jobstats.db") << std::string(5000, 'x');
    insertJobStats({.id = 4, .copies_printed = 1});
    EXPECT_EQ(sql("jobstats.db", "select jobid from jobstats"), "4\n") << "a damaged file makes room for a new one";

    std::filesystem::create_directory(root / "lib/databases/calcheck.db");  // in the file's place
    calcheck_history_on_static = true;
    SQLDBInsertCalcheckForKXJob(
        {.output_pages = {{.type = PAGE_CALCHECK, .calcheck_chart = CALCHECKCHART(), .calcheck_results = {{}}}}});
    calcheck_history_on_static = false;
    insertJobStats({.id = 5, .copies_printed = 1});
    EXPECT_EQ(sql("jobstats.db", "select jobid from jobstats"), "4\n5\n") << "the other file doesn't hold it up";
    std::filesystem::remove(root / "lib/databases/calcheck.db");
    writeKeptHistory();
    EXPECT_EQ(sql("calcheck.db", "select count(*) from jobs"), "1\n");
}

TEST_F(History, keepsChecksWithTheirRecords)
{
    const auto patch = [](double L, double a, double b) {
        return KXCOMBOCOLOUR{.flags = COLOUR_LAB, .L = L, .a = a, .b = b};
    };
    RIPJOBPAGE check{.type = PAGE_CALCHECK};
    // cyan, paper
    check.calcheck_chart =
        CALCHECKCHART{.name = "Solids", .deltae_type = DELTAE_2000, .patches = {patch(55, -37, -50), patch(95, 0, -2)}};
    check.calcheck_results = {
        {.date = 5000, .score = 87.5, .delta_e = CALCHECKDELTAS{.cyan = 7, .average = 4, .average_tolerance = 3}}};
    KXJOB job{.ownership = OWNERSHIP{1, 2, 0740},
              .name = "Proof",
              .id = 7,
              .done_time = 6000,
              .pagesetup_key = pagesetups.begin()->second,
              .output_pages = {check}};
    SQLDBInsertCalcheckForKXJob(job);  // switched off
    calcheck_history_on_static = true;
    SQLDBInsertCalcheckForKXJob({.name = "no chart"});
    SQLDBInsertCalcheckForKXJob(job);
    job.id = 8;
    job.media = MEDIASETUP{.driver_custom_data = USERGUI{.title = "PIN"}};
    SQLDBInsertCalcheckForKXJob(job);
    job.media = MEDIASETUP();
    for (int i = 0; i < 2; ++i)  // as when a client stores with the media set-up what the printer has measured
        insertCalcheckForMedia(pagesetup(pagesetups.begin()->first).media_key, *check.calcheck_chart,
                               check.calcheck_results[0]);
    calcheck_history_on_static = false;

    EXPECT_EQ(sql("calcheck.db",
                  "select jobid,jobname,pagesetup,jobticket,pass,de_cyan,de_magenta,de_average,dh_average from jobs"),
              "7|Proof|" + pagesetups.begin()->first + "|Default|0|7.0|NULL|4.0|NULL\n8|Proof|" +
                  pagesetups.begin()->first + "|Default|0|7.0|NULL|4.0|NULL\n");
    {
        JobCalcheckHistoryDB history;
        ASSERT_TRUE(history.open());
        const std::vector<PACKETITEM> jobs = history.getKXJOBsForRowIDs({2, 5, 1});
        ASSERT_EQ(jobs.size(), 2u);
        EXPECT_EQ(*jobs[0].get<TYPE_KXJOB>(), job);
        EXPECT_EQ(jobs[1].get<TYPE_KXJOB>()->id, 7u);
        EXPECT_EQ(history.selectJobCalcheckHistory({}).at(1).job_id, 8u);
    }
    MediaCalcheckHistoryDB history;
    ASSERT_TRUE(history.open());
    EXPECT_EQ(history.getMediasForRowIDs({1}).at(0).get<TYPE_MEDIASETUP>()->calcheck_results, check.calcheck_results);
    EXPECT_EQ(history.selectMediaCalcheckHistory({}).size(), 1u);
}
