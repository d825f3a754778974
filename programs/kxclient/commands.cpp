/*
 * Carries out the client's commands against a server connection, with the arguments that follow
 * the command's name. Commands for stored items turn a class and a name into numbers, which the
 * server is then asked by, and exchange the content as JSON. Commands for jobs ask a queue for its
 * job numbers and fetch the jobs singly, so a job can vanish or move on in between. Printing joins
 * both: it finds a page set-up, submits the files, polls until their jobs have ended, then looks
 * for the delivered files and saves pictures beside them. A failed request throws SERVERERROR,
 * which mostly passes through to the caller.
 */
#include "programs/kxclient/commands.h"

#include "kxlib/items/job.h"
#include "kxlib/items/json.h"
#include "kxlib/items/output.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "kxlib/raster/thumbnail.h"
#include "kxlib/usergui/options.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>
#include <charconv>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <lz4.h>
#include <map>
#include <png.h>
#include <set>
#include <thread>

namespace fs = std::filesystem;
using Arguments = std::vector<std::string>;

std::string ownInstallation()
{
    // With an error code the call doesn't throw; if the link can't be read, the path is empty, and
    // so is the returned string.
    std::error_code error;
    return fs::read_symlink("/proc/self/exe", error).parent_path().parent_path();
}

namespace {

// The position is the queue's number, so the order must follow the QUEUE_ constants. The names are
// both printed and compared with the argument of "jobs"; position 0 has no name.
constexpr const char* queue_names[] = {"", "spool", "image", "print", "done", "autodetect", "nest", "nested", "render", "duplex", "duplexed", "asset"};
// Indexed by a job's status number, so this order is fixed as well.
constexpr const char* status_names[] = {"active", "waiting", "held", "failed", "waiting for media", "available"};

// Makes a request of a single item. As the caller names Type, the parameter's type is known, and a
// braced list of fields will do as the argument.
template <unsigned Type> std::vector<PACKETITEM> one(ItemOf<Type> item) { return {PACKETITEM::make<Type>(std::move(item))}; }

unsigned number(const std::string& text, const char* what)
{
    unsigned value = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole text has to be digits: "12a" stops before its end, and "", "-1" and "+1" don't
    // parse as unsigned. A number too big for unsigned is an error too and doesn't wrap round.
    if (read.ec != std::errc() || read.ptr != text.data() + text.size()) throw SERVERERROR(text + " is no " + what);
    return value;
}

// ---- stored items

// "pagesetup", "PAGESETUP" and "11" name the same class.
unsigned classFrom(const std::string& text)
{
    const auto plain = [](std::string name) {
        // Drops blanks, hyphens and other signs and raises the rest to capitals, so "Page set-up"
        // and "pagesetup" both become "PAGESETUP".
        std::erase_if(name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); });
        std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return static_cast<char>(std::toupper(c)); });
        return name;
    };
    // Zero means that no class has this name; then the readable names and the numbers are tried.
    if (const unsigned named = storageclassNamed(plain(text))) return named;
    for (unsigned type = 1; type <= 102; ++type) {
        const std::string shown = storageclassHumanReadableName(type);
        // A class without a readable name is passed over, even if its number is typed. This fits
        // listClasses, which leaves out the same ones; the upper bound of both loops has to stay
        // the same.
        if (!shown.empty() && (plain(text) == plain(shown) || text == std::to_string(type))) return type;
    }
    throw SERVERERROR("There is no class of items named " + text + "; `kxclient classes` lists them");
}

std::vector<DBASEFILEINFO> itemsOf(SERVERCONNECTION& server, unsigned storage_class)
{
    // Fetches the list of the whole class, so a search for one name costs a full listing.
    return server.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, one<TYPE_DBREQUEST>({.storage_class = storage_class}));
}

DBASEFILEINFO findItem(SERVERCONNECTION& server, unsigned storage_class, const std::string& name)
{
    for (DBASEFILEINFO& info : itemsOf(server, storage_class))
        if (info.name == name || std::to_string(info.id) == name) return std::move(info);
    throw SERVERERROR(std::string("There is no ") + storageclassHumanReadableName(storage_class) + " named " + name);
}

