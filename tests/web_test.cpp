// The web server as browsers and scripts meet it, the histories, and the mails that the server sends.
#include "tests/support/peers.h"
#include "tests/support/shop.h"
#include "tests/support/talk.h"

#include "kxlib/items/client.h"
#include "kxlib/items/output.h"
#include "kxlib/items/user.h"

#include <csignal>
#include <gtest/gtest.h>
#include <thread>

using namespace std::chrono_literals;

namespace {

// Sends one GET on a connection of its own and hands back only the body, so callers can't see the
// status line. The path goes out exactly as given, without escaping, which lets the tests below
// put raw markup into an address.
std::string get(const SHOP& shop, const std::string& path)
{
    TALK connection(shop.http_port);
    connection.send("GET " + path + " HTTP/1.1\r\nHost: printer\r\n\r\n");
    return TALK::bodyOf(connection.answer());
}

// Jobs are only printed after this. A test that leaves it out keeps its jobs in the print queue,
// where the pages show them as waiting.
void switchOn(SHOP& shop)
{
    shop.change<TYPE_PRINTER>("Printer", [](PRINTER& printer) { printer.flags |= PRINTER_ENABLED; });
}

// The stream is a temporary, so the file is closed and complete before its path is returned. A
// file that exists is replaced, and the name may lead into a folder, as with the damaged history
// further down.
std::filesystem::path write(const SHOP& shop, const std::string& name, const std::string& content)
{
    std::ofstream(shop.root / name) << content;
    return shop.root / name;
}

// A document of no known kind. IPP takes names as they are.
void printByIpp(SHOP& shop, const std::string& user, const std::string& job)
{
    // The queue must be there before ipptool runs, since the printer's address below names it.
    shop.publish("Queue", INPUT_DROP_FOLDER1);
    const std::string test = KXShellWord(
        write(shop, "print.test", R"({ OPERATION Print-Job GROUP operation ATTR charset attributes-charset utf-8
        ATTR language attributes-natural-language en ATTR uri printer-uri $uri ATTR name requesting-user-name "$who" ATTR name job-name "$what"
        FILE $filename STATUS successful-ok })"));
    // The test script serves twice: ipptool runs it, and also sends it as $filename, the document
    // to print. The options -d fill $who and $what, and KXShellWord keeps quotes, angle brackets
    // and line feeds in the names whole on their way through the shell.
    const SHELLRESULT result =
        shell("ipptool -t -d who=" + KXShellWord(user) + " -d what=" + KXShellWord(job) + " -f " + test +
              " ipp://127.0.0.1:" + std::to_string(shop.ipp_port) + "/printers/Queue " + test);
    EXPECT_EQ(result.status, 0) << result.output;
}

}  // namespace

