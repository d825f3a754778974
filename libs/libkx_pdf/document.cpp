/*
 * Opens a PDF after checking its first line and cross-references, then hands out its objects by
 * number. The three read functions end in one helper, which makes a new OBJECTREADER for each
 * call, so no reading state passes from one call to the next.
 */
#include "libs/libkx_pdf/document.h"

#include "kxlib/threads/guarded.h"
#include "libs/libkx_pdf/objects.h"
#include "libs/libkx_pdf/xref.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>

using namespace pdf;

namespace {

template <class Read> std::unique_ptr<KXMEMBUF> readIntoBuffer(const PDFFILE* pdf, const Read& read)
{
    if (!pdf) return nullptr;
    return guarded<std::unique_ptr<KXMEMBUF>>(nullptr, [&]() -> std::unique_ptr<KXMEMBUF> {
        OBJECTREADER reader(*pdf);
        const std::optional<std::string> data = read(reader);
        if (!data) return nullptr;
        auto buffer = std::make_unique<KXMEMBUF>();
        // The extra byte copies the string's NUL. Empty data thus gives a buffer of one byte,
        // which differs from the null of a failure.
        buffer->append(data->c_str(), data->size() + 1);
        return buffer;
    });
}

}  // namespace

PDFFILE* KX_pdfOpen(const char* path)
{
    if (!path) return nullptr;
    struct stat status;
    if (::stat(path, &status) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "%s does not exist or permission denied", path);
        return nullptr;
    }
    auto pdf = std::make_unique<PDFFILE>();
    pdf->path = path;
    pdf->size = status.st_size;
    pdf->file = UniqueFd(::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // a named pipe must not hold us
    if (!pdf->file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s for read", path);
        return nullptr;
    }
    SOURCE source(*pdf);
    // The signature must start at byte 0. A file with even one line before it is refused.
    if (!SCANNER(source, 0).line().starts_with("%PDF-")) {
        KXLOG(LOG_LEVEL_ERROR, "%s is not a PDF file", path);
        return nullptr;
    }
    if (!guarded(false, [&] { return readCrossReferences(*pdf); })) {
        KXLOG(LOG_LEVEL_ERROR, "Could not read xrefs table from %s", path);
        return nullptr;
    }
    return pdf.release();
}

void KX_pdfClose(PDFFILE* pdf) { delete pdf; }

const PDFXREF* KX_pdfObjectReference(const PDFFILE* pdf, unsigned number)
{
    if (!pdf) return nullptr;
    // The search relies on the ascending order of objects. It stops at the first number that isn't
    // smaller, so the equality test is needed: with entries 7, 10 and 11, asking for 8 lands on 10
    // and gives null.
    const auto entry = std::ranges::lower_bound(pdf->objects, number, {}, &PDFXREF::number);
    return entry != pdf->objects.end() && entry->number == number ? &*entry : nullptr;
}

std::unique_ptr<KXMEMBUF> KX_pdfReadObject(const PDFFILE* pdf, unsigned number)
{
    return readIntoBuffer(pdf, [&](OBJECTREADER& reader) { return reader.content(number); });
}

std::unique_ptr<KXMEMBUF> KX_pdfReadObjectStream(const PDFFILE* pdf, unsigned number, const char* type,
                                                 const char* subtype)
{
    return readIntoBuffer(pdf, [&](OBJECTREADER& reader) { return reader.stream(number, type, subtype); });
}

std::unique_ptr<KXMEMBUF> KX_pdfReadCompressedObject(const PDFFILE* pdf, const PDFXREF* entry)
{
    if (!entry) return nullptr;
    // The meaning of value depends on the kind. For an entry in use it is a file offset, which
    // must not be taken for an object number below.
    if (entry->kind != PDF_COMPRESSED) {
        KXLOG(LOG_LEVEL_ERROR, "object %u is not a compressed stream object", entry->number);
        return nullptr;
    }
    return KX_pdfReadObjectStream(pdf, static_cast<unsigned>(entry->value), "ObjStm", nullptr);
}
