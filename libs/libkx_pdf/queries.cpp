/*
 * Answers questions about a PDF by going from the number of its catalogue or information
 * dictionary to the objects behind it. Values travel as text: valueOf cuts one out of a
 * dictionary, referenceOf turns it into an object number, and 0 or an empty text stands for
 * "nothing" all the way, so a failed step needs no handling of its own. The functions whose names
 * end in f do the work, and askFile runs them for a path. Reads that go through the same
 * OBJECTREADER share one allowance, so a question about many objects keeps one reader for them.
 */
#include "libs/libkx_pdf/queries.h"

#include "kxlib/files/files.h"
#include "libs/libkx_pdf/cxf.h"
#include "libs/libkx_pdf/objects.h"
#include "libs/libkx_pdf/syntax.h"

#include <QRegularExpression>
#include <algorithm>
#include <ranges>
#include <strings.h>

using namespace pdf;

namespace {

constexpr unsigned most_page_tree_objects = 100;  // on the way to the first page

// The document lives only until ask returns, so an answer must not point into it. If the file
// can't be opened, ask gets null and gives its empty answer.
template <class Answer> Answer askFile(const char* path, Answer (*ask)(const PDFFILE*))
{
    const PDFOWNER pdf(KX_pdfOpen(path));
    return ask(pdf.get());
}

// The text is empty if there is no catalogue.
std::string catalogueOf(const PDFFILE* pdf)
{
    // The number 0 means that no catalogue was found.
    if (!pdf || pdf->catalogue == 0) return {};
    return OBJECTREADER(*pdf).content(pdf->catalogue).value_or("");
}

// Nothing is checked between the steps, since an empty catalogue gives an empty value, and that
// gives 0. A /Metadata that isn't a reference gives 0 too.
unsigned metadataNumber(const PDFFILE* pdf) { return referenceOf(valueOf(catalogueOf(pdf), "/Metadata")); }

// The key is looked for at any depth, since it belongs to an output intent.
std::string spectralDataOf(std::string_view catalogue)
{
    // Pieces are taken one by one without regard to nesting, and the first match wins. A string is
    // a single piece, so the same letters within a string don't match.
    while (!catalogue.empty())
        if (takePiece(catalogue) == "/SpectralData") return takeObject(catalogue);
    return {};
}

std::string titleOf(const PDFFILE& pdf)
{
    // The strings of an encrypted document are encrypted too, so its title would be noise.
    if (pdf.information == 0 || pdf.encrypted) return {};
    OBJECTREADER reader(pdf);
    const std::string token = reader.resolvedValue(reader.content(pdf.information).value_or(""), "/Title");
    // Only a literal or a hexadecimal string can be a title; null, a number or a name is refused.
    if (!token.starts_with('(') && !token.starts_with('<')) return {};
    std::string title = KX_pdfStringVal(token);
    // Without a zero byte, find gives npos, and the smaller value keeps the whole title.
    title.resize(std::min(title.size(), title.find('\0')));  // some producers write the end of their C string too
    // A run of control characters becomes one space: "Two\r\nlines\n" becomes "Two lines ", and
    // trimming takes off the last space.
    static const QRegularExpression control_characters("\\p{Cc}+");
    return QString::fromStdString(title).replace(control_characters, " ").trimmed().toStdString();
}

// Applications write these when the user gave no title.
bool isPlaceholder(const std::string& title)
{
    // Only the beginning is compared here, so "UNTITLED-3" counts. The other two must match as a
    // whole, so "Proof of purchase" stays a title.
    constexpr std::string_view untitled = "untitled";
    return ::strncasecmp(title.c_str(), untitled.data(), untitled.size()) == 0 ||
           ::strcasecmp(title.c_str(), "print") == 0 || ::strcasecmp(title.c_str(), "proof") == 0;
}

// The elements of an array. Each of them, and the array, may be an object of its own.
std::vector<std::string> resolvedElements(OBJECTREADER& reader, std::string_view dictionary, const char* key)
{
    std::vector<std::string> resolved;
    // The elements are a view into this text, so it must outlive the loop.
    const std::string array = reader.resolvedValue(dictionary, key);
    // A value that is no array has no elements. The closing bracket leaves one last, empty
    // element, which callers must take as nothing.
    for (std::string_view elements = elementsOf(array); !elements.empty();) {
        const std::string element = takeValue(elements);
        const unsigned number = referenceOf(element);
        // An object that can't be read still keeps its place, as an empty text.
        resolved.push_back(number ? reader.content(number).value_or("") : element);
    }
    return resolved;
}

// The array is written anew with plain numbers, since each may be a reference: "[0 0 7 0 R 8.5]"
// becomes "[0 0 300.5 8.5" if object 7 is 300.5. A missing key leaves just "[", and firstPageBox
// counts on getting no rectangle for that.
std::optional<PDFRECT> boxOf(OBJECTREADER& reader, std::string_view page, const char* key)
{
    std::string numbers = "[";
    for (const std::string& number : resolvedElements(reader, page, key)) numbers += number + ' ';
    return KX_pdfParseRect(numbers.c_str(), nullptr);
}

// The boxes that a page has, or that it inherits.
struct PAGENODE {
    unsigned number = 0;
    // Until the node itself has been read, these are the boxes of its ancestors.
    std::optional<PDFRECT> crop_box, media_box;
};

// A PDF rectangle may name any two opposite corners. The comparisons in visibleBox need the lower
// left one first.
PDFRECT ordered(const PDFRECT& box)
{
    return {std::min(box.x1, box.x2), std::min(box.y1, box.y2), std::max(box.x1, box.x2), std::max(box.y1, box.y2)};
}

// A crop box counts only as far as it lies within the media box.
std::optional<PDFRECT> visibleBox(const PAGENODE& page)
{
    if (!page.crop_box || !page.media_box) return page.crop_box ? page.crop_box : page.media_box;
    const PDFRECT crop = ordered(*page.crop_box), media = ordered(*page.media_box);
    // A crop box of -9 0 700 60.5 in a media box of 0 0 612 792 leaves 0 0 612 60.5.
    const PDFRECT visible{std::max(crop.x1, media.x1), std::max(crop.y1, media.y1), std::min(crop.x2, media.x2),
                          std::min(crop.y2, media.y2)};
    // Boxes that don't overlap leave nothing to see, so the media box is the answer then.
    return visible.x1 < visible.x2 && visible.y1 < visible.y2 ? visible : media;
}

// This walks the tree depth first, with the list as a stack. The first node without /Kids is the
// first page and ends the walk, even if it has no box.
std::optional<PDFRECT> firstPageBox(const PDFFILE& pdf, unsigned root)
{
    OBJECTREADER reader(pdf);
    std::list<PAGENODE> waiting{{root}};
    // Nodes that can't be read count as well, so a tree that loops back to itself comes to an end.
    for (unsigned visited = 0; visited < most_page_tree_objects && !waiting.empty(); ++visited) {
        PAGENODE node = waiting.front();
        waiting.pop_front();
        const std::optional<std::string> text = reader.content(node.number);
        if (!text || !text->starts_with("<<")) continue;  // A page that was deleted may still be listed.
        // The node's own box replaces the inherited one; otherwise that stays and goes on to the
        // kids.
        if (const auto own = boxOf(reader, *text, "/CropBox")) node.crop_box = own;
        if (const auto own = boxOf(reader, *text, "/MediaBox")) node.media_box = own;
        const std::string kids = reader.resolvedValue(*text, "/Kids");
        if (kids.empty()) return visibleBox(node);

        std::list<unsigned> numbers;
        KX_pdfParseObjectArray(kids, numbers);
        // Later kids couldn't be reached before the limit on visits anyway, so a node of 10,000
        // pages needn't fill the list.
        if (numbers.size() > most_page_tree_objects) numbers.resize(most_page_tree_objects);
        // Pushing to the front in reverse leaves the first kid foremost: for kids 5 and 6, 6 goes
        // in first and then 5 before it.
        for (const unsigned number : numbers | std::views::reverse)
            waiting.push_front({number, node.crop_box, node.media_box});
    }
    return std::nullopt;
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
    if (catalogue.empty()) return 0;
    // A catalogue that isn't empty proves that pdf isn't null.
    OBJECTREADER reader(*pdf);
    return std::ranges::any_of(resolvedElements(reader, catalogue, "/OutputIntents"), [](const std::string& intent) {
        // Only the reference counts. The profile isn't read, and null or a direct value gives 0.
        return referenceOf(valueOf(intent, "/DestOutputProfile")) != 0;
    });
}

std::vector<KXCOMBOCOLOUR> KX_pdfSpectralDataf(const PDFFILE* pdf)
{
    const std::string catalogue = catalogueOf(pdf);
    if (catalogue.empty()) return {};
    OBJECTREADER reader(*pdf);
    // This also finds a dictionary in an intent that is written within the catalogue. Intents that
    // are objects of their own are fetched only if it finds nothing.
    std::string dictionary = spectralDataOf(catalogue);
    if (dictionary.empty())
        for (const std::string& intent : resolvedElements(reader, catalogue, "/OutputIntents"))
            if (dictionary.empty()) dictionary = spectralDataOf(intent);
    if (!dictionary.starts_with("<<")) return {};
    std::vector<KXCOMBOCOLOUR> colours;
    // Names of inks and references to streams alternate behind the "<<". For "<</B 3 0 R/A 2 0
    // R>>", object 3 is read before object 2, and the colours keep that order. The final ">>"
    // gives an empty name and is skipped.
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
    // A root that isn't 0 proves that pdf isn't null.
    return root ? firstPageBox(*pdf, root) : std::nullopt;
}

int KX_pdfGetJobInfo(KXJOB* job)
{
    if (!job || job->input_pages.empty()) return -1;
    const RIPJOBPAGE& page = job->input_pages.front();
    // Received files go before the others.
    const std::vector<PAGEFILE>& files = page.received_files.empty() ? page.files : page.received_files;
    if (files.empty()) return -1;
    // This stands behind the checks for a file and before the opening: a job with a filter still
    // fails without files, but its PDF is never opened.
    if (job->inputfilter_key.isSet()) return 0;
    if (files.front().path.empty()) return -1;
    const PDFOWNER pdf(KX_pdfOpen(files.front().path.c_str()));
    if (!pdf) return -1;

    if (const std::string title = titleOf(*pdf); !title.empty() && !isPlaceholder(title)) job->name = title;
    if (job->name.empty()) job->name = "Untitled";
    // This comes last, so that it works on a title as well as on the old name: "Poster.indd"
    // becomes "Poster".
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