TEST(Web, answersRequestsHoweverTheyArrive)
{
    SHOP shop;
    // Opened before all the others and left hanging while they are served, so an unfinished
    // request must not hold up the rest. Its own answer is read at the very end of the test.
    TALK unfinished(shop.http_port);
    unfinished.send("GET /log HTTP/1.1\r\nHost: printer\r\n");  // its empty line never comes

    std::filesystem::create_directory(shop.root / "lib/htdocs/folder.png");
    // The long field brings its own line end, so with the three-part request of the case "long"
    // one line end is left over after the empty line. The server has to cope with that too.
    const std::string long_field = "Cookie: " + std::string(9000, 'c') + "\r\n", end = "\r\n\r\n",
                      ok = "HTTP/1.1 200 OK\r\n", missing = "HTTP/1.1 404 Not Found\r\n",
                      incomplete = "HTTP/1.1 400 Bad Request\r\n";
    // The parts are sent one after another over one connection, and the answers are the starts of
    // the replies in the same order. A part may hold two requests, or a piece of one: "GE", "T
    // /ind" and "ex HTTP/1.1" make up GET /index. In the case of the long address, the request
    // line with its line end takes 5 + 16360 + 9 + 2 = 16376 bytes, and the host behind it must
    // still be noticed.
    const struct {
        const char* what;
        std::vector<std::string> parts, answers;
    } cases[] = {
        {"plain", {"GET / HTTP/1.1" + end}, {ok}},
        {"in pieces", {"GE", "T /ind", "ex HTTP/1.1\r\nHost: a\r", "\n\r\n"}, {ok}},
        {"two at once", {"GET /style.css HTTP/1.1" + end + "GET /nowhere HTTP/1.1" + end}, {ok, missing}},
        {"bare line feeds", {"GET / HTTP/1.0\n\n"}, {ok}},
        {"long", {"GET / HTTP/1.1\r\n" + long_field + end}, {ok}},
        {"too long", {"GET / HTTP/1.1\r\nCookie: " + std::string(3000000, 'c') + end}, {incomplete}},
        {"a foreign host behind a long address",
         {"GET /" + std::string(16360, 'a') + " HTTP/1.1\r\nHost: evil.example" + end},
         {incomplete}},
        {"a directory that is named like a picture", {"GET /folder.png HTTP/1.1" + end}, {missing}},
        {"the interface without a host", {"GET /api/jobstats.json HTTP/1.1" + end}, {missing}},
        {"out of the tree",
         {"GET /../../etc/kx.conf HTTP/1.1" + end, "GET /images/../../../etc/kx.conf HTTP/1.1" + end},
         {missing, missing}},
        {"either name of the character set",
         {"GET /api/jobstats.csv HTTP/1.1\r\nHost: a\r\nContent-Type: text/html; charset=utf8" + end,
          "GET /api/jobstats.csv HTTP/1.1\r\nHost: a\r\nContent-Type: text/html; charset=UTF-8" + end},
         {ok, ok}},
        {"escaped", {"GET /<script>alert(1)</script> HTTP/1.1" + end}, {missing}},
        {"errors of the interface",
         {"GET /api/jobstats.txt?<b> HTTP/1.1\r\nHost: <i>" + end, "GET /api/jobs HTTP/1.1\r\nHost: a" + end,
          "GET /api/jobstats.csv HTTP/1.1\r\nHost: a\r\nContent-Type: text/plain" + end},
         {"HTTP/1.1 400 Bad Request\r\n", missing, "HTTP/1.1 415 Unsupported Media Type\r\n"}},
    };
    for (const auto& c : cases) {
        TALK connection(shop.http_port);
        // The pause makes it likely that the server reads each part by itself, instead of finding
        // them joined in one read.
        for (const std::string& part : c.parts) {
            connection.send(part);
            std::this_thread::sleep_for(50ms);
        }
        for (const std::string& wanted : c.answers) {
            const std::string answer = connection.answer();
            EXPECT_TRUE(answer.starts_with(wanted)) << c.what << ": " << answer.substr(0, 300);
            // Whatever the status, no reply may repeat markup from the address or the host field
            // unescaped.
            for (const char* const raw : {"<script>alert", "<b>", "<i>"})
                EXPECT_EQ(answer.find(raw), answer.npos) << c.what;
        }
    }
    // Two ways to ask for the end of the connection: Close as one word of a list, in any case of
    // letters, and HTTP/1.0, which closes unless told otherwise. The reader waits for that end to
    // know that the page is complete.
    for (const char* const request : {"GET / HTTP/1.1\r\nConnection: TE, Close", "GET / HTTP/1.0"}) {
        TALK reader(shop.http_port);
        reader.send(request + end);
        EXPECT_TRUE(reader.answer().starts_with(ok));
        EXPECT_TRUE(reader.ends(10s)) << "it reads until then: " << request;
    }
    // The body is exactly the 18 bytes announced: 14 for "GET / HTTP/1.1" and 4 for the two line
    // ends. If the server took it for a request, a page would come back.
    TALK form(shop.http_port);
    form.send("POST / HTTP/1.1\r\nContent-Length: 18" + end + "GET / HTTP/1.1" + end);
    EXPECT_EQ(form.answer(), "") << "what follows another method is no request";
    // There is no line end in these 20000 bytes, so the server must give up on the connection
    // without ever having seen a request line.
    TALK endless(shop.http_port);
    endless.send(std::string(20000, 'x'));
    EXPECT_TRUE(endless.dropped());
    EXPECT_TRUE(unfinished.answer().starts_with(incomplete)) << "after 10 seconds";
}

