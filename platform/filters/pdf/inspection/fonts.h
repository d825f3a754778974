#pragma once
// Which fonts no other can replace, and what Japanese text lacks.

#include "walk.h"

#include <set>

// The data of an embedded font, or of the one within a composite font. Null: it isn't embedded.
QPDFObjectHandle embeddedDataOf(QPDFObjectHandle font);

class FONTFINDER final : public FINDER {
public:
    USES drawing(QPDFObjectHandle, QPDFObjectHandle) override;
    USES font(const std::string& name, QPDFObjectHandle) override;
    bool change() override;

    // Composite fonts, by their own names. In any other font, text that is seen would be random signs.
    std::set<std::string> irreplaceable();
    bool lacksGothic() const { return lacks_gothic_ && !lacks_mincho_; }

    // Fonts whose characters have other numbers than in ordinary ones, by their own names and by those that pages call
    // them: composite ones, and embedded parts of others.
    std::set<std::string> with_own_numbers;

private:
    bool showsMissing();

    struct TEXT {
        QPDFObjectHandle streams, resources;
    };
    std::vector<TEXT> texts_;
    std::vector<QPDFObjectHandle> replaced_;  // ordinary fonts that aren't embedded
    std::set<std::string> irreplaceable_;
    std::set<std::string> not_embedded_;                // of those
    bool lacks_gothic_ = false, lacks_mincho_ = false;  // Japanese fonts without and with serifs aren't embedded
};
