/*
 * Splits the unpacked bytes of a drawing into words, without parsing its objects. Each word goes
 * through endWord(), which keeps names and watches the numbers before k and K. A word may span two
 * calls of write(), so it is held until a delimiter or finish() ends it.
 */
#include "contents.h"

#include "walk.h"

#include <charconv>
#include <cstring>
#include <qpdf/Pipeline.hh>
#include <vector>

namespace {

constexpr std::size_t LONGEST_NAME = 127;  // bytes, by the format's rules

// "#20" is a blank.
std::string withoutEscapes(std::string name)
{
    // The search goes on behind the decoded character, so "#2341" gives "#41" and not "A".
    for (std::size_t at = name.find('#'); at != name.npos && at + 2 < name.size(); at = name.find('#', at + 1)) {
        unsigned character = 0;
        if (std::from_chars(&name[at + 1], &name[at + 3], character, 16).ptr != &name[at + 3]) continue;
        name.replace(at, 3, 1, char(character));
    }
    return name;
}

class READER : public Pipeline {
public:
    explicit READER(CONTENTS& contents) : Pipeline("contents", nullptr), contents_(contents) {}
    void write(const unsigned char* data, std::size_t size) override
    {
        for (std::size_t i = 0; i < size; ++i) {
            const char c = char(data[i]);
            const bool blank = std::memchr(" \t\r\n\f\0", c, 6), ends = blank || std::strchr("/[]<>()%{}", c);
            if (ends) endWord();
            // A slash ends one word and begins the next, so "/A/B" gives two names.
            if (c == '/' || (!ends && word_.size() <= LONGEST_NAME)) word_ += c;
        }
    }
    void finish() override { endWord(); }

private:
    void endWord()
    {
        if (word_.empty()) return;
        if (word_[0] == '/') contents_.names.insert(withoutEscapes(word_));
        constexpr unsigned cyan_magenta_yellow = 0b1110;  // of the four numbers
        // This must come before numbers_ is updated, as the operator itself clears it. "0 0 0 1 k"
        // leaves 0b0001, black alone; "0 0.2 0 0 k" leaves 0b0100, which counts.
        if (word_ == "k" || word_ == "K") contents_.sets_cmyk |= (numbers_ & cyan_magenta_yellow) != 0;
        const bool is_number = std::strchr("0123456789.-+", word_[0]);
        numbers_ = is_number ? numbers_ << 1 | (word_.find_first_of("123456789") != word_.npos) : 0;
        word_.clear();
    }

    CONTENTS& contents_;
    std::string word_;
    unsigned numbers_ = 0;  // just before: a bit for each, set where it isn't 0
};

}  // namespace

CONTENTS contentsOf(QPDFObjectHandle streams)
{
    CONTENTS contents;
    READER reader(contents);
    for (QPDFObjectHandle stream : partsOf(streams))
        if (stream.isStream()) stream.pipeStreamData(&reader, 0, qpdf_dl_generalized, true);
    return contents;
}