TEST(Web, textsStayTextOnEveryPage)
{
    // Holds each of the characters <, >, " and &, so that a page which escapes only some of them
    // doesn't match the second string.
    const std::string script = "<script>alert(\"&\")</script>",
                      shown = "&lt;script&gt;alert(&quot;&amp;&quot;)&lt;/script&gt;";
    // The line is appended, which keeps the rest of the configuration. It gives the page /server a
    // setting with markup in its value.
    SHOP shop(SETTING_PLOT_UNDETECTED | SETTING_JOB_STATS, [](SHOP& fresh) {
        std::ofstream(fresh.root / "etc/kx.conf", std::ios::app) << "drop_directory = <script>\n";
    });
    shop.connection->ask(KXLP_RENAME_ITEM,
                         {SHOP::request({.id = shop.find(TYPE_PRINTER, "Printer").id, .name = "Printer " + script})});
    printByIpp(shop, "User " + script, "Job " + script);
    // The printer was never switched on, so the job stays in this queue and the start page can
    // show it as waiting.
    ASSERT_EQ(shop.jobs(QUEUE_PRINT, 1).size(), 1u);

    const std::string list = get(shop, "/printers");
    // The printer's own page is reached by the link that the list contains: the path in the table
    // below is cut from here up to the closing quote.
    const std::size_t link = list.find("printers?");
    const struct {
        std::string path;
        std::vector<std::string> holds;
    } pages[] = {
        {"/", {"Job " + shown, "User " + shown, "Printer " + shown, "Waiting to print", "Test &lt;server&gt;"}},
        {"/printers", {"Printer " + shown}},
        {'/' + list.substr(link, list.find('"', link) - link), {"Job " + shown}},
        {"/printers?" + script, {"Illegal printer specified"}},
        {"/log?60" + script, {"Job " + shown}},
        {"/server", {"&lt;script&gt;</td>", "Test &lt;server&gt; version"}},
        {'/' + script, {shown}},
        {"/api/jobstats.json?" + script, {"\\u003cscript"}},
        {"/api/jobstats.xml?" + script, {shown}},
    };
    for (const auto& [path, holds] : pages) {
        const std::string page = get(shop, path);
        for (const std::string& text : holds)
            EXPECT_NE(page.find(text), page.npos) << path << " lacks " << text << '\n' << page;
        EXPECT_EQ(countOf(page, "<script>") + countOf(page, "<server>"), 0u) << path;
    }
}

