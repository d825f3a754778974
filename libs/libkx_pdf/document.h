#pragma once
// An open PDF file and its objects. Only the cross-reference sections and the objects that are asked for are read.
// There is no decryption, and /XRefStm of a hybrid file is not followed. Reading changes nothing in a PDFFILE.
//
// Files come from strangers: what one call reads and inflates is limited in proportion to the file (scanner.h).
// A failure gives null, and the log tells why. Returned data ends in a NUL byte, which counts in the buffer's size.

#include "kxlib/files/membuf.h"
#include "kxlib/files/unique_fd.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

enum PDFXREFKIND : char { PDF_IN_USE = 'n', PDF_FREE = 'f', PDF_COMPRESSED = 'c' };

struct PDFXREF {
    std::int64_t value = 0;  // in use: the offset; compressed: the object stream's number; free: the next free object
    unsigned number = 0;
    int generation = 0;  // compressed: the index in the object stream
    PDFXREFKIND kind = PDF_FREE;
};

struct PDFFILE {
    std::vector<PDFXREF> objects;  // ascending by number, the newest entry of each
    UniqueFd file;
    std::uint64_t size = 0;  // bytes
    std::string path;
    unsigned catalogue = 0;  // object number; 0 if there is none
    unsigned catalogue_generation = 0;
    unsigned information = 0;  // object number; 0 if there is none
    bool encrypted = false;    // its strings and streams are cipher text
};

extern "C" {
PDFFILE* KX_pdfOpen(const char* path);
void KX_pdfClose(PDFFILE* pdf);  // null is ignored

// The entry belongs to the PDFFILE.
const PDFXREF* KX_pdfObjectReference(const PDFFILE* pdf, unsigned number);
// The result is the decoded data of a stream, or the text of any other object: its lines, each followed by a space.
// Comments are dropped, and strings stay as they are written.
std::unique_ptr<KXMEMBUF> KX_pdfReadObject(const PDFFILE* pdf, unsigned number);
// The result is the decoded data of a stream. A type or subtype that isn't null must be the stream's; they have no '/'.
std::unique_ptr<KXMEMBUF> KX_pdfReadObjectStream(const PDFFILE* pdf, unsigned number, const char* type,
                                                 const char* subtype);
}
// The result is the whole decoded object stream that holds a compressed object.
std::unique_ptr<KXMEMBUF> KX_pdfReadCompressedObject(const PDFFILE* pdf, const PDFXREF* entry);

struct PDFCLOSER {
    void operator()(PDFFILE* pdf) const { KX_pdfClose(pdf); }
};
using PDFOWNER = std::unique_ptr<PDFFILE, PDFCLOSER>;
