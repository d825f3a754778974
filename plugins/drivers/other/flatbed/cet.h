/*
 * Completes the description of a CET series at compile time, so that a series gives only its name,
 * resolutions, inks and magic word.
 */
#pragma once
// What CET's two series have in common.

#include "plugins/drivers/other/flatbed/model.h"

namespace flatbed {

// The series comes by value and is changed after the caller has filled it in, so what is set here
// wins over the same field in the caller's braces.
constexpr MODEL cetPrinter(MODEL series)
{
    series.family = "cet";
    series.version = "1.02";
    series.extension = ".prn";
    // PRINTER_CONFIG::inks() answers an unknown ink type with row 0, so the ink tables of both
    // series have to begin with plain CMYK.
    series.unknown_ink_type_is_cmyk = true;
    series.first_inks = CMYK;
    series.variable_dot_option = true;
    series.preview = true;
    // These ten words follow the magic word, which makes eleven; zeros fill the other 20 of the
    // 31.
    series.header = [](const PAGE& page) -> HEADER {
        return {page.x_dpi, page.y_dpi, page.record_bytes, page.height, page.width, 0, 0, 0, page.planes, page.bits};
    };
    series.header_words = 31;
    return series;
}

}  // namespace flatbed
