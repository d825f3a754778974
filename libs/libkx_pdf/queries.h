#pragma once
// Questions about a PDF. Each has a form for an open document, whose name ends in f, and one that opens a path.
// A null document, or one without a readable catalogue, gives the empty answer. Buffers are those of document.h.

#include "kxlib/colour/colours.h"
#include "kxlib/items/job.h"
#include "libs/libkx_pdf/document.h"
#include "libs/libkx_pdf/tokens.h"

extern "C" {
// These give the text of the catalogue and of the document information dictionary.
std::unique_ptr<KXMEMBUF> KX_pdfRootObjectf(const PDFFILE* pdf);
std::unique_ptr<KXMEMBUF> KX_pdfRootObject(const char* path);
std::unique_ptr<KXMEMBUF> KX_pdfInfoObjectf(const PDFFILE* pdf);
std::unique_ptr<KXMEMBUF> KX_pdfInfoObject(const char* path);

// These give whatever object the catalogue's /Metadata names.
std::unique_ptr<KXMEMBUF> KX_pdfMetadataObjectf(const PDFFILE* pdf);
std::unique_ptr<KXMEMBUF> KX_pdfMetadataObject(const char* path);
// These give it only if it is a metadata stream of XML.
std::unique_ptr<KXMEMBUF> KX_pdfXMPObjectf(const PDFFILE* pdf);
std::unique_ptr<KXMEMBUF> KX_pdfXMPObject(const char* path);

// The answer is 1 if one of the catalogue's output intents has a profile, else 0.
int KX_pdfHasValidOutputIntentsf(const PDFFILE* pdf);
int KX_pdfHasValidOutputIntents(const char* path);

// The result is the first page's crop box, or else its media box. A page may inherit either.
std::optional<PDFRECT> KX_pdfCropBoxf(const PDFFILE* pdf);
std::optional<PDFRECT> KX_pdfCropBox(const char* path);

// This names the job after the title of its PDF, unless that is encrypted or a placeholder such as "Untitled-3", and
// takes the file extension off the name. A job that names its input filter stays as it is. The answer is -1 if there is
// no PDF, else 0.
int KX_pdfGetJobInfo(KXJOB* job);

// The result is the colours of all CxF streams in a /SpectralData dictionary that the catalogue or an output intent
// holds.
std::vector<KXCOMBOCOLOUR> KX_pdfSpectralDataf(const PDFFILE* pdf);
}
std::vector<KXCOMBOCOLOUR> KX_pdfSpectralData(const char* path);
