/*
 * Tells clients what a printer can do, in two forms: the printer group of an IPP reply and a PPD.
 * appendIPPPrinterGroup() writes through ASKED, which drops what the request didn't ask for.
 * fitPPDToInput() edits the text of a PPD in place. Both get the sheet from the stored page
 * set-ups by way of pagesetupsOf() and sheetOf(), so that the reply and the PPD agree on it.
 * Without an input, or with one whose records aren't found, general values remain.
 */
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/inputs/ipp_printer.h"

#include "kxlib/draw/picture_size.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/system/units.h"
#include "programs/ovserver/inputs/ipp.h"
#include "programs/ovserver/inputs/zeroconf.h"
#include "shared/daemon/discovery.h"

#include <QByteArray>
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <sstream>

namespace {

// Writes an attribute when the request asks for it, for its set or for all.
class ASKED {
public:
    // names() reads requested_ while all_ is being initialised, so requested_ must stay declared
    // before all_. Reply and request are held by reference and must outlive this object.
    ASKED(IPPREPLY& reply, const IPPREQUEST& request, std::string_view set)
        : reply_(reply), requested_(request.requested), all_(requested_.empty() || names("all") || names(set))
    {
    }

    void texts(const char* name, std::uint8_t tag, std::initializer_list<std::string_view> values)
    {
        if (wants(name)) reply_.texts(tag, name, values);
    }
    void numbers(const char* name, std::uint8_t tag, std::initializer_list<int> values)
    {
        if (wants(name)) reply_.numbers(tag, name, values);
    }
    void boolean(const char* name, bool value)
    {
        if (wants(name)) reply_.boolean(name, value);
    }
    void range(const char* name, int lower, int upper)
    {
        if (wants(name)) reply_.range(name, lower, upper);
    }
    void sheetSize(const char* name, int width, int height)
    {
        if (wants(name)) reply_.sheetSize(name, width, height);
    }

private:
    bool names(std::string_view name) const { return std::ranges::find(requested_, name) != requested_.end(); }
    bool wants(std::string_view name) const { return all_ || names(name); }

