#pragma once
// Which composite fonts no other can replace, and what Japanese text lacks.

#include "walk.h"

#include <set>

class FONTFINDER final : public FINDER {
public:
    USES drawing(QPDFObjectHandle) override;
    USES font(const std::string& name, QPDFObjectHandle) override;

    // By their own names. In any other font, text that is seen would be random signs.
    std::set<std::string> irreplaceable();
    bool lacksGothic() const { return lacks_gothic_ && !lacks_mincho_; }

    std::set<std::string> composite;  // by their own names, and by those that pages call them

private:
    bool showsMissing();

    std::vector<QPDFObjectHandle> texts_;
    std::set<std::string> irreplaceable_;
    std::set<std::string> not_embedded_;                // of those
    std::set<std::string> called_;                      // the same, by the names that pages call them
    bool lacks_gothic_ = false, lacks_mincho_ = false;  // Japanese fonts without and with serifs aren't embedded
};