int listClasses(SERVERCONNECTION&, const Arguments&)
{
    for (unsigned type = 1; type <= 102; ++type)
        if (const char* const name = storageclassHumanReadableName(type); *name) std::printf("%3u  %s\n", type, name);
    return 0;
}

int listItems(SERVERCONNECTION& server, const Arguments& arguments)
{
    for (const DBASEFILEINFO& info : itemsOf(server, classFrom(arguments[0]))) std::printf("%5d  %s\n", info.id, info.name.c_str());
    return 0;
}

int showItem(SERVERCONNECTION& server, const Arguments& arguments)
{
    const unsigned storage_class = classFrom(arguments[0]);
    const DBASEFILEINFO info = findItem(server, storage_class, arguments[1]);
    for (const PACKETITEM& item : server.ask(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = info.id}))) {
        const QJsonValue json = toJson(item);
        // A JSON document has an array or an object at its top, hence the two ways to build it; a
        // value that is neither would come out as an empty object.
        std::fputs((json.isArray() ? QJsonDocument(json.toArray()) : QJsonDocument(json.toObject())).toJson().constData(), stdout);
    }
    return 0;
}

PACKETITEM readItem(SERVERCONNECTION& server, unsigned storage_class, const Arguments& arguments)
{
    std::ifstream file;
    if (arguments.size() > 2) file.open(arguments[2]);
    std::istream& in = arguments.size() > 2 ? file : std::cin;
    if (!in) throw SERVERERROR("Can't read " + arguments[2]);
    // Reads to the end of the input, so with standard input the command waits until that is
    // closed.
    const std::string text(std::istreambuf_iterator<char>(in), {});
    QJsonParseError wrong{};
    const QJsonDocument json = QJsonDocument::fromJson(QByteArray::fromStdString(text), &wrong);
    if (wrong.error != QJsonParseError::NoError) throw SERVERERROR("This is no JSON: " + wrong.errorString().toStdString() + " at byte " + std::to_string(wrong.offset));
    std::string error;
    // Lets the JSON refer to other stored items by name: fromJson passes a class and a name and
    // gets the key. A name that isn't found gives a default key, not an exception. A call fetches
    // the list of that class anew.
    const auto key_of = [&](unsigned of_class, const std::string& name) {
        for (const DBASEFILEINFO& info : itemsOf(server, of_class))
            if (info.name == name) return info.key;
        return KXKEY_ELEMENT();
    };
    // No item means that the JSON was well-formed but didn't fit the class; the reason is then in
    // error.
    std::optional<PACKETITEM> item = fromJson(storage_class, json.isArray() ? QJsonValue(json.array()) : QJsonValue(json.object()), error, key_of);
    if (!item) throw SERVERERROR("Not understood: " + error);
    return std::move(*item);
}

int addItem(SERVERCONNECTION& server, const Arguments& arguments)
{
    const unsigned storage_class = classFrom(arguments[0]);
    std::vector<PACKETITEM> request = one<TYPE_DBREQUEST>({.storage_class = storage_class, .name = arguments[1]});
    // The content follows the DBREQUEST, which tells class and name; changeItem builds its request
    // in the same order.
    request.push_back(readItem(server, storage_class, arguments));
    const DBASEFILEINFO info = server.askFor<TYPE_DBASEFILEINFO>(KXLP_ADD_ITEM, std::move(request));
    std::printf("%5d  %s\n", info.id, info.name.c_str());
    return 0;
}

int changeItem(SERVERCONNECTION& server, const Arguments& arguments)
{
    const unsigned storage_class = classFrom(arguments[0]);
    // The item is looked up before the new content is read, so a wrong name is reported without
    // waiting for standard input.
    std::vector<PACKETITEM> request = one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = findItem(server, storage_class, arguments[1]).id});
    request.push_back(readItem(server, storage_class, arguments));
    server.ask(KXLP_PUT_ITEM, std::move(request));
    return 0;
}

