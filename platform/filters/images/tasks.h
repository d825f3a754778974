#pragma once
// What images.decode does with a file. The words of the task follow its name. Non-zero: it has failed and said why.

#include "output.h"

#include <iosfwd>
#include <string>
#include <vector>

int decodePictures(std::istream& words, const std::string& path, OUTPUT&);  // job type, first page, last one or 0
int decodeLogo(std::istream& words, const std::string& path, OUTPUT&);
int tryProfile(std::istream& words, const std::string& path, OUTPUT&);  // its answer is that of isUsableProfile

// A profile may open and lack the tables that say what its colours are. All that the server does with one is tried,
// too: what ends this process would end the server.
bool isUsableProfile(const std::vector<unsigned char>& profile);
