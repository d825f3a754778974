/*
 * Runs a server on an item store seeded from JSON and drives it as a client would. The constructor
 * first gives the base class the items, then runs the caller's preparation, starts the server and
 * connects; the other methods that talk to it share that one connection. Items travel as typed
 * packets: a name is looked up in the list of its class, and the id found there addresses the item
 * in the requests that read or replace it. A job names its page set-up by key instead, and is then
 * followed through the ids in a queue.
 */
#pragma once
// A running server with a client that changes its items and looks at its jobs. Its printer "Printer" is off, so that
// jobs stay in the print queue; documents of no known kind go there as they are.

#include "tests/support/installation.h"

#include "kxlib/items/job.h"
#include "kxlib/items/server.h"
#include "programs/kxclient/connection.h"

#include <algorithm>
#include <memory>

class SHOP : public INSTALLATION {
public:
    static constexpr const char* small_page =
        "%!PS\n<</PageSize[72 72]>>setpagedevice 0 0 1 0 setcmykcolor 9 9 54 54 rectfill showpage\n";

    // `prepare` runs before the server starts.
    explicit SHOP(unsigned options = SETTING_PLOT_UNDETECTED | SETTING_NO_ASSET_DROP,
                  const std::function<void(SHOP&)>& prepare = {})
        : INSTALLATION(items(options))
    {
        // There is no connection yet, so `prepare` may change files and settings of the
        // installation but must not call add, get, publish or the like, which would go through a
        // null pointer.
        if (prepare) prepare(*this);
        start();
        connection = std::make_unique<SERVERCONNECTION>("127.0.0.1", port);
    }

    // Type gives both the class in the request and the type of the packet, so the two can't
    // disagree.
    template <unsigned Type> DBASEFILEINFO add(const std::string& name, ItemOf<Type> item)
    {
        return connection->askFor<TYPE_DBASEFILEINFO>(
            KXLP_ADD_ITEM, {request({.storage_class = Type, .name = name}), PACKETITEM::make<Type>(std::move(item))});
    }
    // Lists the whole class and takes the first item of that name. A missing name throws, so that
    // no caller goes on with an id of nothing.
    DBASEFILEINFO find(unsigned storage_class, const std::string& name)
    {
        for (const DBASEFILEINFO& info :
             connection->askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {request({.storage_class = storage_class})}))
            if (info.name == name) return info;
        throw SERVERERROR("There is no item " + name);
    }
    template <unsigned Type> ItemOf<Type> get(const std::string& name)
    {
        return connection->askFor<Type>(KXLP_GET_ITEM, {request({.id = find(Type, name).id})});
    }
    // Reads the item, lets `edit` alter the copy and writes the whole of it back under the same
    // id. When `edit` throws, nothing has been sent and the stored item stays as it was.
    template <unsigned Type> void change(const std::string& name, const std::function<void(ItemOf<Type>&)>& edit)
    {
        ItemOf<Type> item = get<Type>(name);
        edit(item);
        connection->ask(KXLP_PUT_ITEM, {request({.id = find(Type, name).id}), PACKETITEM::make<Type>(std::move(item))});
    }

    // A page set-up like "Model" with these inputs. Returns when they are published.
    DBASEFILEINFO publish(const std::string& name, unsigned inputs, unsigned tcp_port = 0)
    {
        PAGESETUP pagesetup = get<TYPE_PAGESETUP>("Model");
        pagesetup.options2 = inputs;
        pagesetup.tcp_port = tcp_port;
        const std::filesystem::path shares = root / "lib/smb.conf";  // each restart of the inputs ends by writing it
        // remove() answers true only when there was a file, so this waits for an earlier restart
        // to finish and takes its file away. It must come before the item is added: the old file
        // would otherwise end the second wait at once.
        waitUntil([&] { return std::filesystem::remove(shares); });
        const DBASEFILEINFO info = add<TYPE_PAGESETUP>(name, pagesetup);
        waitUntil([&] { return std::filesystem::exists(shares); });
        return info;
    }

    // The file goes in as a client's would, under any name.
    void submit(const std::string& pagesetup, const std::string& name, const std::filesystem::path& file,
                unsigned copies = 1)
    {
        const JOBREQUEST job{.pagesetup_key = find(TYPE_PAGESETUP, pagesetup).key, .name = name, .copies = copies};
        connection->ask(KXLP_SUBMIT_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>(job)}, file);
    }

    std::vector<unsigned> ids(KXQUEUE queue)
    {
        return connection->askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS, {request({.value = static_cast<int>(queue)})}).ids;
    }

    // Those of a queue in the order of their numbers, once there are at least so many.
    std::vector<KXJOB> jobs(KXQUEUE queue, std::size_t awaited = 0)
    {
        std::vector<unsigned> found;
        // `found` keeps the latest answer, so what is sorted below is the list that satisfied the
        // wait. With `awaited` at 0 the first answer will do, even an empty one.
        waitUntil([&] { return (found = ids(queue)).size() >= awaited; }, std::chrono::seconds(60));
        std::ranges::sort(found);
        std::vector<KXJOB> all;
        for (const unsigned id : found)
            all.push_back(
                connection->askFor<TYPE_KXJOB>(KXLP_GET_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.job_id = id})}));
        return all;
    }
    // Reads the first received file of the job's first page entry; a job that has none makes at()
    // throw.
    std::string documentOf(const KXJOB& job) const
    {
        return contentOf(root / job.input_pages.at(0).received_files.at(0).path);
    }

    static PACKETITEM request(DBREQUEST what) { return PACKETITEM::make<TYPE_DBREQUEST>(std::move(what)); }

    // Both follow from the base's port, which is set before these members: 9000 would give 9005
    // and 9006.
    const unsigned http_port = port + 5, ipp_port = port + 6;
    // As a member of the derived class it is destroyed before the INSTALLATION, so the client is
    // gone before the base is taken down.
    std::unique_ptr<SERVERCONNECTION> connection;

private:
    static std::string items(unsigned options)
    {
        // The items refer to each other by name: "Model" to "Printer" and "Paper", "Printer" to
        // "Folder", and that to "Folder options". A name changed here must change in both places.
        // "Model" has no inputs of its own; publish() sets them in a copy.
        return R"([
          {"class": "OEMINFO", "name": "Product", "item": {"maker": "M", "product": "Test <server>", "product_key": "test", "product_line": "T"}},
          {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"options": )" +
               std::to_string(options) + R"(}},
          {"class": "USERGUI", "name": "Folder options", "item": {"gadgets": [{"kind": 7, "id": 1, "text_value": "prints"}]}},
          {"class": "DESTINATION", "name": "Folder", "item": {"plugin_file_name": "folder.so", "settings_key": "Folder options"}},
          {"class": "PRINTER", "name": "Printer", "item": {"flags": 0, "driver_file_name": "drv-epson-sc-p9500.so", "destination_key": "Folder"}},
          {"class": "MEDIASETUP", "name": "Paper", "item": {"driver_file_name": "drv-epson-sc-p9500.so", "x_resolution": 300, "y_resolution": 300,
            "colourspace": 2, "output_profile": "printers/printer.icc", "screening_method": 7}},
          {"class": "PAGESETUP", "name": "Model", "item": {"printer_key": "Printer", "media_key": "Paper", "x_resolution": 300, "y_resolution": 300,
            "colourspace": 2, "press_profile": "match/cmyk.icc", "options2": 0}}])";
    }
};
