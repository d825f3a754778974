#pragma once
// What a drawing names of its resources, which may list more, and whether it sets CMYK colours itself.
// Black ink alone isn't one: it stays what it is among colours of light, too.

#define POINTERHOLDER_TRANSITION 4
#include <qpdf/QPDFObjectHandle.hh>

#include <set>
#include <string>

struct CONTENTS {
    std::set<std::string> names;  // with their slashes; also those of marks and properties
    bool sets_cmyk = false;
};

// One stream, or several that belong together. What is damaged is read as far as it goes.
CONTENTS contentsOf(QPDFObjectHandle streams);
