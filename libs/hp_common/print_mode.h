#pragma once
// What print modes have in common, whichever kit describes them.

#include <string>
#include <string_view>

namespace hp {

// The decimal number that a kit's document has in a text; 0 if the text is anything else.
double number(const std::string& text);

struct RESOLUTION {
    double x = 0, y = 0;  // dpi
    bool operator==(const RESOLUTION&) const = default;
};

// Logs that a page doesn't suit the print mode, which may have taken the place of another since the page was drawn.
void refuseResolution(RESOLUTION page, RESOLUTION mode);

// The name of a print mode, put together part by part: "600x1200dpi 6 Pass Best". An empty part adds nothing.
class MODENAME {
public:
    // With `sorted`, numbers are right-aligned, so that the order of the names is that of the numbers.
    explicit MODENAME(bool sorted) : sorted_(sorted) {}

    void resolution(std::string_view horizontal, std::string_view vertical);
    void passes(std::string_view count);
    // Adds the caption and the value, which in sorted names fills `width` characters at least.
    void word(std::string_view value, std::string_view caption = {}, std::size_t width = 0);

    const std::string& text() const { return text_; }

private:
    void align(std::string_view value, std::size_t width);

    bool sorted_;
    std::string text_;
};

}  // namespace hp
