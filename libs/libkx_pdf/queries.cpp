#include "libs/libkx_pdf/queries.h"

#include "kxlib/files/files.h"
#include "libs/libkx_pdf/cxf.h"
#include "libs/libkx_pdf/objects.h"
#include "libs/libkx_pdf/syntax.h"

#include <algorithm>
#include <strings.h>

using namespace pdf;

namespace {

constexpr unsigned most_page_tree_objects = 10;

template <class Answer> Answer askFile(const char* path, Answer (*ask)(const PDFFILE*))
{
    const PDFOWNER pdf(KX_pdfOpen(path));
    return ask(pdf.get());
}

// The text is empty if there is no catalogue.
std::string catalogueOf(const PDFFILE* pdf)
{
    if (!pdf || pdf->catalogue == 0) return {};
    return OBJECTREADER(*pdf).content(pdf->catalogue).value_or("");
}

unsigned metadataNumber(const PDFFILE* pdf) { return referenceOf(valueOf(catalogueOf(pdf), "/Metadata")); }

// The key is looked for at any depth, since it belongs to an output intent.
std::string spectralDataOf(std::string_view catalogue)
{
    while (!catalogue.empty())
        if (takePiece(catalogue) == "/SpectralData") return takeObject(catalogue);
    return {};
}

std::string titleOf(const PDFFILE& pdf)
{
    if (pdf.information == 0 || pdf.encrypted) return {};
    OBJECTREADER reader(pdf);
    const std::string token = reader.resolvedValue(reader.content(pdf.information).value_or(""), "/Title");
    if (!token.starts_with('(') && !token.starts_with('<')) return {};
    const std::string title = KX_pdfStringVal(token);
    return title.substr(0, title.find('\0'));  // some producers write the end of their C string too
}

// Applications write these when the user gave no title.
bool isPlaceholder(const std::string& title)
{
    constexpr std::string_view untitled = "untitled";
    return ::strncasecmp(title.c_str(), untitled.data(), untitled.size()) == 0 ||
           ::strcasecmp(title.c_str(), "print") == 0 || ::strcasecmp(title.c_str(), "proof") == 0;
}

enum class ORDER { BREADTH_FIRST, DEPTH_FIRST };
struct BOXSEARCH {
    std::optional<PDFRECT> box;  // the first crop box, or else the first media box
    bool gave_up = false;        // the tree has more objects than were read
};

BOXSEARCH searchForBox(const PDFFILE& pdf, unsigned root, ORDER order)
{
    OBJECTREADER reader(pdf);
    std::optional<PDFRECT> media_box;
    std::list<unsigned> waiting{root};
    for (unsigned visited = 0; visited < most_page_tree_objects && !waiting.empty(); ++visited) {
        const std::optional<std::string> node = reader.content(waiting.front());
        if (!node) return {};
        waiting.pop_front();
        const auto box = [&](const char* key) {
            return KX_pdfParseRect(reader.resolvedValue(*node, key).c_str(), nullptr);
        };
        if (const auto crop_box = box("/CropBox")) return {.box = crop_box};
        if (!media_box) media_box = box("/MediaBox");

        std::list<unsigned> kids;
        KX_pdfParseObjectArray(reader.resolvedValue(*node, "/Kids"), kids);
        waiting.splice(order == ORDER::DEPTH_FIRST ? waiting.begin() : waiting.end(), kids);
        if (waiting.size() > most_page_tree_objects) waiting.resize(most_page_tree_objects);
    }
    return {.box = media_box, .gave_up = !waiting.empty()};
}

}  // namespace

std::unique_ptr<KXMEMBUF> KX_pdfRootObjectf(const PDFFILE* pdf)
{
    return pdf && pdf->catalogue ? KX_pdfReadObject(pdf, pdf->catalogue) : nullptr;
}

std::unique_ptr<KXMEMBUF> KX_pdfInfoObjectf(const PDFFILE* pdf)
{
    return pdf && pdf->information ? KX_pdfReadObject(pdf, pdf->information) : nullptr;
}