    IPPREPLY& reply_;
    const std::vector<std::string>& requested_;
    const bool all_;
};

// These values are the same for every input. State and job count are fixed too: a printer is
// reported as idle and empty whatever it is doing.
void describeService(ASKED& asked)
{
    constexpr int get_ppd = 0x400F, idle = 3;
    asked.texts("uri-security-supported", IPP_KEYWORD, {"none"});
    asked.texts("uri-authentication-supported", IPP_KEYWORD, {"requesting-user-name"});
    asked.texts("ipp-versions-supported", IPP_KEYWORD, {"1.0", "1.1"});
    asked.texts("auth-info-required", IPP_KEYWORD, {"none"});
    asked.numbers("operations-supported", IPP_ENUM,
                  {IPP_PRINT_JOB, IPP_VALIDATE_JOB, IPP_GET_JOB_ATTRIBUTES, IPP_GET_PRINTER_ATTRIBUTES, get_ppd});
    asked.texts("charset-configured", IPP_CHARSET, {"utf-8"});
    asked.texts("charset-supported", IPP_CHARSET, {"utf-8"});
    asked.texts("natural-language-configured", IPP_LANGUAGE, {"en"});
    asked.texts("generated-natural-language-supported", IPP_LANGUAGE, {"en"});
    asked.texts("pdl-override-supported", IPP_KEYWORD, {"not-attempted"});
    asked.texts("compression-supported", IPP_KEYWORD, {"none"});
    asked.boolean("printer-is-accepting-jobs", true);
    asked.numbers("printer-state", IPP_ENUM, {idle});
    asked.texts("printer-state-message", IPP_TEXT, {"Idle"});
    asked.texts("printer-state-reasons", IPP_KEYWORD, {"none"});
    asked.numbers("printer-up-time", IPP_INTEGER, {1024});
    asked.numbers("queued-job-count", IPP_INTEGER, {0});
    asked.texts("document-format-supported", IPP_MIMETYPE,
                {"application/octet-stream", "application/pdf", "application/postscript", "image/urf", "image/jpeg",
                 "image/png", "image/tiff", "application/vnd.cups-raw"});
    asked.texts("document-format-default", IPP_MIMETYPE, {"application/octet-stream"});
    asked.boolean("color-supported", true);
    // The widest range an IPP integer can express, so that clients don't hold back a large
    // document.
    for (const char* const limit : {"pdf-k-octets-supported", "jpeg-k-octets-supported", "job-k-octets-supported"})
        asked.range(limit, 0, INT_MAX);
    for (const char* const margin : {"media-bottom-margin-supported", "media-left-margin-supported",
                                     "media-right-margin-supported", "media-top-margin-supported"})
        asked.numbers(margin, IPP_INTEGER, {0});
}

void describePrinter(ASKED& asked, const IPPREQUEST& request, const KXINPUT* input)
{
    const std::string host = getHostname(), product = KXGetOEMInfo().value_or(OEMINFO()).product;
    asked.texts("printer-info", IPP_TEXT, {product + " version 9.1"});
    asked.texts("printer-location", IPP_TEXT, {product + " version 9.1"});
    asked.texts("printer-make-and-model", IPP_TEXT, {product});
    asked.texts("printer-more-info", IPP_URI,
                {"http://" + host + ':' + std::to_string(KXGetVariables()->http_port) + '/'});
    // What follows needs a name. Without an input the reply describes just the server.
    if (!input) return;
    // A name may hold blanks or slashes, which would break the address: "Big Printer" becomes
    // "Big%20Printer".
    const std::string queue = QByteArray::fromStdString(input->name).toPercentEncoding().toStdString();
    const std::string uri = "ipp://" + host + ':' + std::to_string(IPPPort()) + "/printers/" + queue;
    asked.texts("printer-name", IPP_NAME, {input->name});
    asked.texts("printer-dns-sd-name", IPP_NAME, {zeroconfInstanceName(input->name)});
    // A client gets back the address it used itself, which may differ from the host name known
    // here. device-uri below has the server's own in either case.
    asked.texts("printer-uri-supported", IPP_URI, {request.printer_uri.empty() ? uri : request.printer_uri});
    asked.texts("device-uri", IPP_URI, {uri});
}

// The page set-ups that print what an input takes: the members of a pool, or its own.
std::vector<PAGESETUP> pagesetupsOf(const KXINPUT* input)
{
    std::vector<PAGESETUP> found;
    const auto add = [&found](KXKEYTO<TYPE_PAGESETUP> key) {
        if (auto pagesetup = KXGetDBFileUsingKey(key)) found.push_back(std::move(*pagesetup));
    };
    if (!input) return found;
    if (const auto pool = KXGetDBFileUsingKey<TYPE_PAGESETUPPOOL>(input->key))
        for (const PAGESETUPREF& member : pool->members) add(member.key);
    else add(input->key);
    return found;
}

// The cut sheet that they print on, upright; 0 on a roll. Of a pool, the first printer's counts.
PICTURESIZE sheetOf(const std::vector<PAGESETUP>& pagesetups)
{
    const auto media = pagesetups.empty() ? std::nullopt : KXGetDBFileUsingKey(pagesetups.front().media_key);
    if (!media) return {};
    // Width becomes the shorter side, in inches: a sheet stored as 17 x 11 gives 11 x 17. The
    // sizes of a PPD are compared with it without being turned.
    return {std::min(media->cut_sheet_width, media->cut_sheet_height),
            std::max(media->cut_sheet_width, media->cut_sheet_height)};
}

// Then it may be larger than its sheet.
bool makesPageSmaller(const PAGESETUP& pagesetup)
{
    // A scale below 1 in one direction is enough, and so is one positive value among the image
    // sizes and crops.
    return std::min(pagesetup.x_scale, pagesetup.y_scale) < 1 ||
           std::max({pagesetup.image_width, pagesetup.image_height, pagesetup.crop_left, pagesetup.crop_top,
                     pagesetup.crop_right, pagesetup.crop_bottom}) > 0;
}

struct PPDSIZE {
    std::string name;
    double width = 0, height = 0;  // points
};

// Collects the sizes in the order of the PPD. The example below gives "Letter" with 612 and 792.
std::vector<PPDSIZE> sizesIn(const std::string& ppd)
{
    constexpr std::string_view keyword = "*PaperDimension ";  // such as: *PaperDimension Letter/US Letter: "612 792"
    std::vector<PPDSIZE> sizes;
    std::istringstream lines(ppd);
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with(keyword)) continue;
        // The name ends at the slash before its translation, or at the colon if there is none.
        PPDSIZE& size = sizes.emplace_back(line.substr(keyword.size(), line.find_first_of("/:") - keyword.size()));
        // Without a quote, npos + 1 is 0 and parsing starts at the asterisk. It fails there, and
        // the size stays 0 x 0.
        std::istringstream(line.substr(line.find('"') + 1)) >> size.width >> size.height;
    }
    return sizes;
}

