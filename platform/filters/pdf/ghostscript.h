#pragma once
// Pages drawn by a Ghostscript process of its own, line by line through a pipe.
// One process draws all pages of a kind: with or without plates for spot colours, in inks or in light.

#include "black_on_black.h"
#include "command.h"
#include "light_to_inks.h"
#include "messages.h"

#include "kxlib/colour/colours.h"
#include "kxlib/raster/scanlinebuf.h"

#include <chrono>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct DRAWNPAGE {
    unsigned number = 0, width = 0, height = 0, copies = 1;
    bool rgb = false;
    std::vector<CMYKCOLOUR> spots;  // their plates follow C, M, Y, K
};

class GHOSTSCRIPT {
public:
    static std::unique_ptr<GHOSTSCRIPT> start(const DRAWING& drawing, const ABORTFLAG* abort);  // null after logging
    GHOSTSCRIPT(const DRAWING& drawing, const ABORTFLAG* abort) : drawing_(drawing), abort_(abort) {}  // for `start`

    // Waits for the next page's size. 0 a page, -1 a failure, logged with Ghostscript's own words, 1 no further one.
    // When pages are left of those that were asked for by their numbers, a new process may draw them.
    int nextPage(DRAWNPAGE& page);
    int readLine(const SCANLINEBUF& to);  // the lines one after the other

private:
    // The next bytes from the pipe, valid until the next call; null if they don't come.
    const std::uint8_t* need(std::size_t bytes);
    void take(std::size_t bytes) { begin_ += bytes; }
    bool waitFor(std::span<pollfd> pipes);  // false: stopped, or the page has taken too long
    bool drawAsAWhole();                    // after a crash; true: `other_` goes on from here
    std::size_t bytesOfLine() const { return std::size_t{width_} * planes_ * (to_inks_ ? 8 : drawing_.bits) / 8; }
    bool skipLines(unsigned until_left);
    bool handOver();  // true: `other_` draws this page, and those that share its trouble
    int finish();     // before its last page: 1; 0 when `other_` draws the next one, and -1 when nobody can
    int readHead(DRAWNPAGE& page);
    int fail(unsigned page, const char* what);  // both log and give -1
    int pageFailed();
    bool readTextLine(std::string& line);
    int readPamHead(DRAWNPAGE& page);
    int readPpmHead(DRAWNPAGE& page);
    int readPsdHead(DRAWNPAGE& page);
    int readPlainHead(DRAWNPAGE& page);

    const DRAWING drawing_;
    const ABORTFLAG* const abort_;
    std::unique_ptr<KXCHILD> child_;
    MESSAGES messages_{drawing_};
    std::unique_ptr<LIGHTTOINKS> to_inks_;        // for pages that blend light
    std::optional<BLACKONBLACK> black_on_black_;  // for pages in the inks of a press
    std::unique_ptr<GHOSTSCRIPT> other_;          // draws in another way what this process can't
    std::vector<std::uint8_t> buffer_ = std::vector<std::uint8_t>(1 << 20);
    std::size_t begin_ = 0, end_ = 0;
    bool pipe_ended_ = false;
    unsigned page_ = drawing_.first - 1;  // that is being delivered
    unsigned width_ = 0, planes_ = 0, lines_left_ = 0;
    std::chrono::milliseconds waited_{};  // for the page
};