TEST(Web, statisticsAreTheSameInEveryFormat)
{
    SHOP shop(SETTING_PLOT_UNDETECTED | SETTING_JOB_STATS);
    switchOn(shop);
    shop.submit("Model", "drawn.ps", write(shop, "page.ps", SHOP::small_page), 2);
    ASSERT_EQ(shop.jobs(QUEUE_DONE, 1).size(), 1u) << shop.log();
    // Names that are awkward for one format or another: quotes and commas for CSV, markup for XML,
    // line feeds and backslashes for JSON, and a last one whose byte E9 isn't valid UTF-8.
    for (const char* const name : {"\"quoted\", <b>bold & more", "two\nlines\\", "Größe 春", "Latin \xe9"})
        shop.submit("Model", name, write(shop, "plot", "plot"));
    ASSERT_EQ(shop.jobs(QUEUE_DONE, 5).size(), 5u) << shop.log();

    // A line for each job: all its fields, read by programs that are none of ours.
    const std::string in_shop = "cd " + KXShellWord(shop.root) + " && export PYTHONIOENCODING=utf8 && ";
    // Brings rows from any source to one form, a line per job with sorted keys. Null becomes an
    // empty text, texts that read as numbers become numbers, and numbers are multiplied by a
    // million and rounded, so 25.4 and "25.4" both end as 25400000 and tiny differences in the
    // last digits don't count.
    const std::string lines =
        "jq -c 'map(del(.type, .units) | map_values(if . == null then \"\" else tostring | tonumber? // . end) | to_entries | sort_by(.key)"
        " | from_entries | map_values(if type == \"number\" then . * 1e6 | round else . end))[]'";
    // Gives jobs 1 to 4 the times 1000 to 4000, so that the date ranges below pick known rows, and
    // a comment with a line break inside. Job 5 keeps its real time.
    ASSERT_EQ(
        shell(
            in_shop +
            "sqlite3 lib/databases/jobstats.db \"update jobstats set done_time = 1000 * id, comment = 'a' || char(13, 10) || id where id < 5\"")
            .status,
        0);
    // Each reader turns its format into a JSON array with an object per job. XML and CSV know only
    // texts, which is why the filter above converts numbers.
    const char* const readers[] = {
        "jq .data report.json",
        "xmllint report.xml | python3 -c 'import json, sys, xml.etree.ElementTree as T; print(json.dumps([r.attrib for r in T.parse(sys.stdin).iter(\"record\")]))'",
        "python3 -c 'import csv, json; print(json.dumps(list(csv.DictReader(open(\"report.csv\", newline=\"\", encoding=\"utf-8-sig\"), strict=True))))'"};
    // Each query is paired with the SQL that must give the same rows. Both ends of a range are
    // included: 2000 to 3000 finds jobs 2 and 3. A fromdate of x doesn't stop the third report
    // from finding job 1.
    const struct {
        const char *query, *select;
        std::size_t jobs;
    } reports[] = {
        {"units=IN", "* from jobstats", 5},
        {"fromdate=2000&todate=3000&columns=jobname,size,jobpk", "jobname, size from jobstats where id in (2, 3)", 2},
        {"todate=1000&fromdate=x&columns=width,height,copies_printed",
         "25.4 as width, 25.4 as height, 2 as copies_printed", 1},
    };
    for (const auto& report : reports) {
        for (const std::string format : {"json", "xml", "csv"})
            write(shop, "report." + format, get(shop, "/api/jobstats." + format + '?' + report.query));
        // The expected rows come straight from the database. They lose jobpk, so the second
        // report, which asks for that column, must leave it out as well.
        const std::string stored = shell(in_shop + "sqlite3 -json lib/databases/jobstats.db 'select " + report.select +
                                         "' | jq 'map(del(.jobpk))' | " + lines)
                                       .output;
        EXPECT_EQ(countOf(stored, "}\n"), report.jobs) << stored;
        for (const char* const reader : readers)
            EXPECT_EQ(shell(in_shop + reader + " | " + lines).output, stored) << report.query << ": " << reader;
    }

    // Some megabytes, which are sent in parts.
    const SHELLRESULT filled = shell(
        in_shop +
        "sqlite3 lib/databases/jobstats.db 'create temp table job as select * from jobstats where id = 1; update job set id = null;"
        " with recursive n(i) as (values(1) union all select i + 1 from n where i < 9995)"
        " insert into jobstats select job.* from job, n'");
    // The recursion counts from 1 to 9995, and each step adds a copy of job 1. With the 5 jobs
    // already stored that makes the 10000 expected below.
    ASSERT_EQ(filled.status, 0) << filled.output;
    for (const std::string format : {"json", "xml", "csv"})
        shell(in_shop + "python3 -c 'import sys, urllib.request as u; u.urlretrieve(*sys.argv[1:])' http://127.0.0.1:" +
              std::to_string(shop.http_port) + "/api/jobstats." + format + " report." + format);
    for (const char* const reader : readers)
        EXPECT_EQ(shell(in_shop + reader + " | jq length").output, "10000\n") << reader;

    // A spreadsheet would calculate a cell that begins with an equals sign. The apostrophe in
    // front keeps it a text, and with jobname as the only column it must come right after a line
    // feed.
    shop.submit("Model", "=2+3", write(shop, "plot", "plot"));
    ASSERT_EQ(shop.jobs(QUEUE_DONE, 6).size(), 6u) << shop.log();
    EXPECT_NE(get(shop, "/api/jobstats.csv?columns=jobname").find("\n'=2+3"), std::string::npos) << "no formula";

    // This destroys the history, so it has to stay the last step of the test.
    write(shop, "lib/databases/jobstats.db", std::string(5000, 'x'));
    EXPECT_NE(get(shop, "/api/jobstats.csv").find("\"status\":\"500\""), std::string::npos)
        << "a damaged history isn't an empty one";
}

