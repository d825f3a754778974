#include "libs/hp_common/print_mode.h"

#include "kxlib/log/log.h"

#include <QByteArray>
#include <cmath>

namespace hp {

double number(const std::string& text)
{
    const double value = QByteArray::fromStdString(text).trimmed().toDouble();
    return std::isfinite(value) ? value : 0;
}

void refuseResolution(RESOLUTION page, RESOLUTION mode)
{
    KXLOG(LOG_LEVEL_ERROR,
          "The page was drawn at %g x %g dpi, but the printer's print mode has %g x %g now: print the document anew",
          page.x, page.y, mode.x, mode.y);
}

void MODENAME::align(std::string_view value, std::size_t width)
{
    if (sorted_ && value.size() < width) text_.append(width - value.size(), ' ');
    text_ += value;
}

void MODENAME::resolution(std::string_view horizontal, std::string_view vertical)
{
    constexpr std::size_t digits = 4;
    if (horizontal.empty() && vertical.empty()) return;
    if (!horizontal.empty()) align(horizontal, digits);
    if (!horizontal.empty() && !vertical.empty()) text_ += 'x';
    if (!vertical.empty()) align(vertical, digits);
    text_ += "dpi";
}

void MODENAME::passes(std::string_view count)
{
    constexpr std::size_t digits = 3;
    if (count.empty()) return;
    word(count, {}, digits);
    text_ += " Pass";
}

void MODENAME::word(std::string_view value, std::string_view caption, std::size_t width)
{
    if (value.empty()) return;
    if (!text_.empty()) text_ += ' ';
    text_ += caption;
    align(value, width);
}

}  // namespace hp
