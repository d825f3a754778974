#pragma once
// Reading parts of an open PDF file.

#include "libs/libkx_pdf/document.h"

#include <optional>
#include <string_view>

namespace pdf {

// This is the most that so many bytes of a file may grow to. Metadata and colour data stay far below it.
constexpr std::uint64_t allowedGrowth(std::uint64_t bytes) { return (4 << 20) + 32 * bytes; }

// The file as one operation sees it. All that the operation reads and inflates comes out of one allowance, so a file
// can't have the same bytes worked through again and again.
class SOURCE {
public:
    explicit SOURCE(const PDFFILE& pdf) : pdf_(pdf), allowance_(allowedGrowth(pdf.size)) {}

    std::uint64_t size() const { return pdf_.size; }
    // This appends the bytes at the offset. It appends nothing and answers false unless all of them can be read.
    bool read(std::uint64_t offset, std::uint64_t count, std::string& to);
    // The answer is false, now and from now on, if the allowance doesn't cover the bytes.
    bool spend(std::uint64_t bytes);
    bool exhausted() const { return allowance_ == 0; }

private:
    const PDFFILE& pdf_;
    std::uint64_t allowance_;
};

// An object without its "1 0 obj" and "endobj".
struct OBJECT {
    std::string text;                          // the dictionary, if it is a stream
    std::optional<std::uint64_t> data_offset;  // only a stream has one
};

// This appends a piece (syntax.h) to an object's text, where a line end is a space and a comment is nothing.
void appendPiece(std::string& text, std::string_view piece);

// A position that moves forward through the file. A view that it returns is valid until its next call.
class SCANNER {
public:
    SCANNER(SOURCE& source, std::uint64_t offset) : source_(source), start_(offset) {}

    std::uint64_t offset() const { return start_ + used_; }
    // The result is the next line that isn't empty, without its end and of 1023 bytes at most; it is empty at the end.
    std::string_view line();
    // The result is the next piece that is no gap; it is empty at the end.
    std::string_view word();
    // This reads "1 0 obj", and answers false if something else stands here.
    bool objectHeader();
    // This reads up to "endobj" or "stream". There is no object if the file ends first.
    std::optional<OBJECT> objectBody();
    // The result is the dictionary that stands here, if it is complete.
    std::optional<std::string> dictionary();

private:
    std::string_view unread() const { return std::string_view(buffer_).substr(used_); }
    std::string_view piece();
    bool readMore();

    SOURCE& source_;
    std::uint64_t start_;  // the offset of the buffer in the file
    std::string buffer_;
    std::size_t used_ = 0;
};

}  // namespace pdf