void describeJobs(ASKED& asked, const KXINPUT* input)
{
    constexpr int high_quality = 5, no_finishing = 3;
    asked.range("job-priority-supported", 1, 100);
    asked.range("copies-supported", 1, most_copies);
    asked.boolean("page-ranges-supported", false);
    asked.numbers("print-quality-supported", IPP_ENUM, {high_quality});
    asked.numbers("finishings-supported", IPP_ENUM, {no_finishing});
    asked.texts("print-color-mode-supported", IPP_KEYWORD, {"color"});
    const PICTURESIZE sheet = sheetOf(pagesetupsOf(input));
    // Inches to hundredths of a millimetre: 8.5 gives 21590. Rounding matters, as a plain cast
    // would turn a product just below a whole number into the one beneath.
    const auto size = [](double inches) { return static_cast<int>(std::lround(InchesToMillimetres(inches) * 100)); };
    // A roll, or an input without a known sheet, is announced as A4 upright.
    if (sheet.width > 0) asked.sheetSize("media-col-default", size(sheet.width), size(sheet.height));
    else asked.sheetSize("media-col-default", 21000, 29700);
    asked.texts("media-supported", IPP_KEYWORD,
                {"default", "iso-a4-white", "iso-a3-white", "na-letter-white", "na-legal-white", "auto-white",
                 "auto-fixed-size-white", "auto-synchro-white"});
}

}  // namespace

// Belongs between the reply's constructor and its end(), as it opens a group of its own.
void appendIPPPrinterGroup(IPPREPLY& reply, const IPPREQUEST& request, const KXINPUT* input)
{
    reply.group(IPP_GROUP_PRINTER);
    // Each set has its own filter: a request for "job-template" alone gets all of describeJobs()
    // and nothing from the other two. Single names work across both.
    ASKED description(reply, request, "printer-description"), job_template(reply, request, "job-template");
    describeService(description);
    describePrinter(description, request, input);
    describeJobs(job_template, input);
}

// Sizes change only if the PPD has the very sheet of the input; otherwise its defaults and its
// list stay as they are. The part about copies at the end doesn't depend on that.
void fitPPDToInput(std::string& ppd, const KXINPUT* input)
{
    const std::vector<PAGESETUP> pagesetups = pagesetupsOf(input);
    const PICTURESIZE sheet = sheetOf(pagesetups);
    const std::vector<PPDSIZE> sizes = sizesIn(ppd);
    // A PPD has 72 points to the inch, often rounded, hence the 2 points of tolerance. A sheet of
    // 8.27 x 11.69 inches is 595.4 x 841.7 points and matches 595 x 842. With a sheet of 0, no
    // size of 2 points or more fits.
    const auto fits = [&](const PPDSIZE& size) {
        return size.width < sheet.width * 72 + 2 && size.height < sheet.height * 72 + 2;
    };
    const auto isSheet = [&](const PPDSIZE& size) {
        return fits(size) && size.width > sheet.width * 72 - 2 && size.height > sheet.height * 72 - 2;
    };
    if (const auto own = std::ranges::find_if(sizes, isSheet); own != sizes.end()) {
        // Print queues fit pages to the size that the PPD begins with.
        for (const char* const keyword :
             {"*DefaultPageSize: ", "*DefaultPageRegion: ", "*DefaultImageableArea: ", "*DefaultPaperDimension: "})
            if (const std::size_t at = ppd.find(keyword); at != ppd.npos) {
                const std::size_t value = at + std::strlen(keyword);
                // Replaces all up to the line end, so an old translation after the name goes too.
                // Without a line end, it is the rest of the text.
                ppd.replace(value, ppd.find_first_of("\r\n", value) - value, own->name);
            }
        // Takes out the lines of sizes too large for the sheet, such as 842 x 1191 on A4, unless
        // some page set-up can shrink a page. The slash in the search keeps "Letter" from matching
        // "LetterSmall". The default set above fits by definition, so its own lines remain.
        for (const PPDSIZE& size : sizes)
            for (const std::string keyword : {"*PageSize ", "*PageRegion ", "*ImageableArea ", "*PaperDimension "})
                if (const std::size_t at = ppd.find(keyword + size.name + '/');
                    at != ppd.npos && !fits(size) && std::ranges::none_of(pagesetups, makesPageSmaller))
                    ppd.erase(at, ppd.find('\n', at) + 1 - at);
    }
    // Else they send all copies as one document, and the second one begins on the back of the first.
    const auto two_sided = [](const PAGESETUP& pagesetup) { return (pagesetup.job_flags2 & JOB2_DUPLEX) != 0; };
    // all_of is true for an empty list, so that case is excluded first. In a pool, one member that
    // prints on a single side is enough to leave this out.
    if (!pagesetups.empty() && std::ranges::all_of(pagesetups, two_sided))
        ppd += "*OpenUI *Collate: Boolean\n*DefaultCollate: True\n*Collate True: \"\"\n*CloseUI: *Collate\n";
}
