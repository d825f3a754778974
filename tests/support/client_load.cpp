#include "tests/support/client_load.h"

#include "kxlib/net/socket.h"
#include "tests/support/requests.h"

#include <algorithm>
#include <fstream>
#include <png.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

constexpr const char* three_pages = "%!PS\n<</PageSize[72 48]>>setpagedevice\n"
                                    "3 {0 .5 1 0 setcmykcolor 9 9 54 30 rectfill showpage} repeat\n";
constexpr unsigned most_jobs = 12;  // on their way; more would only wait

void writeImage(const std::filesystem::path& path)
{
    png_image image{.version = PNG_IMAGE_VERSION, .width = 64, .height = 48, .format = PNG_FORMAT_RGB};
    std::vector<unsigned char> pixels(3 * image.width * image.height);
    for (std::size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<unsigned char>(i * 7);
    png_image_write_to_file(&image, path.c_str(), 0, pixels.data(), 0, nullptr);
}

std::vector<unsigned> jobsIn(SERVERCONNECTION& client, std::initializer_list<KXQUEUE> queues)
{
    std::vector<unsigned> ids;
    for (const KXQUEUE queue : queues)
        for (const unsigned id :
             client.askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS, {one<TYPE_DBREQUEST>({.value = static_cast<int>(queue)})})
                 .ids)
            ids.push_back(id);
    return ids;
}

std::vector<unsigned> jobsOnTheirWay(SERVERCONNECTION& client)
{
    return jobsIn(client, {QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_PRINT});
}

template <unsigned Type, class Change> void changeItem(SERVERCONNECTION& client, int id, Change change)
{
    ItemOf<Type> item = storedItem<Type>(client, id);
    change(item);
    client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<Type>(item)});
}

// Says its text to a port and hears the answer to its end.
void exchange(unsigned port, const std::string& text)
{
    int socket = KX_connect("127.0.0.1", port, SOCK_STREAM, 5s);
    if (socket < 0) return;
    KX_send(socket, text.data(), text.size(), 5s);
    ::shutdown(socket, SHUT_WR);
    for (char answer[4096]; KX_recv(socket, answer, sizeof answer, 5s) > 0;) {}
    KX_closesocket(socket);
}

}  // namespace

CLIENTLOAD::CLIENTLOAD(unsigned port, const std::filesystem::path& folder) : port_(port), folder_(folder)
{
    prepare();
    stall();
    repeat(20, [this](SERVERCONNECTION& client, unsigned turn) { submit(client, turn); });
    repeat(30, [this](SERVERCONNECTION& client, unsigned turn) { steer(client, turn); });
    repeat(60, [this](SERVERCONNECTION& client, unsigned turn) { edit(client, turn); });
    repeat(30, [this](SERVERCONNECTION&, unsigned turn) { visit(turn); });
    repeat(100, [](SERVERCONNECTION& client, unsigned) {
        const PACKETITEM session =
            one<TYPE_DBREQUEST>({.value = client.askFor<TYPE_INTVALUE>(KXLP_GET_SESSION_ID).value});
        client.ask(KXLP_START_LOG_SESSION, {session});
        client.nextPush(200ms);
        client.ask(KXLP_END_LOG_SESSION, {session});
    });
}

CLIENTLOAD::~CLIENTLOAD()
{
    ending_ = true;
    for (std::thread& thread : threads_) thread.join();
    for (int& socket : stalled_) KX_closesocket(socket);
}

void CLIENTLOAD::prepare()
{
    std::ofstream(folder_ / "pages.ps") << three_pages;
    writeImage(folder_ / "image.png");
    SERVERCONNECTION client("127.0.0.1", port_);
    pagesetups_ = {itemNamed(client, TYPE_PAGESETUP, "SC-P9000")};
    if (namesOf(client, TYPE_PAGESETUP).size() == 1) {
        PAGESETUP from_port = storedItem<TYPE_PAGESETUP>(client, pagesetups_[0].id), nested = from_port;
        from_port.options2 |= INPUT_TCP;
        from_port.tcp_port = port_ + 8;
        add(client, "Port", one<TYPE_PAGESETUP>(from_port));
        MEDIASETUP sheets =
            client.askFor<TYPE_MEDIASETUP>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.key = nested.media_key})});
        sheets.sheet_width = sheets.sheet_height = 3;
        nested.media_key = add(client, "Sheets", one<TYPE_MEDIASETUP>(sheets)).key;
        nested.options3 |= OPTION3_NESTING;
        add(client, "Nested", one<TYPE_PAGESETUP>(nested));
        add(client, "Silent",
            one<TYPE_DESTINATION>(
                {.plugin_file_name = "rawsocket.so", .address = "127.0.0.1:" + std::to_string(port_ + 9)}));
    }
    for (const char* name : {"Port", "Nested"}) pagesetups_.push_back(itemNamed(client, TYPE_PAGESETUP, name));
    client.ask(KXLP_CANCEL_JOBS, {one<TYPE_JOBIDLIST>({jobsIn(client, {QUEUE_DONE})})});
}

void CLIENTLOAD::repeat(int pause, std::function<void(SERVERCONNECTION&, unsigned)> step)
{
    threads_.emplace_back([this, pause, step] {
        try {
            SERVERCONNECTION client("127.0.0.1", port_);
            for (unsigned turn = 0; !ending_; ++turn) {
                try {
                    step(client, turn);
                } catch (const SERVERERROR& error) {
                    if (!error.code) throw;  // refusals come with the load: a job has gone meanwhile
                }
                while (client.nextPush(0ms)) {}
                std::this_thread::sleep_for(std::chrono::milliseconds(pause));
            }
        } catch (const SERVERERROR&) {
        }  // the server is gone
    });
}

