// The web server as browsers and scripts meet it.
#include "installation.h"

#include "kxlib/items/client.h"
#include "kxlib/items/output.h"
#include "kxlib/items/server.h"
#include "kxlib/items/user.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/crypto.h"
#include "programs/kxclient/connection.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QXmlStreamReader>
#include <gtest/gtest.h>
#include <map>
#include <sys/socket.h>
#include <thread>

using namespace std::chrono_literals;

namespace {

const std::string items = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "M", "product": "Test <server>", "product_key": "test", "product_line": "T"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"options": 139296}},
  {"class": "USERGUI", "name": "Folder options", "item": {"gadgets": [{"kind": 7, "id": 1, "text_value": "prints"}]}},
  {"class": "DESTINATION", "name": "Folder", "item": {"plugin_file_name": "folder.so", "settings_key": "Folder options"}},
  {"class": "PRINTER", "name": "Plotter", "item": {"flags": 4, "destination_key": "Folder"}},
  {"class": "PRINTER", "name": "Off & on", "item": {"destination_key": "Folder"}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {}},
  {"class": "PAGESETUP", "name": "Plots", "item": {"printer_key": "Plotter", "media_key": "Paper", "options2": 4098}},
  {"class": "PAGESETUP", "name": "Kept", "item": {"printer_key": "Off & on", "media_key": "Paper", "options2": 4098}}
])";

class CONNECTION {
public:
    explicit CONNECTION(unsigned port) : socket_(KX_connect("127.0.0.1", port, SOCK_STREAM, 10s)) {}
    ~CONNECTION() { KX_closesocket(socket_); }
    void send(const std::string& text) { EXPECT_EQ(KX_send(socket_, text.data(), text.size(), 10s), 0); }
    std::string answer()                   // one, by its length; empty: none came
    {
        std::size_t whole = 0;
        for (;;) {
            const std::size_t length = buffer_.find("Content-Length: "), body = buffer_.find("\r\n\r\n");
            if (body != buffer_.npos) whole = body + 4 + std::stoul(buffer_.substr(length + 16));
            if (whole > 0 && buffer_.size() >= whole) break;
            char bytes[4096];
            const int size = KX_recv(socket_, bytes, sizeof bytes, 30s);
            if (size <= 0) return {};
            buffer_.append(bytes, static_cast<std::size_t>(size));
        }
        const std::string answer = buffer_.substr(0, whole);
        buffer_.erase(0, whole);
        return answer;
    }

private:
    int socket_;
    std::string buffer_;
};

std::string get(unsigned port, const std::string& path)
{
    CONNECTION connection(port);
    connection.send("GET " + path + " HTTP/1.1\r\nHost: printer\r\n\r\n");
    const std::string answer = connection.answer();
    return answer.substr(std::min(answer.size(), answer.find("\r\n\r\n") + 4));
}

}  // namespace