TEST(Mail, tellsOfJobsAndMediaAndHoldsUpNothing)
{
    SHOP shop(SETTING_NO_ASSET_DROP);
    const MAILSERVER post(shop.root / "mail");
    // Changes the address while the server runs. It is used twice, first for a server that takes
    // mails and later for one that never answers.
    const auto useServer = [&](const std::string& address) {
        shop.change<TYPE_SYSTEMSETTINGS>("System settings",
                                         [&](SYSTEMSETTINGS& settings) { settings.mail_server = address; });
    };
    shop.add<TYPE_USERACCOUNT>("Users",
                               {{.name = "root",
                                 .email = "chief@example.com",
                                 .events = {NOTIFY_JOB_AUTODETECT_FAILED, NOTIFY_JOB_PRINTED, NOTIFY_MEDIA_50}}});
    shop.change<TYPE_MEDIASETUP>("Paper", [](MEDIASETUP& media) { media.supply_length = 1.6; });
    useServer(post.address);
    switchOn(shop);
    const std::filesystem::path page = write(shop, "page.ps", SHOP::small_page);
    // The line feed tries to begin a mail header of its own. In the expected texts below the
    // subject has lost it and runs on as "春Bcc: x", while the body keeps it.
    printByIpp(shop, "anna", "Плакат 春\nBcc: x");
    shop.submit("Model", "Größe", page);
    shop.submit("Model", "Letter", write(shop, "letter.prn", "\x1B%-12345X@PJL ENTER LANGUAGE=PCL\n"));
    // Three jobs and the supply of the media make four mails. Five texts are looked for, so one
    // mail has to hold more than one of them.
    const std::string mails = post.take(4);
    for (
        const char* const text :
        {"chief@example.com: Плакат 春Bcc: x has failed autodetecting\nПлакат 春\nBcc: x has failed while autodetecting.\n",
         "] Unknown job type job Плакат", "choose a driver there that writes PostScript\n",
         "chief@example.com: Größe has finished printing\n",
         "chief@example.com: Supplies for media Paper are at 38 percent\n"})
        EXPECT_EQ(countOf(mails, text), 1u) << text << " in\n" << mails;

    KXLISTENER mute;  // each mail would wait 30 seconds for it
    // Port 0 lets the system choose a free one, which port() then tells. Nothing here ever accepts
    // or greets a connection.
    mute.open(0, 5);
    useServer("127.0.0.1:" + std::to_string(mute.port()));
    for (int i = 0; i < 5; ++i) shop.submit("Model", "Next", page);
    // The five new jobs and "Größe" from before; the other two never got this far. Waiting for
    // five mails in turn would take 150 seconds, but printing goes on, and the server must also
    // stop properly within 15.
    EXPECT_EQ(shop.jobs(QUEUE_DONE, 6).size(), 6u);
    EXPECT_EQ(shop.end(SIGTERM, 15s), 0);
}

TEST(Mail, tellsOfADocumentThatAStopHasBrokenOff)
{
    SHOP shop;
    const MAILSERVER post(shop.root / "mail");
    shop.add<TYPE_USERACCOUNT>("Users",
                               {{.name = "root", .email = "chief@example.com", .events = {NOTIFY_JOB_SPOOL_FAILED}}});
    shop.change<TYPE_SYSTEMSETTINGS>("System settings",
                                     [&](SYSTEMSETTINGS& settings) { settings.mail_server = post.address; });
    shop.publish("Raw", INPUT_TCP, shop.port + 7);
    // Stays open until the test ends, so it's the stop of the server that breaks the document off,
    // not the sender.
    const TALK client(shop.port + 7);
    client.send("half a document");
    // The stop must not come before some bytes have been stored, or there would be no document to
    // break off.
    ASSERT_TRUE(waitUntil([&] { return shop.jobs(QUEUE_SPOOL, 1).at(0).size > 0; }));
    shop.end(SIGTERM);
    // The mail is only looked for after the restart, so it may be sent on either side of it.
    shop.start();
    EXPECT_NE(post.take(1).find("has failed spooling"), std::string::npos);
}

