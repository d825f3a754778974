#pragma once
// What images.decode does with a file. The words of the task follow its name. Non-zero: it has failed and said why.

#include "output.h"

#include <iosfwd>

int decodePictures(std::istream& words, const std::string& path, OUTPUT&);  // job type, first page, last one or 0
int decodeLogo(std::istream& words, const std::string& path, OUTPUT&);