int removeItem(SERVERCONNECTION& server, const Arguments& arguments)
{
    const unsigned storage_class = classFrom(arguments[0]);
    // The name is turned into the item's number first, and the request carries that alone;
    // findItem throws if there is no such item, and nothing is removed.
    server.ask(KXLP_DELETE_ITEM, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = findItem(server, storage_class, arguments[1]).id}));
    return 0;
}

int renameItem(SERVERCONNECTION& server, const Arguments& arguments)
{
    const unsigned storage_class = classFrom(arguments[0]);
    // arguments[1] may be the old name or the item's number; the name field of this request holds
    // the new name.
    server.ask(KXLP_RENAME_ITEM, one<TYPE_DBREQUEST>({.storage_class = storage_class, .id = findItem(server, storage_class, arguments[1]).id, .name = arguments[2]}));
    return 0;
}

// ---- jobs

std::optional<KXJOB> getJob(SERVERCONNECTION& server, unsigned id)
{
    try {
        // Job numbers come from an earlier answer or from the user, so a job may not be there. Any
        // SERVERERROR becomes an empty result, which the listings skip and showJob reports as a
        // missing job.
        return server.askFor<TYPE_KXJOB>(KXLP_GET_JOB, one<TYPE_JOBREQUEST>({.job_id = id}));
    } catch (const SERVERERROR&) {
        return std::nullopt;               // gone meanwhile
    }
}

std::vector<unsigned> jobsOf(SERVERCONNECTION& server, int queue)
{
    return server.askFor<TYPE_JOBIDLIST>(KXLP_LIST_JOBS, one<TYPE_DBREQUEST>({.value = queue})).ids;
}

// In the done queue the status no longer matters. Elsewhere it is checked against the table first:
// with six names, a status of 6 shows "?".
const char* statusOf(const KXJOB& job) { return job.queue == QUEUE_DONE ? "done" : job.status < std::size(status_names) ? status_names[job.status] : "?"; }

int listJobs(SERVERCONNECTION& server, const Arguments& arguments)
{
    // This order is that of the output and differs from the order of the numbers, which
    // jobsOfDocument counts through.
    for (const int queue : {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_ASSET, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT, QUEUE_NESTED, QUEUE_DUPLEXED, QUEUE_DONE}) {
        if (!arguments.empty() && arguments[0] != queue_names[queue]) continue;
        for (const unsigned id : jobsOf(server, queue))
            if (const std::optional<KXJOB> job = getJob(server, id))
                std::printf("%7u  %-10s %-8s %3u %%  %s\n", id, queue_names[job->queue], statusOf(*job), job->percent, job->name.c_str());
    }
    return 0;
}

int showJob(SERVERCONNECTION& server, const Arguments& arguments)
{
    const std::optional<KXJOB> job = getJob(server, number(arguments[0], "job number"));
    if (!job) throw SERVERERROR("There is no job " + arguments[0]);
    std::fputs(QJsonDocument(toJson(PACKETITEM::make<TYPE_KXJOB>(*job)).toObject()).toJson().constData(), stdout);
    return 0;
}

JOBIDLIST jobNumbers(const Arguments& arguments)
{
    JOBIDLIST jobs;
    // All numbers are read before a request is made, so "cancel 12 x" fails without cancelling job
    // 12.
    for (const std::string& text : arguments) jobs.ids.push_back(number(text, "job number"));
    return jobs;
}

int cancelJobs(SERVERCONNECTION& server, const Arguments& arguments)
{
    // The answer lists the jobs that were not cancelled; a single one of them makes the exit code
    // 1, though others may have ended.
    const JOBIDLIST left = server.askFor<TYPE_JOBIDLIST>(KXLP_CANCEL_JOBS, one<TYPE_JOBIDLIST>(jobNumbers(arguments)));
    for (const unsigned id : left.ids) std::fprintf(stderr, "kxclient: job %u wasn't cancelled\n", id);
    return left.ids.empty() ? 0 : 1;
}