TEST(Web, answersRequestsHoweverTheyArrive)
{
    INSTALLATION server(items);
    server.start();
    const unsigned port = server.port + 5;
    CONNECTION unfinished(port);
    unfinished.send("GET /log HTTP/1.1\r\nHost: printer\r\n");     // its empty line never comes

    const std::string long_field = "Cookie: " + std::string(9000, 'c') + "\r\n", end = "\r\n\r\n", ok = "HTTP/1.1 200 OK\r\n", missing = "HTTP/1.1 404 Not Found\r\n";
    const struct { const char* what; std::vector<std::string> parts, answers; } cases[] = {
        {"plain", {"GET / HTTP/1.1" + end}, {ok}},
        {"in pieces", {"GE", "T /ind", "ex HTTP/1.1\r\nHost: a\r", "\n\r\n"}, {ok}},
        {"two at once", {"GET /style.css HTTP/1.1" + end + "GET /nowhere HTTP/1.1" + end}, {ok, missing}},
        {"bare line feeds", {"GET / HTTP/1.0\n\n"}, {ok}},
        {"another method, then one that counts", {"POST / HTTP/1.1\r\nContent-Length: 4" + end + "data", "GET / HTTP/1.1" + end}, {ok}},
        {"long", {"GET / HTTP/1.1\r\n" + long_field + end}, {ok}},
        {"too long", {"GET / HTTP/1.1\r\n" + long_field + long_field + end}, {ok}},
        {"out of the tree", {"GET /../../etc/kx.conf HTTP/1.1" + end, "GET /images/../../../etc/kx.conf HTTP/1.1" + end}, {missing, missing}},
        {"escaped", {"GET /<script>alert(1)</script> HTTP/1.1" + end}, {missing}},
        {"errors of the interface", {"GET /api/jobstats.txt?<b> HTTP/1.1\r\nHost: <i>" + end, "GET /api/jobs HTTP/1.1\r\nHost: a" + end,
                                     "GET /api/jobstats.csv HTTP/1.1\r\nHost: a\r\nContent-Type: text/plain" + end},
         {"HTTP/1.1 400 Bad Request\r\n", missing, "HTTP/1.1 415 Unsupported Media Type\r\n"}},
    };
    for (const auto& c : cases) {
        CONNECTION connection(port);
        for (const std::string& part : c.parts) {
            connection.send(part);
            std::this_thread::sleep_for(50ms);
        }
        for (const std::string& wanted : c.answers) {
            const std::string answer = connection.answer();
            EXPECT_TRUE(answer.starts_with(wanted)) << c.what << ": " << answer.substr(0, 300);
            for (const char* const raw : {"<script>alert", "<b>", "<i>"}) EXPECT_EQ(answer.find(raw), answer.npos) << c.what;
        }
    }
    EXPECT_TRUE(unfinished.answer().starts_with(ok)) << "after 10 seconds what is there is answered";
}

TEST(Web, showsJobsAndTheirFigures)
{
    INSTALLATION server(items);
    server.start();
    const unsigned port = server.port + 5;
    ASSERT_TRUE(waitUntil([&] { return std::filesystem::is_directory(server.root / "drop/Kept") && std::filesystem::is_directory(server.root / "drop/Plots"); }));
    server.drop("Kept", "<script>alert(1)\".plt", "plot");
    const std::string names[] = {"plain", "\"quoted\", <b>bold & more", "Größe 2"};
    for (const std::string& name : names) server.drop("Plots", name + ".plt", std::string(1000, 'x'));
    EXPECT_TRUE(waitUntil([&] { return get(port, "/").find("Waiting to print") != std::string::npos; }));
    const std::string page = get(port, "/index");
    EXPECT_NE(page.find("<td>&lt;script&gt;alert(1)&quot;"), page.npos) << page;
    EXPECT_EQ(page.find("<script>alert"), page.npos);
    EXPECT_NE(page.find("Off &amp; on"), page.npos);
    EXPECT_NE(page.find("Test &lt;server&gt;"), page.npos);

    const auto read = [&](const std::string& format) { return get(port, "/api/jobstats." + format + "?units=CM&columns=jobname,size,output,width,comment"); };
    const auto jobs = [&] { return QJsonDocument::fromJson(QByteArray::fromStdString(read("json"))).object()["data"].toArray(); };
    EXPECT_TRUE(waitUntil([&] { return jobs().size() == 3; }));
    std::map<std::string, int> found;
    QXmlStreamReader xml(QString::fromStdString(read("xml")));
    std::string csv = "jobname,size,output,width,comment,units";
    for (const QJsonValue job : jobs()) {
        ++found[job["jobname"].toString().toStdString()];
        EXPECT_EQ(job["size"].toInt(), 1000);
        EXPECT_EQ(job["output"].toString(), "Plotter");
        EXPECT_EQ(job["units"].toString(), "cm");
        EXPECT_TRUE(job["comment"].isNull());
        while (!xml.atEnd() && (!xml.readNextStartElement() || xml.name() != QStringLiteral("record")))
            if (xml.name() == QStringLiteral("links")) xml.skipCurrentElement();
        for (const char* const field : {"jobname", "output", "units"}) EXPECT_EQ(xml.attributes().value(field).toString(), job[field].toString());
        xml.skipCurrentElement();
        std::string name = job["jobname"].toString().toStdString();
        if (name.find('"') != name.npos) name = '"' + QString::fromStdString(name).replace("\"", "\"\"").toStdString() + '"';
        csv += '\n' + name + ",1000,Plotter,0,,cm";
    }
    for (const std::string& name : names) EXPECT_EQ(found[name], 1) << name;
    EXPECT_FALSE(xml.hasError()) << xml.errorString().toStdString();
    EXPECT_EQ(read("csv"), csv);

    const std::string list = get(port, "/printers");
    const std::size_t link = list.find("printer?");
    EXPECT_NE(get(port, '/' + list.substr(link, list.find('"', link) - link)).find("Plotter: Idle"), std::string::npos);
}

