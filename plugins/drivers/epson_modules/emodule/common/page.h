#pragma once
// Where a page lies on the paper.

#include "plugins/drivers/epson_modules/emodule/common/config.h"

#include "kxlib/plugins/output_driver.h"

#include <optional>

namespace emodule {

inline constexpr unsigned NO_SHEET = 0x100;

// Sizes are pixels of the rendered page.
struct PAGE {
    PRINTER_CONFIG config;
    bool rgb = true;    // or black; else CMYK
    bool srgb = false;  // the colours of an RGB page are sRGB, not those of the printer
    unsigned bits = 8;
    unsigned x_dpi = 0, y_dpi = 0;
    int paper_width = 0, paper_length = 0;
    int printable_width = 0, printable_length = 0;
    unsigned skipped = 0;  // empty lines at the head, which count in both lengths
    unsigned sheet_code = NO_SHEET;

    bool isBorderless() const { return config.source.margins.borderless; }
};

// There is none, after logging, when the printer can't take the page.
std::optional<PAGE> layOutPage(const MODEL& model, const OutputDriverObject& object);

// The printers' rules for the job record's bottom value.
unsigned bottomBy300Dpi(const PAGE& page);
unsigned bottomBy720Dpi(const PAGE& page);
unsigned bottomFixed(const PAGE& page);

}  // namespace emodule