int setStatus(SERVERCONNECTION& server, const Arguments& arguments, JOBSTATUS status)
{
    // The order is the request's form: first the job numbers, then the new status for all of them.
    server.ask(KXLP_SET_JOB_STATUS, {PACKETITEM::make<TYPE_JOBIDLIST>(jobNumbers(arguments)), PACKETITEM::make<TYPE_INTVALUE>({static_cast<int>(status)})});
    return 0;
}
int holdJobs(SERVERCONNECTION& server, const Arguments& arguments) { return setStatus(server, arguments, JOBSTATUS_HELD); }
int releaseJobs(SERVERCONNECTION& server, const Arguments& arguments) { return setStatus(server, arguments, JOBSTATUS_WAITING); }

void savePicture(SERVERCONNECTION& server, unsigned id, const std::string& file)
{
    const THUMBNAIL preview = server.askFor<TYPE_THUMBNAIL>(KXLP_GET_JOB_THUMBNAIL, one<TYPE_JOBREQUEST>({.job_id = id, .value = 1}));
    // Three bytes a pixel without padding between rows. The width is widened before multiplying,
    // so the product is computed in size_t.
    std::vector<std::uint8_t> pixels(3 * std::size_t(preview.width) * preview.height);
    if (!preview.compressed) pixels = preview.data;
    else if (LZ4_decompress_safe(reinterpret_cast<const char*>(preview.data.data()), reinterpret_cast<char*>(pixels.data()), static_cast<int>(preview.data.size()),
                                 static_cast<int>(pixels.size())) != static_cast<int>(pixels.size()))
        throw SERVERERROR("The preview is damaged");
    for (std::size_t y = 0; y < preview.height; ++y)
        for (std::size_t x = 3; x < 3 * std::size_t(preview.width); ++x) {
            const std::size_t at = y * 3 * preview.width + x;
            pixels[at] = static_cast<std::uint8_t>(pixels[at] + pixels[at - 3]);
        }
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = preview.width;
    image.height = preview.height;
    image.format = PNG_FORMAT_RGB;
    // The stride of 0 tells libpng that the rows follow each other without gaps. It returns 0 on
    // failure and leaves the reason in image.message.
    if (!png_image_write_to_file(&image, file.c_str(), 0, pixels.data(), 0, nullptr)) throw SERVERERROR("Can't write " + file + ": " + image.message);
}

int savePreview(SERVERCONNECTION& server, const Arguments& arguments)
{
    savePicture(server, number(arguments[0], "job number"), arguments[1]);
    return 0;
}

// ---- printing

// All jobs that came from one handed-in file: a document of several pages becomes a job a page.
std::vector<KXJOB> jobsOfDocument(SERVERCONNECTION& server, const std::string& received)
{
    std::vector<KXJOB> pages;
    // Counts through the queues by number, which takes QUEUE_ASSET to be the last. A new queue
    // with a higher number needs this bound and queue_names changed.
    for (int queue = 1; queue <= static_cast<int>(QUEUE_ASSET); ++queue)
        for (const unsigned id : jobsOf(server, queue))
            if (std::optional<KXJOB> job = getJob(server, id); job && !job->input_pages.empty() && !job->input_pages[0].received_files.empty() &&
                                                               job->input_pages[0].received_files[0].path == received)
                pages.push_back(std::move(*job));
    return pages;
}

template <unsigned Type> ItemOf<Type> itemOf(SERVERCONNECTION& server, KXKEYTO<Type> key)
{
    // The type of the key tells the class, so the caller needn't name it: a printer's
    // destination_key brings back a DESTINATION.
    return server.askFor<Type>(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.storage_class = Type, .key = key}));
}

