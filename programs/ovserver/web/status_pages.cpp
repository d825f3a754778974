// What the tags of the templates become. Handlers only read, and every text that they insert is escaped.
#define KX_LOG_SOURCE "httpd"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/status_text.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/web/httpd_answer.h"
#include "programs/ovserver/web/log_tail.h"
#include "shared/daemon/discovery.h"
#include "shared/render/hosts/input_filters.h"
#include "shared/render/hosts/plugin_list.h"
#include "shared/render/hosts/printer_driver.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>
#include <iterator>

using JOBLIST = std::vector<std::shared_ptr<const KXJOB>>;

namespace {

std::string escaped(std::string_view text) { return Httpd_EscapeHtml(text); }

// ---- queues

// null: as waiting
struct QUEUEWORDS {
    // Indexed by the job's status. Entries that a queue leaves out are null.
    std::array<const char*, 6> by_status;
    const char* rotating;
};

const QUEUEWORDS& wordsOf(KXQUEUE queue)
{
    // Indexed by the queue's number, so the order must follow KXQUEUE and a new queue needs its
    // entry at the matching place. The empty first entry stands for number 0. There is no range
    // check here; Httpd_ProcessQueue skips jobs whose queue lies outside the table.
    static constexpr QUEUEWORDS words[] = {
        {},
        {{"Spooling", "Waiting to spool", "Held (Spooling)", "Failed (Spooling)"}},
        {{"Imaging", "Waiting to image", "Held (Imaging)", "Failed (Imaging)"}, "Rotating"},
        {{"Printing", "Waiting to print", "Held (Printing)", "Failed (Printing)",
          "Waiting for correct media (Printing)"}},
        {{"Done", "Done", "Done", "Done"}},
        {{"Autodetecting", "Waiting to autodetect", "Held (Autodetecting)", "Failed (Autodetecting)"}},
        {{"Nesting", "Waiting to nest", "Held (Nesting)", "Failed (Nesting)", "Waiting for correct media (Nesting)"}},
        {{"Nested", "Nested", "Nested", "Nested"}},
        {{"Rendering", "Waiting to render", "Held (Rendering)", "Failed (Rendering)"}, "Rotating"},
        {{"Duplexing", "Waiting to duplex", "Heldd (Duplexing)", "Failed (Duplexing)",
          "Waiting for correct media (Duplexing)"}},
        {{"Duplexed", "Duplexed", "Duplexed", "Duplexed"}},
        {{"Creating (Asset)", "Waiting (Asset)", "Held (Asset)", "Failed (Asset)", "Waiting (Asset)",
          "Available (Asset)"}},
    };
    return words[queue];
}

const char* statusWord(const KXJOB& job)
{
    const QUEUEWORDS& words = wordsOf(job.queue);
    // Only the image and render queues have a word for the second phase. In other queues an active
    // job keeps its normal word whatever its flags say.
    if (job.status == JOBSTATUS_ACTIVE && words.rotating && job.flags & JOB_SECOND_PHASE) return words.rotating;
    // A status beyond the array and one without a word end alike: a printing job with the sixth
    // status, which only the asset queue names, shows "Waiting to print".
    const char* const word = job.status < words.by_status.size() ? words.by_status[job.status] : nullptr;
    return word ? word : words.by_status[JOBSTATUS_WAITING];
}

// Units are powers of 1000, not 1024: 999 gives "999B" and 1536 gives "1.54KB". The unit is chosen
// before rounding, so 999999 gives "1000.00KB".
std::string Httpd_SizeToString(double bytes)
{
    std::string text;
    if (bytes < 1e3) Httpd_sprintf(text, "%.0fB", bytes);
    else if (bytes < 1e6) Httpd_sprintf(text, "%.2fKB", bytes / 1e3);
    else if (bytes < 1e9) Httpd_sprintf(text, "%.2fMB", bytes / 1e6);
    else if (bytes < 1e12) Httpd_sprintf(text, "%.2fGB", bytes / 1e9);
    else Httpd_sprintf(text, "%.2fTB", bytes / 1e12);
    return text;
}

// Writes one table for a queue or a printer. The title is escaped here, so callers pass it as it
// is; escaping it earlier would show the entities on the page.
void Httpd_ProcessQueue(std::string& body, const std::string& queue, const JOBLIST& jobs)
{
    const std::string title = escaped(queue);
    body += "<table border=\"0\" width=\"100%\" cellpadding=\"1\" cellspacing=\"0\">\n"
            "<tr><td class=\"QOLN\"><!-- START job table -->\n"
            "<table border=\"0\" width=\"100%\" cellpadding=\"3\" cellspacing=\"0\">\n";
    if (jobs.empty()) {
        Httpd_sprintf(body, "<tr class=\"QIDL\"><td colspan=\"7\">%s: Idle</td></tr>\n", title.c_str());
    } else {
        Httpd_sprintf(body, "<tr class=\"QNM\"><td colspan=\"7\">%s</td></tr>\n", title.c_str());
        body += "<tr class=\"QHDR\"> <td>Name</td> <td>Size</td> <td>Source</td> <td>Percent done</td> <td>Status</td> "
                "<td>Printer</td> <td>Job</td> </tr>\n";
        for (std::size_t i = 0; i < jobs.size(); ++i) {
            const KXJOB& job = *jobs[i];
            // Keeps statusWord from indexing the table of words out of its range.
            if (job.queue < QUEUE_SPOOL || job.queue > QUEUE_ASSET) continue;
            // Jobs in these queues have nothing left to wait for, so they show 100 percent and no
            // reason, whatever their own fields hold.
            const bool finished = job.queue == QUEUE_DONE || job.queue == QUEUE_NESTED || job.queue == QUEUE_DUPLEXED;
            const std::string reason = finished ? "" : whyJobStands(job);
            Httpd_sprintf(body,
                          "<tr class=\"%s\"> <td>%s</td> <td>%s</td> <td>%s</td> <td>%d</td> <td>%s</td> <td>%s</td> "
                          "<td>%u</td> </tr>\n",
                          i % 2 ? "JBOD" : "JBEV", escaped(job.name).c_str(),
                          Httpd_SizeToString(static_cast<double>(job.size)).c_str(), escaped(job.source).c_str(),
                          finished ? 100 : static_cast<int>(job.percent),
                          (statusWord(job) + (reason.empty() ? "" : ": " + escaped(reason))).c_str(),
                          escaped(nameOfItem(KXJobPrinterId(job))).c_str(), job.id);
        }
    }
    body += "</table>\n<!-- END job table --></td></tr><tr><td>&nbsp;</td></tr></table>\n";
}

// The queue is a template argument because a tag's handler is called with just the request, the
// body and a line, which leaves no room to pass a queue.
template <KXQUEUE Queue> void writeQueue(const HttpRequest&, std::string& body, const std::string&)
{
    // The last title serves for any queue not named here, so a further queue needs a case of its
    // own.
    const char* const title = Queue == QUEUE_ASSET    ? "Asset"
                              : Queue == QUEUE_IMAGE  ? "Image"
                              : Queue == QUEUE_RENDER ? "Render"
                              : Queue == QUEUE_SPOOL  ? "Spool"
                                                      : "Autodetect";
    Httpd_ProcessQueue(body, title, KXJobGetGenericQueue(Queue));
}

// Pages that wait for a sheet or for their other side, and what prints: of one printer, or (0) of all.
JOBLIST jobsBefore(int printer_id)
{
    JOBLIST jobs;
    // This is also the order in which the jobs appear in the table: nesting, duplexing, then
    // printing.
    for (const KXQUEUE queue : {QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT})
        std::ranges::move(KXJobGetGenericQueue(queue, printer_id), std::back_inserter(jobs));
    return jobs;
}

// The key of the printer that a link of the list of printers names.
KXKEY_ELEMENT printerOfQuery(const std::string& query)
{
    KXKEY_ELEMENT key;
    // Reads the form that Httpd_ProcessPrinterList writes, two hexadecimal numbers with the high
    // half first: "1f&2a" gives 31 and 42. Both sides have to change together. Text that doesn't
    // parse leaves the key as it was constructed.
    std::sscanf(query.c_str(), "%x&%x", &key.high, &key.low);
    return key;
}

void Httpd_ProcessPrinterStatus(const HttpRequest& request, std::string& body, const std::string&)
{
    for (const DBASEFILEINFO& printer : KXGetDBListNonPacket(TYPE_PRINTER)) {
        const std::optional<PRINTERSTATUS> status = getPrinterStatus(printer.id);
        // Without a query all printers that have a status are shown, with one just the printer
        // whose key matches. A key that matches none leaves the page without a table.
        if (!status || (request.query && printerOfQuery(*request.query) != printer.key)) continue;
        body += "<table class=\"list\">\n<tr><th colspan=\"2\">" + escaped(printer.name) + ": " +
                printerStateText(*status) + "</th></tr>\n";
        // The subject serves twice, as the row's class for the style sheet and as the text of its
        // first cell.
        for (const auto& [subject, text] : describePrinterStatus(*status))
            Httpd_sprintf(body, "<tr class=\"%s\"><td>%s</td><td>%s</td></tr>\n", subject, subject,
                          escaped(text).c_str());
        body += "</table>\n";
    }
}

void Httpd_ProcessPrintQueues(const HttpRequest& request, std::string& body, const std::string&)
{
    if (!request.query) {
        for (const DBASEFILEINFO& printer : KXGetDBListNonPacket(TYPE_PRINTER))
            Httpd_ProcessQueue(body, printer.name, jobsBefore(printer.id));
        // Asking for printer 0 gives the jobs of all printers. Those whose printer still exists
        // were listed above, so they are taken out again to avoid showing them twice.
        JOBLIST others = jobsBefore(0);
        std::erase_if(others, [](const auto& job) { return !KXJobLacksPrinter(*job); });
        if (!others.empty()) Httpd_ProcessQueue(body, "Deleted printers", others);
        return;
    }
    std::string name;
    // The lookup also fills in the name for the title. An id below 1 must not reach jobsBefore,
    // where 0 would list the jobs of all printers.
    const int id = KXDBFindIdFromKey(printerOfQuery(*request.query), TYPE_PRINTER, &name);
    if (id < 1) body += "Illegal printer specified\n";
    else Httpd_ProcessQueue(body, name, jobsBefore(id));
}

void Httpd_ProcessAllQueues(const HttpRequest& request, std::string& body, const std::string& line)
{
    // The order here is the order on the page. The request is passed on to all of them, but only
    // the print queues look at it, so a query narrows those to one printer and leaves the others
    // whole.
    for (const HTTPDTAG write : {writeQueue<QUEUE_AUTODETECT>, writeQueue<QUEUE_SPOOL>, writeQueue<QUEUE_ASSET>,
                                 writeQueue<QUEUE_IMAGE>, writeQueue<QUEUE_RENDER>, Httpd_ProcessPrintQueues})
        write(request, body, line);
}

// The next line names the page that the links lead to: "<!--page-->".
void Httpd_ProcessPrinterList(const HttpRequest&, std::string& body, const std::string& line)
{
    // Cuts off the 4 characters that open a comment and the 3 that close it: of a line with 17
    // characters, 10 are left from position 4. A line shorter than 8 can't hold a name. The target
    // is then empty, and the links lead back to the same page with a new query.
    const std::string target = line.size() >= 8 && line.size() <= 255 ? line.substr(4, line.size() - 7) : "";
    body += "<h2>Available printers:</h2>\n<ul>\n";
    for (const DBASEFILEINFO& printer : KXGetDBListNonPacket(TYPE_PRINTER))
        Httpd_sprintf(body, "<li><a href=\"%s?%x&%x\">%s</a></li>\n", target.c_str(), printer.key.high, printer.key.low,
                      escaped(printer.name).c_str());
    body += "</ul>\n";
}

// ---- log, disks, product

void Httpd_ProcessServerLog(const HttpRequest& request, std::string& body, const std::string&)
{
    // The query is the number of minutes to look back, 5 without one. Text that isn't a number
    // counts as 0, and so does a negative number. The 64-bit type keeps the multiplication by 60
    // below from overflowing.
    const std::int64_t minutes = request.query ? std::max(0, std::atoi(request.query->c_str())) : 5;
    Httpd_sprintf(body, "<h2>Logfile from %s</h2>", escaped(getHostname()).c_str());
    constexpr std::size_t most_lines = 2000;
    // A query of 90 asks for messages from the last 5400 seconds. The limit keeps a long period
    // from making a huge page.
    const std::vector<LOGMESSAGE> messages = newestLogged(std::time(nullptr) - 60 * minutes, most_lines);
    if (messages.empty()) {
        Httpd_sprintf(body, "No messages were generated in the last %u minutes", static_cast<unsigned>(minutes));
        return;
    }
    body +=
        "<table border=\"0\" cellpadding=\"3\" cellspacing=\"1\">\n<tr>\n<td class=\"hln\">Line</td>\n<td class=\"hmod\">Module</td>\n"
        "<td class=\"hrout\">Routine</td>\n<td class=\"hdate\">Date</td>\n<td class=\"hmsg\">Message</td>\n</tr>\n";
    unsigned number = 0;
    for (const LOGMESSAGE& message : messages)
        Httpd_sprintf(
            body,
            "<tr>\n<td class=\"ln\">%u</td>\n<td class=\"mod\">%s</td>\n<td class=\"rout\">%s</td>\n<td class=\"date\">%s</td>\n<td class=\"msg\">%s</td>\n</tr>\n",
            ++number, escaped(message.module).c_str(), escaped(message.routine).c_str(), KX_ctime(message.time).c_str(),
            escaped(message.text).c_str());
    // The number of rows equals the limit when older messages were left out, and also when there
    // were exactly 2000, so the hint may appear without need.
    Httpd_sprintf(body, "</table>\n<span class=\"msg\">\nTotal of %u messages.<br>\n%s</span>\n", number,
                  number == most_lines ? "Earlier ones are in ovserver.log.<br>\n" : "");
}

// The name goes into the page unescaped, so it has to be fixed text; the path is escaped.
void Httpd_OutputDiskUsageRow(std::string& body, const char* name, const std::string& path, double used, double total)
{
    // For a total and a use of 0 this is not a number. Comparing that with 90 is false, which
    // selects the normal colour.
    const double percent = used / total * 100;
    const char* const colour = percent >= 90 ? "red" : "blu";  // also for a volume that can't be read
    // Scaled so that a full disk gives 138 pixels. With the ends of 6 and 12 pixels that makes
    // 156, the width of the spacer in the heading of Httpd_ProcessDiskUsage. The check of the
    // total matters, because converting a value that is not a number to unsigned is undefined.
    const double width = total > 0 ? 1.37 * percent + 1 : 1;
    Httpd_sprintf(
        body,
        "<tr class=\"BRTXT\">\n<td class=\"BRNM\">%s</td>\n<td><img src=\"images/bar_L_%s.gif\" width=\"6\" height=\"20\">",
        name, colour);
    Httpd_sprintf(
        body,
        "<img src=\"images/bar_M_%s.gif\" width=\"%u\" height=\"20\"><img src=\"images/bar_R_%s.gif\" width=\"12\" height=\"20\"></td>\n",
        colour, static_cast<unsigned>(width + 0.5), colour);
    Httpd_sprintf(body, "<td>%s</td>\n<td>%s</td>\n<td>%s</td>\n</tr>\n", Httpd_SizeToString(used).c_str(),
                  Httpd_SizeToString(total).c_str(), escaped(path).c_str());
}

void Httpd_ProcessDiskUsage(const HttpRequest&, std::string& body, const std::string&)
{
    const SERVERVARIABLES& variables = *KXGetVariables();
    // Null when the variable isn't set, which must not reach the std::string below.
    const char* const temporary = std::getenv("TEMP");
    body +=
        "<table><tr><td bgcolor=\"#ccccff\">\n<table border=\"0\" cellpadding=\"3\" cellspacing=\"1\">\n"
        "<tr class=\"BRHD\"><td>Disk</td><td><img src=\"images/spc.gif\" width=\"156\" height=\"1\"></td><td>Used<br><td>Total<br></td><td>Path</td></tr>\n";
    const std::pair<const char*, std::string> volumes[] = {{"Spool", variables.spool_dir},
                                                           {"Print", variables.print_dir},
                                                           {"ProdTemp", variables.temp_dir},
                                                           {"OSTemp", temporary ? temporary : "/tmp"},
                                                           {"Drop", variables.drop_dir}};
    for (const auto& [name, path] : volumes) {
        const double total = static_cast<double>(GetTotalDiskSpace(path));
        // Both sizes are converted before the subtraction, so that it can't wrap as unsigned
        // numbers would.
        Httpd_OutputDiskUsageRow(body, name, path, total - static_cast<double>(GetFreeDiskSpace(path)), total);
    }
    body += "</table>\n</td></tr></table>\n";
}

// "August 02 2024 16:25:24"
std::string buildTime()
{
    constexpr const char* months[] = {"January", "February", "March",     "April",   "May",      "June",
                                      "July",    "August",   "September", "October", "November", "December"};
    // The compiler pads the day with a blank, so the day is always at position 4 and the year at
    // 7. atoi skips the blank, and the format then writes 2 as "02". It is the time at which this
    // source was compiled.
    const std::string date = __DATE__;  // "Aug  2 2024"
    std::string text;
    for (const char* const month : months)
        if (date.starts_with(std::string_view(month, 3)))
            Httpd_sprintf(text, "%s %02d %s %s", month, std::atoi(date.c_str() + 4), date.c_str() + 7, __TIME__);
    return text;
}

void Httpd_ProcessProductInfo(const HttpRequest&, std::string& body, const std::string&)
{
    // Without the system settings the page says so, and neither the product information nor the
    // cluster's nodes are asked for.
    if (!KXGetSystemSettings()) {
        body += "<h2>Product info is not available at this time</h2>\n";
        return;
    }
    const PRODUCTINFO info = KXGetProductInfo();
    Httpd_sprintf(
        body, "ProductName: %s version %s<br>\nProduct Created: %s<br>\nHostname: %s<br>\nOperating system: %s<br>\n",
        escaped(info.product).c_str(), escaped(info.version).c_str(), buildTime().c_str(), escaped(info.host).c_str(),
        escaped(info.os).c_str());
    for (const PRODUCTINFO& node : clusterNodes())
        Httpd_sprintf(body, "Cluster Node %s (%s): %s<br>\n", escaped(node.node_name).c_str(),
                      escaped(node.host).c_str(), escaped(node.node_state).c_str());
}

void Httpd_ProcessLicenses(const HttpRequest&, std::string& body, const std::string&)
{
    // The three lists are fetched before anything is written, and the titles complete the heading
    // "Available ...".
    const std::pair<const char*, std::vector<PLUGINENTRY>> kinds[] = {
        {"Printers", GetOutputDriverInfoList()},
        {"Inputfilters", GetInputFilterInfoList()},
        {"Destinations", pluginList(kxdestinations.infos)}};
    for (const auto& [title, plugins] : kinds) {
        Httpd_sprintf(body, "<h3>Available %s</h3>\n<p>\n", title);
        for (const PLUGINENTRY& plugin : plugins) Httpd_sprintf(body, "%s<br>\n", escaped(plugin.text).c_str());
        body += "&nbsp;</p>\n";
    }
}

// Every page shows it, and the whole product information asks the machine and its name service.
std::string productName() { return KXGetOEMInfo().value_or(OEMINFO()).product; }

void Httpd_ProcessProductLogo(const HttpRequest&, std::string& body, const std::string&)
{
    std::string name = productName();
    // Image files are named after the product with underscores for blanks: "Print Server" needs
    // images/Print_Server.jpg. Without a product name no image is written.
    std::ranges::replace(name, ' ', '_');
    if (!name.empty())
        Httpd_sprintf(body, "<img src=\"images/%s.jpg\" width=\"600\" height=\"60\" border=\"0\">",
                      escaped(name).c_str());
}

void Httpd_ProcessProductName(const HttpRequest&, std::string& body, const std::string&)
{
    body += escaped(productName());
}

// A new tag needs only an entry here. The flag after the printer list's handler belongs to the one
// that reads the line following its tag, to learn where its links lead.
constexpr OVWEBTAG ovwebtags[] = {
    {"<!--OVWEB_QAST-->", writeQueue<QUEUE_ASSET>},       {"<!--OVWEB_QIMG-->", writeQueue<QUEUE_IMAGE>},
    {"<!--OVWEB_QRND-->", writeQueue<QUEUE_RENDER>},      {"<!--OVWEB_QSPL-->", writeQueue<QUEUE_SPOOL>},
    {"<!--OVWEB_QAUTO-->", writeQueue<QUEUE_AUTODETECT>}, {"<!--OVWEB_QPRT-->", Httpd_ProcessPrintQueues},
    {"<!--OVWEB_QALL-->", Httpd_ProcessAllQueues},        {"<!--OVWEB_LPRT-->", Httpd_ProcessPrinterList, true},
    {"<!--OVWEB_LOG-->", Httpd_ProcessServerLog},         {"<!--OVWEB_SIDISK-->", Httpd_ProcessDiskUsage},
    {"<!--OVWEB_SIPROD-->", Httpd_ProcessProductInfo},    {"<!--OVWEB_SILIC-->", Httpd_ProcessLicenses},
    {"<!--OVWEB_PRODLOGO-->", Httpd_ProcessProductLogo},  {"<!--OVWEB_PRODNAME-->", Httpd_ProcessProductName},
    {"<!--OVWEB_SPRT-->", Httpd_ProcessPrinterStatus},
};

}  // namespace

const OVWEBTAG* findWebTag(std::string_view line)
{
    // The whole line has to equal the tag, so blanks around it or other text on the line prevent a
    // match. The pointer returned leads into the constant table and stays valid; null means that
    // the line is no tag.
    const auto tag = std::ranges::find(ovwebtags, line, &OVWEBTAG::text);
    return tag == std::end(ovwebtags) ? nullptr : tag;
}
