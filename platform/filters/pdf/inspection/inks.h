#pragma once
// Which colours of a document are inks that get plates of their own.

#include "walk.h"

#include <set>

// Each one, for films with register marks on all of them; those that stand alone, and what is mixed with an ink of the
// printer; or the printer's inks alone.
enum class PLATES { ALL, FILMS, SPOTS, PRINTER_INKS };

struct LAB {
    double L = 0, a = 0, b = 0;
    bool operator==(const LAB&) const = default;
};

std::string withoutCase(std::string name);
// What alike names of inks have in common, written in any case and in UTF-8 or Latin-1.
std::string inkKey(std::string name);

class INKFINDER final : public FINDER {
public:
    // printer_inks: the inkKey of each. in_light: nothing is drawn with inks.
    INKFINDER(PLATES plates, std::set<std::string> printer_inks, bool in_light)
        : plates_(plates), printer_inks_(std::move(printer_inks)), in_light_(in_light)
    {
    }
    USES colourSpace(SPACEPLACE) override;
    bool change() override;

    std::map<std::string, LAB> spots;  // that can have plates; all 0: the document doesn't give it in L*a*b*

private:
    const PLATES plates_;
    const std::set<std::string> printer_inks_;
    const bool in_light_;
    std::vector<QPDFObjectHandle> mixtures_;
};
