#pragma once
// The files that keep the papers of an HP printer. Printers of one model have papers of their own, and their addresses
// tell them apart.

#include <string>

namespace hp {

struct PAPERLIST {  // both paths are relative to the installation, and equal if the printer's address isn't known
    std::string of_printer;
    std::string of_model;  // the list of the printer of the model that has answered last

    // Whose papers count: the printer's own, or those of its model as long as it has listed none.
    std::string present() const;
    bool isOthers() const { return present() != of_printer; }

    int store(const std::string& papers) const;  // 0 or, after logging, -1
};

}  // namespace hp