void CLIENTLOAD::submit(SERVERCONNECTION& client, unsigned turn)
{
    if (jobsOnTheirWay(client).size() >= most_jobs) return;
    if (turn % 5 == 4) return exchange(port_ + 8, three_pages);
    const char* const name = turn % 2 ? "pages.ps" : "image.png";
    client.ask(KXLP_SUBMIT_JOB, {one<TYPE_JOBREQUEST>({.pagesetup_key = pagesetups_[turn % 3].key, .name = name})},
               folder_ / name);
}

void CLIENTLOAD::steer(SERVERCONNECTION& client, unsigned turn)
{
    for (const unsigned id : jobsIn(client, {QUEUE_DONE})) {
        const PACKETITEM job = one<TYPE_JOBREQUEST>({.job_id = id, .value = 1});
        printed_ += client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {job}).copies_printed > 0;
        errorOf(client, KXLP_GET_JOB_THUMBNAIL, {job});
        client.ask(KXLP_CANCEL_JOBS, {one<TYPE_JOBIDLIST>({{id}})});
    }
    const std::vector<unsigned> ids = jobsOnTheirWay(client);
    if (ids.empty()) return;
    const PACKETITEM chosen = one<TYPE_JOBIDLIST>({{ids[turn / 2 % ids.size()]}});
    if (turn % 20 == 19) client.ask(KXLP_CANCEL_JOBS, {chosen});
    if (turn % 4 == 0) client.ask(KXLP_SET_JOB_STATUS, {chosen, one<TYPE_INTVALUE>({JOBSTATUS_HELD})});
    if (turn % 4 == 1)
        client.ask(KXLP_SET_JOB_STATUS, {one<TYPE_JOBIDLIST>({ids}), one<TYPE_INTVALUE>({JOBSTATUS_WAITING})});
}

void CLIENTLOAD::edit(SERVERCONNECTION& client, unsigned turn)
{
    const auto about = [&](unsigned storage_class, const char* name) {
        return one<TYPE_DBREQUEST>({.id = itemNamed(client, storage_class, name).id});
    };
    const bool odd = turn / 8 % 2;
    switch (turn % 8) {
    case 0:
        return changeItem<TYPE_SYSTEMSETTINGS>(client, itemNamed(client, TYPE_SYSTEMSETTINGS, "System settings").id,
                                               [&](SYSTEMSETTINGS& settings) {
                                                   settings.options ^= SETTING_DITHER | SETTING_LOG_PRINTED_JOBS;
                                                   settings.render_slots = odd ? 2 : 3;
                                                   settings.broadcast_pacing = 0;
                                               });
    case 1:
        return changeItem<TYPE_PAGESETUP>(client, pagesetups_[1].id,
                                          [](PAGESETUP& setup) { setup.options2 ^= INPUT_DROP_FOLDER1; });
    case 2:
        return changeItem<TYPE_PRINTER>(client, itemNamed(client, TYPE_PRINTER, "SC-P9000").id,
                                        [](PRINTER& printer) { printer.flags ^= PRINTER_STATUS_MONITOR; });
    case 3: {
        const PACKETITEM media = about(TYPE_MEDIASETUP, "Sheets");
        client.ask(KXLP_PUT_DRIVER_CUSTOM_DATA, {media, client.ask(KXLP_GET_DRIVER_CUSTOM_DATA, {media}).at(0)});
        return;
    }
    case 4:
        client.ask(KXLP_DELETE_ITEM,
                   {one<TYPE_DBREQUEST>({.id = add(client, "Passing", one<TYPE_MEDIASETUP>({})).id})});
        return;
    case 5: client.ask(odd ? KXLP_RUN_ITEM : KXLP_RUN_NOZZLE_CHECK, {about(TYPE_PRINTER, "SC-P9000")}); return;
    case 6: client.ask(KXLP_TEST_DESTINATION, {about(TYPE_DESTINATION, "Silent")}); return;
    default: client.ask(odd ? KXLP_CHECK_BACKUPS : KXLP_CHECK_DATABASE);
    }
}

void CLIENTLOAD::visit(unsigned turn)
{
    SERVERCONNECTION passing("127.0.0.1", port_);
    passing.login("", "");
    passing.ask(KXLP_LOCK_POLLING, {one<TYPE_DBREQUEST>({.value = turn % 4 == 0})});
    KX_getProductInfo("127.0.0.1", port_, 1s);
    exchange(port_ + 5, "GET / HTTP/1.0\r\n\r\n");
}

// On every port a peer that has begun and says no more.
void CLIENTLOAD::stall()
{
    const std::vector<unsigned char> submission =
        KXPacketBytes({.request_id = 2,
                       .command = KXLP_SUBMIT_JOB,
                       .items = {one<TYPE_JOBREQUEST>({.pagesetup_key = pagesetups_[0].key, .name = "half"})},
                       .file_size = 1000});
    const struct {
        unsigned port;
        std::string text;
    } peers[] = {
        {port_, {submission.begin(), submission.end()}},
        {port_, "KXLP"},
        {port_ + 3, ""},
        {port_ + 5, "GET /"},
        {port_ + 6, "POST /"},
    };
    for (const auto& peer : peers) {
        stalled_.push_back(KX_connect("127.0.0.1", peer.port, SOCK_STREAM, 5s));
        if (stalled_.back() >= 0) KX_send(stalled_.back(), peer.text.data(), peer.text.size(), 5s);
    }
}
