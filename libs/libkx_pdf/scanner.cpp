/*
 * Reads parts of a PDF through a buffer that slides forward over the file. SOURCE does the reads
 * and charges them to the operation's allowance. SCANNER fills its buffer by readMore, lets
 * takePiece (syntax.h) find where a piece ends, and builds words, objects and dictionaries from
 * pieces. Since readMore moves the buffer, a view from one call must be used or copied before the
 * next.
 */
#include "libs/libkx_pdf/scanner.h"

#include "kxlib/log/log.h"
#include "libs/libkx_pdf/syntax.h"

#include <algorithm>
#include <cerrno>

namespace pdf {
namespace {

constexpr std::size_t longest_line = 1023;
constexpr std::size_t longest_object = 16 << 20;  // an array of a million pages fits
constexpr std::size_t first_read = 1024, usual_read = 64 << 10;

bool isLineEnd(char c) { return c == '\r' || c == '\n'; }

}  // namespace

bool SOURCE::read(std::uint64_t offset, std::uint64_t count, std::string& to)
{
    // Subtracting avoids an overflow of offset + count, and needs the first check before it. The
    // allowance comes last, so a range outside the file costs nothing.
    if (offset > size() || count > size() - offset || !spend(count)) return false;
    const std::size_t before = to.size();
    to.resize(before + count);
    for (std::uint64_t done = 0; done < count;) {
        // One call may give fewer bytes than asked for, so it is repeated for the rest. A result
        // of 0 means that the file is now shorter than its recorded size.
        const ssize_t got = ::pread(pdf_.file.get(), to.data() + before + done, count - done, offset + done);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) {
            to.resize(before);
            return false;
        }
        done += got;
    }
    return true;
}

bool SOURCE::spend(std::uint64_t bytes)
{
    if (exhausted()) return false;
    allowance_ -= std::min(bytes, allowance_);
    // The log gets this once per source, since later calls end at the first line.
    if (exhausted()) KXLOG(LOG_LEVEL_ERROR, "%s unfolds to far more data than its size explains", pdf_.path.c_str());
    return !exhausted();
}

void appendPiece(std::string& text, std::string_view piece)
{
    if (!isGap(piece)) {
        // White space at the beginning of the text is dropped, and a zero byte becomes a space. A
        // run of line ends such as "\r\n" gives one space.
        text += piece;
    } else if (!text.empty() && !piece.starts_with('%')) {
        for (std::size_t i = 0; i < piece.size(); ++i) {
            if (!isLineEnd(piece[i])) text += piece[i] ? piece[i] : ' ';
            else if (i == 0 || !isLineEnd(piece[i - 1])) text += ' ';
        }
    }
}

// Reads grow as the scanner goes on, so a small object costs little and a long piece is scanned only a few times.
bool SCANNER::readMore()
{
    const std::uint64_t end = start_ + buffer_.size();
    if (end >= source_.size() || unread().size() > longest_object) return false;
    // The first read is of 1024 bytes, and later ones double up to 64 KiB. If more than that is
    // still unread because one piece is so long, the read is as long as that piece, so the buffer
    // doubles.
    const std::size_t wanted = std::max(std::clamp(2 * buffer_.size(), first_read, usual_read), unread().size());
    buffer_.erase(0, used_);
    // The start moves on by what was erased, so offset() stays the same.
    start_ += std::exchange(used_, 0);
    return source_.read(end, std::min<std::uint64_t>(wanted, source_.size() - end), buffer_);
}

std::string_view SCANNER::line()
{
    while ((!unread().empty() || readMore()) && isLineEnd(buffer_[used_])) ++used_;
    // One read is enough, since it brings at least 1024 bytes or all that is left.
    if (unread().size() < longest_line) readMore();
    const std::string_view most = unread().substr(0, longest_line);
    const std::string_view found(most.begin(), std::ranges::find_if(most, isLineEnd));
    used_ += found.size();
    return found;
}

std::string_view SCANNER::piece()
{
    // A piece that reaches the end of the buffer may go on in the file.
    for (bool more = true;; more = readMore()) {
        std::string_view rest = unread();
        const std::string_view found = takePiece(rest);
        // If the buffer ends with "endo", the piece is taken again after the next read and becomes
        // "endobj". When nothing more can be read, it counts as it stands.
        if (rest.empty() && more) continue;
        if (found.size() > longest_object) return {};
        used_ += found.size();
        return found;
    }
}

std::string_view SCANNER::word()
{
    std::string_view found = piece();
    while (isGap(found)) found = piece();
    return found;
}

// The operands run from left to right, and each takes the next word. A failure leaves the scanner
// behind the words that it took.
bool SCANNER::objectHeader() { return unsignedOf(word()) && unsignedOf(word()) && word() == "obj"; }

std::optional<OBJECT> SCANNER::objectBody()
{
    OBJECT object;
    for (std::string_view found = piece(); !found.empty() && object.text.size() <= longest_object; found = piece()) {
        if (found == "endobj") return object;
        if (found == "stream") {
            // The data begins behind the keyword's line end, and may itself begin with white space.
            const std::uint64_t keyword_end = offset();
            const std::string_view gap = piece();
            const std::size_t line_end = isGap(gap) ? gap.find_first_of("\r\n") : gap.npos;
            if (line_end == gap.npos) return std::nullopt;
            // For "stream \r\n", the gap behind the keyword is " \r\n" and its line end is at 1,
            // so the data begins 3 bytes after the keyword.
            object.data_offset = keyword_end + line_end + (gap.substr(line_end).starts_with("\r\n") ? 2 : 1);
            return object;
        }
        appendPiece(object.text, found);
    }
    return std::nullopt;
}

std::optional<std::string> SCANNER::dictionary()
{
    std::string text(word());
    if (text != "<<") return std::nullopt;
    // Strings and comments are single pieces, so a ">>" within them doesn't change the depth.
    for (std::size_t depth = 1; depth > 0;) {
        const std::string_view found = piece();
        if (found.empty() || text.size() > longest_object) return std::nullopt;
        if (found == "<<") ++depth;
        if (found == ">>") --depth;
        appendPiece(text, found);
    }
    return text;
}

}  // namespace pdf
