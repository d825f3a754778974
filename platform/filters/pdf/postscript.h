#pragma once
// What the first bytes of a document and the comments of PostScript tell about it.

#include <string>

unsigned typeOfFile(const std::string& path);  // a JOBTYPE; the first bytes may be job commands of a printer port

// Ghostscript looks for the size of an EPS picture only in comments that begin with the first byte, and fails when they
// say that it stands in the last ones. For such a file this writes a copy with the size in its place.
void writeSizeInFront(const std::string& path, const std::string& copy);

double widthInComments(const std::string& path);  // inches; 0 if there is none

// The number of pages that a file without its end has begun or announced; 0 if it has its end. Some programs leave out
// the last comment, so the file may be whole if as many pages come.
unsigned pagesOfCutFile(const std::string& path);

// Whether a page comes even if the file ends in the middle of it. Print clients with CUPS make such files.
bool showsCutPages(const std::string& path);