TEST(History, keepsChecksThatOnlyTheirReadersSeeAndOnlyTheirOwnersDelete)
{
    SHOP server;
    // An empty name means no login. The others log in with an empty password, as their accounts
    // are made without one.
    const auto connect = [&](const std::string& user) {
        auto client = std::make_unique<SERVERCONNECTION>("localhost", server.port);
        if (!user.empty()) client->login(user, "");
        return client;
    };
    const auto chief = connect("");
    EXPECT_EQ(
        chief->askForAll<TYPE_NOTIFYEVENT>(KXLP_LIST_NOTIFY_EVENTS, {PACKETITEM::make<TYPE_DBREQUEST>({})}).size(),
        15u);
    // The mask 0740 gives anna everything, her group reading only, and others nothing. So berta,
    // who shares group 1, may see anna's checks but not delete them, and carl in group 3 sees
    // none.
    const std::vector<USERACCOUNT> users{
        {.uid = 0, .name = "root"},
        {.uid = 1, .gid = 1, .name = "anna", .access_types = {ACCESS_NEW_ITEMS}, .mask = 0740},
        {.uid = 2, .gid = 1, .name = "berta"},
        {.uid = 3, .gid = 3, .name = "carl"}};
    chief->ask(KXLP_ADD_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_USERACCOUNT, .name = "Users"}),
                               PACKETITEM::make<TYPE_USERACCOUNT>(users)});
    // Settings are replaced by their id, so it has to be looked up first.
    const int settings =
        chief
            ->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS,
                                            {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS})})
            .at(0)
            .id;
    chief->ask(KXLP_PUT_ITEM,
               {PACKETITEM::make<TYPE_DBREQUEST>({.id = settings}),
                PACKETITEM::make<TYPE_SYSTEMSETTINGS>({.options = SETTING_SECURE_MODE | SETTING_CALCHECK_HISTORY})});

    // They log in once the accounts exist and secure mode is on, so the rights are in force for
    // all they do.
    const auto anna = connect("anna"), berta = connect("berta"), carl = connect("carl");
    MEDIASETUP media{.calcheck_charts = {{.name = "Solids"}}, .calcheck_results = {{.date = 5000, .score = 90}}};
    const int id =
        anna->askFor<TYPE_DBASEFILEINFO>(
                KXLP_ADD_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_MEDIASETUP, .name = "Canvas"}),
                                PACKETITEM::make<TYPE_MEDIASETUP>(media)})
            .id;
    // Sends the whole media as it stands at the time of the call, under the same id.
    const auto store = [&] {
        anna->ask(KXLP_PUT_ITEM,
                  {PACKETITEM::make<TYPE_DBREQUEST>({.id = id}), PACKETITEM::make<TYPE_MEDIASETUP>(media)});
    };
    // The check still has the date 5000, so storing the media again must not add a second row for
    // it. The new date 6000 below does, which makes rows 1 and 2.
    media.sheet_width = 10;
    store();  // no new check
    media.calcheck_results[0].date = 6000;
    store();

    const auto rows = [](SERVERCONNECTION& client) {
        std::vector<unsigned> ids;
        for (const MEDIACALCHECKROW& row : client.askForAll<TYPE_MEDIACALCHECKROW>(
                 KXLP_GET_MEDIA_CALCHECK_HISTORY, {PACKETITEM::make<TYPE_DATERANGE>({})}))
            ids.push_back(row.id);
        return ids;
    };
    using IDS = std::vector<unsigned>;
    const auto with = [](IDS ids) {
        return std::vector<PACKETITEM>{PACKETITEM::make<TYPE_JOBIDLIST>({std::move(ids)})};
    };
    EXPECT_EQ(rows(*anna), (IDS{1, 2}));
    EXPECT_EQ(rows(*berta), (IDS{1, 2})) << "of the same group";
    EXPECT_EQ(rows(*carl), IDS());
    // Number 9 doesn't exist and is passed over. What comes back for row 2 is the check with the
    // date 6000.
    EXPECT_EQ(berta->askForAll<TYPE_MEDIASETUP>(KXLP_GET_CALCHECK_HISTORY_MEDIAS, with({2, 9})).at(0).calcheck_results,
              media.calcheck_results);
    // Knowing the number of a row is no way around the rights.
    EXPECT_TRUE(carl->askForAll<TYPE_MEDIASETUP>(KXLP_GET_CALCHECK_HISTORY_MEDIAS, with({2})).empty());
    // The reply lists the rows that were not deleted: both for berta, who may only read, and none
    // for anna, who owns them. Afterwards only row 2 is left.
    EXPECT_EQ(berta->askFor<TYPE_JOBIDLIST>(KXLP_DELETE_MEDIA_CALCHECK_HISTORY, with({1, 2})).ids, (IDS{1, 2}));
    EXPECT_EQ(anna->askFor<TYPE_JOBIDLIST>(KXLP_DELETE_MEDIA_CALCHECK_HISTORY, with({1})).ids, IDS());
    EXPECT_EQ(rows(*anna), (IDS{2}));
}