// Where the destination "folder" has put the job's print file; empty for other destinations and another machine's folders.
fs::path deliveredFile(SERVERCONNECTION& server, const KXJOB& job)
{
    try {
        // The way goes from the job to its page set-up, on to the printer, the printer's
        // destination and the settings of that. A SERVERERROR at any step ends in an empty path.
        const PRINTER printer = itemOf(server, itemOf<TYPE_PAGESETUP>(server, job.pagesetup_key).printer_key);
        const DESTINATION destination = itemOf(server, printer.destination_key);
        if (destination.plugin_file_name != "folder.so") return {};
        const USERGUI settings = itemOf(server, destination.settings_key);
        std::error_code error;
        // A directory that can't be opened yields no entries because of the error code. An
        // absolute path in the setting replaces the root, as the / of paths does.
        for (const auto& entry : fs::directory_iterator(fs::path(KXGetVariables()->root) / optionText(&settings, 1), error))
            if (entry.path().stem().string().ends_with("_" + std::to_string(job.id)) && entry.path().extension() != ".png") return entry.path();
    } catch (const SERVERERROR&) {}
    return {};
}

int printFiles(SERVERCONNECTION& server, const Arguments& arguments)
{
    Arguments files;
    std::string to;
    unsigned copies = 0;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        // The increment skips the value, which would otherwise be taken for a file. If --copies
        // isn't given, 0 is sent to the server.
        if (arguments[i] == "--to" && i + 1 < arguments.size()) to = arguments[++i];
        else if (arguments[i] == "--copies" && i + 1 < arguments.size()) copies = number(arguments[++i], "number of copies");
        else files.push_back(arguments[i]);
    }
    std::vector<DBASEFILEINFO> setups = itemsOf(server, TYPE_PAGESETUP);
    if (setups.empty()) throw SERVERERROR("The server has no page set-up to print with");
    // Without --to, the first page set-up in the server's list is used.
    const DBASEFILEINFO setup = to.empty() ? setups[0] : findItem(server, TYPE_PAGESETUP, to);

    int failures = 0;
    std::vector<std::pair<std::string, std::string>> documents;   // file, and where the server keeps it
    // All files are submitted before the first is waited for, so the server can work on the later
    // ones meanwhile.
    for (const std::string& file : files) {
        const INTVALUE id = server.askFor<TYPE_INTVALUE>(
            KXLP_SUBMIT_JOB, one<TYPE_JOBREQUEST>({.pagesetup_key = setup.key, .name = fs::path(file).filename(), .copies = copies}), file);
        const std::optional<KXJOB> job = getJob(server, static_cast<unsigned>(id.value));
        // The path is noted now because the number of the submitted job isn't enough later: the
        // pages of a document are jobs of their own, and this path is what they share.
        if (job && !job->input_pages.empty()) documents.emplace_back(file, job->input_pages[0].received_files.at(0).path);
        std::printf("%s: job %d\n", file.c_str(), id.value);
    }
    for (const auto& [file, received] : documents) {
        for (;;) {
            const std::vector<KXJOB> pages = jobsOfDocument(server, received);
            // A job in the nested or duplexed queue counts as ended as well. A held job doesn't,
            // so the command waits until somebody releases or cancels it.
            const auto ended = [](const KXJOB& job) { return job.queue == QUEUE_DONE || job.queue == QUEUE_NESTED || job.queue == QUEUE_DUPLEXED || job.status == JOBSTATUS_FAILED; };
            // For an empty list all_of is true, so a document whose jobs have vanished leaves the
            // loop and is reported as gone instead of being polled for ever.
            if (!std::all_of(pages.begin(), pages.end(), ended)) {
                std::this_thread::sleep_for(std::chrono::milliseconds(200));
                continue;
            }
            if (pages.empty()) ++failures, std::printf("%s: the job is gone\n", file.c_str());
            for (const KXJOB& job : pages) {
                if (job.status == JOBSTATUS_FAILED) {
                    // Counts failed pages, not files; the exit code tells merely whether there
                    // were any.
                    ++failures;
                    std::printf("%s: %s failed\n", file.c_str(), job.name.c_str());
                    for (const LOGMESSAGE& message : job.log) std::printf("    %s\n", message.text.c_str());
                }
                if (job.status == JOBSTATUS_FAILED) continue;
                const fs::path print = deliveredFile(server, job);
                std::printf("%s: %s is printed%s%s\n", file.c_str(), job.name.c_str(), print.empty() ? "" : ": ", print.c_str());
                if (print.empty()) continue;
                fs::path picture = print;
                // replace_extension changes picture itself, so the line printed below shows the
                // new name: "poster_12.tif" gives "poster_12.png" in the same directory.
                savePicture(server, job.id, picture.replace_extension(".png"));
                std::printf("%s: how it looks: %s\n", file.c_str(), picture.c_str());
            }
            break;
        }
    }
    return failures == 0 ? 0 : 1;
}

