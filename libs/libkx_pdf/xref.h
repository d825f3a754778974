#pragma once

#include "libs/libkx_pdf/document.h"

namespace pdf {

// This fills the object table and the numbers of catalogue and information from the file's cross-reference sections,
// tables and streams alike. The newest section that tells something wins. The answer is false after a logged failure.
bool readCrossReferences(PDFFILE& pdf);

}  // namespace pdf