std::unique_ptr<KXMEMBUF> KX_pdfMetadataObjectf(const PDFFILE* pdf)
{
    const unsigned number = metadataNumber(pdf);
    return number ? KX_pdfReadObject(pdf, number) : nullptr;
}

std::unique_ptr<KXMEMBUF> KX_pdfXMPObjectf(const PDFFILE* pdf)
{
    const unsigned number = metadataNumber(pdf);
    return number ? KX_pdfReadObjectStream(pdf, number, "Metadata", "XML") : nullptr;
}

int KX_pdfHasValidOutputIntentsf(const PDFFILE* pdf)
{
    const std::string catalogue = catalogueOf(pdf);
    return catalogue.find("/OutputIntents") != catalogue.npos && catalogue.find("/DestOutputProfile") != catalogue.npos;
}

std::vector<KXCOMBOCOLOUR> KX_pdfSpectralDataf(const PDFFILE* pdf)
{
    const std::string dictionary = spectralDataOf(catalogueOf(pdf));
    if (!dictionary.starts_with("<<")) return {};
    OBJECTREADER reader(*pdf);
    std::vector<KXCOMBOCOLOUR> colours;
    for (std::string_view entries = std::string_view(dictionary).substr(2); !entries.empty();) {
        const std::string ink = takeObject(entries);
        const unsigned number = referenceOf(takeValue(entries));
        if (!ink.starts_with('/') || number == 0) continue;
        if (const auto cxf = reader.stream(number, nullptr, nullptr))
            std::ranges::move(importCXF(cxf->c_str()), std::back_inserter(colours));
    }
    return colours;
}

std::optional<PDFRECT> KX_pdfCropBoxf(const PDFFILE* pdf)
{
    const unsigned root = referenceOf(valueOf(catalogueOf(pdf), "/Pages"));
    if (root == 0) return std::nullopt;
    const BOXSEARCH across = searchForBox(*pdf, root, ORDER::BREADTH_FIRST);
    // The tree of a long document has so many inner nodes that the search ends before it meets a page.
    return across.gave_up && !across.box ? searchForBox(*pdf, root, ORDER::DEPTH_FIRST).box : across.box;
}

int KX_pdfGetJobInfo(KXJOB* job)
{
    if (!job || job->input_pages.empty()) return -1;
    const RIPJOBPAGE& page = job->input_pages.front();
    const std::vector<PAGEFILE>& files = page.received_files.empty() ? page.files : page.received_files;
    if (files.empty()) return -1;
    if (job->inputfilter_key.isSet()) return 0;
    if (files.front().path.empty()) return -1;
    const PDFOWNER pdf(KX_pdfOpen(files.front().path.c_str()));
    if (!pdf) return -1;

    if (const std::string title = titleOf(*pdf); !title.empty() && !isPlaceholder(title)) job->name = title;
    if (job->name.empty()) job->name = "Untitled";
    job->name = StripTrailingFileExtensions(job->name);
    return 0;
}

std::unique_ptr<KXMEMBUF> KX_pdfRootObject(const char* path) { return askFile(path, KX_pdfRootObjectf); }
std::unique_ptr<KXMEMBUF> KX_pdfInfoObject(const char* path) { return askFile(path, KX_pdfInfoObjectf); }
std::unique_ptr<KXMEMBUF> KX_pdfMetadataObject(const char* path) { return askFile(path, KX_pdfMetadataObjectf); }
std::unique_ptr<KXMEMBUF> KX_pdfXMPObject(const char* path) { return askFile(path, KX_pdfXMPObjectf); }
int KX_pdfHasValidOutputIntents(const char* path) { return askFile(path, KX_pdfHasValidOutputIntentsf); }
std::vector<KXCOMBOCOLOUR> KX_pdfSpectralData(const char* path) { return askFile(path, KX_pdfSpectralDataf); }
std::optional<PDFRECT> KX_pdfCropBox(const char* path) { return askFile(path, KX_pdfCropBoxf); }