int watch(SERVERCONNECTION& server, const Arguments&)
{
    for (;;) {
        // An hour without news gives an empty result and the wait begins again; the loop has no
        // exit of its own and ends with an exception or the process.
        const std::optional<KXPACKET> push = server.nextPush(std::chrono::hours(1));
        if (!push) continue;
        for (const PACKETITEM& item : push->items) {
            const QJsonObject json = toJson(item).toObject();
            // The compact form has no line breaks, so an item is exactly one line for programs
            // that read the output.
            std::fputs(QJsonDocument(json).toJson(QJsonDocument::Compact).append('\n').constData(), stdout);
        }
        // Output to a pipe or a file is buffered in blocks, so without this a reader would see
        // changes late.
        std::fflush(stdout);
    }
}

int followLog(SERVERCONNECTION& server, const Arguments&)
{
    // The server's log is started for a session, so its number has to be asked for before the
    // request that starts it.
    const INTVALUE session = server.askFor<TYPE_INTVALUE>(KXLP_GET_SESSION_ID);
    server.ask(KXLP_START_LOG_SESSION, one<TYPE_DBREQUEST>({.value = session.value}));
    for (;;) {
        const std::optional<KXPACKET> push = server.nextPush(std::chrono::hours(1));
        if (!push) continue;
        for (const PACKETITEM& item : push->items)
            if (const LOGMESSAGE* const line = item.get<TYPE_LOGMESSAGE>())
                std::printf("%s %d %s %s\n", KX_ctime(line->time).c_str(), line->level, line->module.c_str(), line->text.c_str());
        std::fflush(stdout);
    }
}

}  // namespace

std::span<const CLIENTCOMMAND> clientCommands()
{
    // Static because the returned span points into the table and doesn't own it. The number in a
    // row is how many arguments the function reads without checking: renameItem uses arguments[2],
    // so its row says 3. A function that reads one more needs its number raised.
    static constexpr CLIENTCOMMAND commands[] = {
        {"print", "FILE... [--to PAGESETUP] [--copies N]", "prints files and waits until they are delivered", 1, printFiles},
        {"jobs", "[QUEUE]", "the jobs, in the order of their way", 0, listJobs},
        {"job", "NUMBER", "one job, with all that is known of it", 1, showJob},
        {"preview", "NUMBER FILE.png", "saves a picture of what is printed", 2, savePreview},
        {"cancel", "NUMBER...", "ends jobs", 1, cancelJobs},
        {"hold", "NUMBER...", "keeps jobs where they are", 1, holdJobs},
        {"release", "NUMBER...", "lets held jobs go on, and failed ones try again", 1, releaseJobs},
        {"classes", "", "the classes of stored items", 0, listClasses},
        {"items", "CLASS", "the items of a class", 1, listItems},
        {"show", "CLASS NAME", "an item as JSON", 2, showItem},
        {"add", "CLASS NAME [FILE.json]", "stores a new item, else from standard input", 2, addItem},
        {"change", "CLASS NAME [FILE.json]", "replaces an item's content", 2, changeItem},
        {"rename", "CLASS NAME NEWNAME", "", 3, renameItem},
        {"remove", "CLASS NAME", "", 2, removeItem},
        {"watch", "", "what changes, a line of JSON each", 0, watch},
        {"log", "", "follows the server's log", 0, followLog},
    };
    return commands;
}