TEST(History, keepsChecksThatOnlyTheirReadersSeeAndOnlyTheirOwnersDelete)
{
    INSTALLATION server(items);
    server.start();
    const auto connect = [&](const std::string& user) {
        auto client = std::make_unique<SERVERCONNECTION>("localhost", server.port);
        if (!user.empty()) client->login(user, "");
        return client;
    };
    const auto chief = connect("");
    EXPECT_EQ(chief->askForAll<TYPE_NOTIFYEVENT>(KXLP_LIST_NOTIFY_EVENTS, {PACKETITEM::make<TYPE_DBREQUEST>({})}).size(), 15u);
    const std::vector<USERACCOUNT> users{{.uid = 0, .name = "root"}, {.uid = 1, .gid = 1, .name = "anna", .access_types = {ACCESS_NEW_ITEMS}, .mask = 0740},
                                         {.uid = 2, .gid = 1, .name = "berta"}, {.uid = 3, .gid = 3, .name = "carl"}};
    chief->ask(KXLP_ADD_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_USERACCOUNT, .name = "Users"}), PACKETITEM::make<TYPE_USERACCOUNT>(users)});
    const int settings = chief->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS})}).at(0).id;
    chief->ask(KXLP_PUT_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.id = settings}),
                               PACKETITEM::make<TYPE_SYSTEMSETTINGS>({.options = SETTING_SECURE_MODE | SETTING_CALCHECK_HISTORY})});

    const auto anna = connect("anna"), berta = connect("berta"), carl = connect("carl");
    MEDIASETUP media{.calcheck_charts = {{.name = "Solids"}}, .calcheck_results = {{.date = 5000, .score = 90}}};
    const int id = anna->askFor<TYPE_DBASEFILEINFO>(KXLP_ADD_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_MEDIASETUP, .name = "Canvas"}),
                                                                    PACKETITEM::make<TYPE_MEDIASETUP>(media)}).id;
    const auto store = [&] { anna->ask(KXLP_PUT_ITEM, {PACKETITEM::make<TYPE_DBREQUEST>({.id = id}), PACKETITEM::make<TYPE_MEDIASETUP>(media)}); };
    media.sheet_width = 10;
    store();                                   // no new check
    media.calcheck_results[0].date = 6000;
    store();

    const auto rows = [](SERVERCONNECTION& client) {
        std::vector<unsigned> ids;
        for (const MEDIACALCHECKROW& row : client.askForAll<TYPE_MEDIACALCHECKROW>(KXLP_GET_MEDIA_CALCHECK_HISTORY, {PACKETITEM::make<TYPE_DATERANGE>({})})) ids.push_back(row.id);
        return ids;
    };
    using IDS = std::vector<unsigned>;
    const auto with = [](IDS ids) { return std::vector<PACKETITEM>{PACKETITEM::make<TYPE_JOBIDLIST>({std::move(ids)})}; };
    EXPECT_EQ(rows(*anna), (IDS{1, 2}));
    EXPECT_EQ(rows(*berta), (IDS{1, 2})) << "of the same group";
    EXPECT_EQ(rows(*carl), IDS());
    EXPECT_EQ(berta->askForAll<TYPE_MEDIASETUP>(KXLP_GET_CALCHECK_HISTORY_MEDIAS, with({2, 9})).at(0).calcheck_results, media.calcheck_results);
    EXPECT_TRUE(carl->askForAll<TYPE_MEDIASETUP>(KXLP_GET_CALCHECK_HISTORY_MEDIAS, with({2})).empty());
    EXPECT_EQ(berta->askFor<TYPE_JOBIDLIST>(KXLP_DELETE_MEDIA_CALCHECK_HISTORY, with({1, 2})).ids, (IDS{1, 2}));
    EXPECT_EQ(anna->askFor<TYPE_JOBIDLIST>(KXLP_DELETE_MEDIA_CALCHECK_HISTORY, with({1})).ids, IDS());
    EXPECT_EQ(rows(*anna), (IDS{2}));
}
