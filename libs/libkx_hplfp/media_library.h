#pragma once
// The papers that a printer knows, and their contone print modes. A copy of its list is kept, so that options can be
// edited while the printer is off. Addresses are given as the names of files; that of an unknown printer is empty.

#include "kxlib/usergui/papers.h"
#include "kxlib/xml/xml.h"
#include "libs/hp_common/paper_list.h"

#include <map>
#include <string>
#include <vector>

namespace hplfp {

// Its paths are empty if the model can't be the name of a directory.
hp::PAPERLIST papersOf(const std::string& model, const std::string& address);

// The missing element comes back for a printer that hasn't been seen yet and, after logging, for an unreadable file.
XMLELEMENT openMedialibrary(const std::string& model, const std::string& address);

// Keeps the list for the printer and for its model. Readers see the old file or the whole new one. A document without a
// paper is refused. The result is 0 or, after logging, -1.
int saveMedialibrary(const XMLELEMENT& document, const std::string& model, const std::string& address);

// A print mode as users see it, for example " 600x1200dpi   6 Pass Best". Names sort by resolution and passes. The long
// form also tells modes apart that differ in colour or in being borderless.
std::string printmodeString(const XMLELEMENT& printmode, bool long_form);

// Papers are named in US English. One without an id, such a name or contone print modes isn't offered.
class MEDIALIBRARY {
public:
    explicit MEDIALIBRARY(XMLELEMENT document);
    MEDIALIBRARY(const MEDIALIBRARY&) = delete;

    bool exists() const { return bool(document_); }
    std::vector<LISTEDPAPER> supportedMedia() const;              // sorted by name
    std::string mediaIDFromName(const std::string& paper) const;  // empty if the paper is unknown

    // The short names of the paper's colour print modes, sorted.
    std::vector<std::string> availablePrintmodes(const std::string& paper) const;

    // The print mode with that short name, or null. Of two that differ only in being borderless, `borderless` chooses.
    const XMLELEMENT* getPrintmode(const std::string& paper, const std::string& name, bool borderless = false) const;

    // A library of just that paper with just that print mode, as a document; empty if there is no such print mode.
    std::string getPrintmodeXML(const std::string& paper, const std::string& name, bool borderless = false) const;

private:
    std::map<std::string, const XMLELEMENT*> printmodes(const std::string& paper, bool long_form) const;

    XMLELEMENT document_;
    std::map<std::string, const XMLELEMENT*> media_;  // by name
};

}  // namespace hplfp
