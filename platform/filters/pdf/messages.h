#pragma once
// What a Ghostscript process says while it draws, in the words of its version 10.0, and what that means for the pages.
// It is ahead of the lines: what it says belongs to the page that it has begun, and waits for that page.

#include "command.h"

#include <map>
#include <utility>

class MESSAGES {
public:
    static constexpr unsigned THE_END = ~0u;  // the page of what is logged only when the drawing ends

    explicit MESSAGES(const DRAWING& drawing) : drawing_(drawing) {}  // which must outlive it
    void read(int pipe);                                              // what has come; never waits
    bool ended() const { return ended_; }

    void log(unsigned page);     // up to that one
    void forget(unsigned page);  // up to that one: it is drawn anew
    bool failed(unsigned page) const { return failed_.contains(page); }
    bool failedAfter(unsigned page) const { return failed_.upper_bound(page) != failed_.end(); }
    bool isWhole(unsigned page) const { return !failed(page) && !lossy_.contains(page) && !losesFont(page); }
    bool usesSystemFonts(unsigned page) const { return page >= first_with_system_fonts_; }

    // Whether it can't read a font since that page or an earlier one: it tells so only once.
    bool losesFont(unsigned page) const { return page >= font_lost_; }
    void forgetLostFont() { font_lost_ = NO_PAGE; }

    // Once a number has come, Ghostscript repeats no page. The last one also holds where an EndPage of the document's
    // own keeps the next ones back.
    unsigned copies(unsigned page) const
    {
        return copies_.empty() ? 1 : copies_[std::min<std::size_t>(page, copies_.size()) - 1];
    }

    // Width and height of the next page, where its pixels come without them; 0: they haven't been said.
    std::pair<unsigned, unsigned> nextSize();

private:
    static constexpr unsigned NO_PAGE = ~0u;
    struct MESSAGE {
        unsigned page;
        int level;
        std::string text;
    };
    void understand(const std::string& line);
    bool understandFont(unsigned page, const std::string& line);  // false: it says nothing of any
    void takeFont(unsigned page, const std::string& taken, const std::string& wanted, bool composite);
    void complain(unsigned page, int level, const std::string& text);

    const DRAWING& drawing_;
    std::string unfinished_;
    bool ended_ = false, closing_ = false;
    unsigned begun_ = drawing_.first - 1, logged_ = begun_;
    unsigned first_with_system_fonts_ = NO_PAGE;  // draws with a font which the document doesn't hold
    unsigned font_lost_ = NO_PAGE;
    bool unreadable_font_ = false;  // the next one that is loaded takes the place of an embedded one
    std::vector<MESSAGE> messages_;
    std::map<std::pair<unsigned, std::string>, unsigned> missing_;  // characters, by page and font that lacks them
    std::set<unsigned> failed_, lossy_;                 // pages that can't be printed, and pages that lack something
    std::vector<std::pair<unsigned, unsigned>> sizes_;  // announced, not yet taken (16 bits without spots)
    std::vector<unsigned> copies_;                      // that PostScript asks for, from its first page on
};
