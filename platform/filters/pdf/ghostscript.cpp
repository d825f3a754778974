/*
 * Runs Ghostscript as a child process and turns its output into pages and lines. start() launches
 * it, nextPage() reads the head of a page and readLine() then delivers its lines from the top;
 * both get their bytes through need(), which also collects the messages from the error pipe while
 * it waits. These messages, kept by page number, decide whether a page is whole. When a process
 * crashes or a page has flaws, drawAsAWhole() or handOver() may put a second GHOSTSCRIPT into
 * other_, and later calls pass through to it.
 */
#include "ghostscript.h"

#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/output/page_data.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/system/decoder.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// nextPage() refuses a page beyond these limits before a line is read, since need() holds a whole
// line in memory. Four inks of 16 bits take 8 bytes a dot, which allows 2,097,152 dots.
constexpr std::size_t LONGEST_LINE = 16 << 20;  // bytes of a page's line
constexpr unsigned MOST_LINES = 1 << 24;
constexpr unsigned PAGE_TIMES = 10;  // a page as a whole may take so many times ghostscript_time_limit

// By a limit, the server or an administrator; else a signal is a crash.
bool wasStopped(std::optional<int> result)
{
    // An empty result equals none of these, so a process whose end isn't known doesn't count as
    // stopped.
    return result == EXIT_DISK_IS_FULL || result == 128 + SIGPROF || result == 128 + SIGKILL || result == 128 + SIGTERM;
}

// The high byte comes first: 01 02 gives 258.
unsigned big16(const std::uint8_t* bytes) { return bytes[0] << 8 | bytes[1]; }
unsigned big32(const std::uint8_t* bytes) { return big16(bytes) << 16 | big16(bytes + 2); }

// Count is in samples of 16 bits, not in bytes: 0x1234 becomes 0x3412.
void swapBytes(std::uint8_t* samples, std::size_t count)
{
    auto* words = reinterpret_cast<std::uint16_t*>(samples);
    for (std::size_t i = 0; i < count; ++i) words[i] = std::uint16_t(words[i] << 8 | words[i] >> 8);
}

}  // namespace

// Returns null when the program can't be started or the conversion to inks can't be set up. The
// profiles must be in the job's directory by then.
std::unique_ptr<GHOSTSCRIPT> GHOSTSCRIPT::start(const DRAWING& drawing, const ABORTFLAG* abort)
{
    auto drawer = std::make_unique<GHOSTSCRIPT>(drawing, abort);
    const std::optional<KXPROGRAM> program = commandFor(drawing);
    drawer->child_ = program ? KXCHILD::start(*program) : nullptr;
    if (!drawer->child_) return nullptr;
    // need() relies on EAGAIN to go and wait for both pipes. A blocking read of the pixels could
    // wait forever for a process that is itself stuck on a full error pipe.
    for (const int pipe : {drawer->child_->pixels(), drawer->child_->errors()}) ::fcntl(pipe, F_SETFL, O_NONBLOCK);
    ::fcntl(drawer->child_->pixels(), F_SETPIPE_SZ, 1 << 20);
    const std::string rgb_profile = drawing.directory + '/' + drawing.rgb_profile,
                      press_profile = drawing.directory + '/' + drawing.press_profile;
    if (!drawing.rgb)
        drawer->black_on_black_.emplace(rgb_profile, press_profile, drawing.intent, drawing.black_point,
                                        drawing.x_resolution, drawing.y_resolution);
    if (!drawing.blends_light) return drawer;
    // A failure here has to end the start, because readHead() and readLine() tell by to_inks_ what
    // format the page comes in.
    drawer->to_inks_ = LIGHTTOINKS::make(rgb_profile, press_profile, drawing.intent, drawing.black_point, drawing.bits,
                                         drawing.reader == OLDER_READER, drawing.black_drawings);
    return drawer->to_inks_ ? std::move(drawer) : nullptr;
}

// Makes this many unread bytes available in one piece, without consuming them; take() does that.
// The pointer holds until the next need(), which may move or enlarge the buffer. Null means that
// the output ended too early, the job was aborted or the time is up.
const std::uint8_t* GHOSTSCRIPT::need(std::size_t bytes)
{
    if (end_ - begin_ >= bytes) return buffer_.data() + begin_;
    std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
    // A full buffer is smaller than what is asked for here, so the smaller of bytes and twice its
    // size never shrinks it.
    while (end_ < bytes && !pipe_ended_) {
        // A document may write into the pipe too, so what it announces takes no memory before it has come.
        if (end_ == buffer_.size()) buffer_.resize(std::min(bytes, 2 * buffer_.size()));
        const ssize_t got = ::read(child_->pixels(), buffer_.data() + end_, buffer_.size() - end_);
        if (got > 0) {
            end_ += std::size_t(got);
        } else if (got == 0) {
            pipe_ended_ = true;
        } else if (errno == EAGAIN) {
            // poll() skips a negative descriptor. An error pipe that has ended would report its
            // hang-up at once each time, and the loop would spin.
            pollfd pipes[] = {{child_->pixels(), POLLIN, 0}, {messages_.ended() ? -1 : child_->errors(), POLLIN, 0}};
            if (!waitFor(pipes)) return nullptr;
            messages_.read(child_->errors());
        } else if (errno != EINTR) {
            pipe_ended_ = true;
        }
    }
    return end_ >= bytes ? buffer_.data() : nullptr;
}

// Each byte restarts Ghostscript's own time limit, and a document may write one now and then.
bool GHOSTSCRIPT::waitFor(std::span<pollfd> pipes)
{
    using namespace std::chrono;
    // A setting of 60 seconds gives a page 600; 0 means no limit. Only time spent waiting here is
    // added to waited_, not what the pipeline takes between lines, and nextPage() sets it back for
    // each page.
    const milliseconds limit = seconds(PAGE_TIMES * std::uint64_t{KXGetVariables()->ghostscript_time_limit});
    const auto start = steady_clock::now();
    const int ready = KXPoll(pipes, limit.count() ? std::max(limit - waited_, 0ms) : milliseconds::max(), abort_);
    waited_ += duration_cast<milliseconds>(steady_clock::now() - start);
    // Only the time limit is logged. A negative result also makes need() give up, but without a
    // message.
    if (ready == 0)
        KXLOG(LOG_LEVEL_ERROR,
              "The page took more than %u times ghostscript_time_limit of etc/kx.conf, which is %u seconds", PAGE_TIMES,
              KXGetVariables()->ghostscript_time_limit);
    return ready > 0;
}

// Logs why the process failed, then the page, and returns -1 so that callers can pass it on. An
// aborted job logs nothing here.
int GHOSTSCRIPT::fail(unsigned page, const char* what)
{
    if (abort_ && *abort_) return -1;
    messages_.read(child_->errors());
    messages_.log(MESSAGES::THE_END);
    // The end of its output comes a moment before its own.
    const std::optional<int> result = child_->wait(std::chrono::seconds(pipe_ended_ ? 2 : 0), abort_);
    // A result above 128 is 128 plus a signal, so SIGKILL, 9, shows as 137. The signals with a
    // known cause must be tested before the general range, which includes them.
    if (result == 128 + SIGPROF)
        KXLOG(LOG_LEVEL_ERROR,
              "Ghostscript worked for %u seconds without output (ghostscript_time_limit in etc/kx.conf)",
              KXGetVariables()->ghostscript_time_limit);
    else if (result == 128 + SIGKILL || result == 128 + SIGTERM)
        KXLOG(LOG_LEVEL_ERROR, "Ghostscript was ended from outside, as the system does when this machine's memory is "
                               "full. Release the job when there is less to do");
    else if (result > 128 && result < 128 + NSIG)
        KXLOG(LOG_LEVEL_ERROR, "Ghostscript was ended by signal %d", *result - 128);
    else if (result == EXIT_MEMORY_IS_FULL)
        KXLOG(LOG_LEVEL_ERROR,
              "Ghostscript needs more than %u MB of memory for the page (ghostscript_memory_limit in etc/kx.conf)",
              KXGetVariables()->ghostscript_memory_limit);
    else if (result == EXIT_DISK_IS_FULL)
        KXLOG(LOG_LEVEL_ERROR, "Ghostscript was ended before it filled the disk of %s: No space left for the document",
              KXGetVariables()->temp_dir.c_str());
    if (result == EXIT_DISK_IS_FULL) KXNoteWriteError(ENOSPC, KXGetVariables()->temp_dir);
    if (result == 128 + SIGKILL || result == 128 + SIGTERM) KXNoteFailureCause(FAILURE_PROGRAM_KILLED);
    // An error ends PostScript, and of a PDF that only Ghostscript can repair nobody else knows the pages.
    if (!drawing_.counted()) KXNoteFailureCause(FAILURE_OF_DOCUMENT);
    KXLOG(LOG_LEVEL_ERROR, "Page %u %s", page, what);
    return -1;
}

// Ghostscript has gone on to other pages, and what it says of those stays out.
int GHOSTSCRIPT::pageFailed()
{
    messages_.log(page_);
    // PostScript names no pages. Drawn from a later one on, it would count the damage there again.
    if (drawing_.postscript) KXNoteFailureCause(FAILURE_OF_DOCUMENT);
    KXLOG(LOG_LEVEL_ERROR, "Page %u can't be drawn", page_);
    return -1;
}

// Called when no byte of a further page has come. Returns 1 if the drawing is complete or the
// caller may start anew, 0 if another process has taken over and nextPage() is to be asked again,
// -1 after a failure.
int GHOSTSCRIPT::finish()
{
    const unsigned next = drawing_.after(page_);
    // The output is still open, so need() gave up over an abort or the time limit, and another
    // process isn't tried.
    if (!pipe_ended_) return fail(next, "can't be drawn");
    // The last messages may arrive after the last pixels, and the decision below needs them all.
    while (!messages_.ended()) {
        pollfd pipe{child_->errors(), POLLIN, 0};
        if (KXPoll({&pipe, 1}, std::chrono::milliseconds::max(), abort_) < 0) return -1;
        messages_.read(child_->errors());
    }
    const std::optional<int> result = child_->wait(std::chrono::seconds(10), abort_);
    const bool has_drawn = page_ >= drawing_.first;
    // With counted pages the caller knows which are due and starts a new process at the next one.
    // Should that one draw nothing, has_drawn is false and the failure is reported, so this can't
    // go on forever.
    if (drawing_.counted()) {
        if (has_drawn && !wasStopped(result)) return 1;  // perhaps the end of a page was the trouble, not the next one
    } else if (result == 0 && (drawing_.postscript || has_drawn) && !messages_.failedAfter(page_)) {
        messages_.log(MESSAGES::THE_END);  // what it has repaired or left out, which it tells only now
        return 1;
    }
    // Both attempts below begin at page_, and no lines of it have been delivered yet.
    page_ = next;
    lines_left_ = 0;
    if (drawAsAWhole() || (!wasStopped(result) && handOver())) return 0;
    return fail(page_, "can't be drawn");
}

// Some pages make Ghostscript crash only when it draws them in bands. Transparent spot colours need the bands.
bool GHOSTSCRIPT::drawAsAWhole()
{
    if (!pipe_ended_ || !drawing_.in_bands || drawing_.spots) return false;
    const std::optional<int> result = child_->wait(std::chrono::seconds(2), abort_);
    // Only a crash is worth another try. An ordinary error code isn't one, and a process that was
    // stopped would meet the same limit again.
    if (!result || *result <= 128 || wasStopped(result)) return false;
    KXLOG(LOG_LEVEL_DETAIL, "Ghostscript was ended by signal %d. Page %u is drawn again, without bands", *result - 128,
          page_);
    DRAWING again = drawing_;
    again.first = page_;
    again.in_bands = false;
    std::unique_ptr<GHOSTSCRIPT> other = start(again, abort_);
    DRAWNPAGE page;
    // In the middle of a page the new process starts at its top again, and the lines already
    // delivered are skipped: of 100 lines with 40 left, 60. The width must be the same, as the
    // caller has set up its lines for it.
    if (!other ||
        (lines_left_ && (other->nextPage(page) != 0 || page.width != width_ || !other->skipLines(lines_left_))))
        return false;
    lines_left_ = 0;
    // Without a child of its own, this object ends when other_ does.
    child_.reset();
    other_ = std::move(other);
    return true;
}

// Reads and drops lines until so many are left. nextPage() passes 0, since the head of the next
// page comes only after the last line of this one.
bool GHOSTSCRIPT::skipLines(unsigned until_left)
{
    if (other_) return other_->skipLines(until_left);
    for (; lines_left_ > until_left; --lines_left_) {
        if (!need(bytesOfLine())) return false;
        take(bytesOfLine());
    }
    return true;
}

// Lets the other of the two PDF readers draw the page. False leaves things with this process.
bool GHOSTSCRIPT::handOver()
{
    if (drawing_.postscript || !drawing_.may_change_reader) return false;
    // If this process has ended or the page loses a font, the other reader gets the remaining
    // pages too. Otherwise it gets just this one, and child_ is kept to go on after it.
    const bool rest = pipe_ended_ || messages_.losesFont(page_);
    DRAWING again = drawing_;
    again.first = page_;
    if (!rest) again.last = page_;
    again.reader = drawing_.reader == OLDER_READER ? NEWER_READER : OLDER_READER;
    // Keeps the two readers from handing a page back and forth.
    again.may_change_reader = false;
    std::unique_ptr<GHOSTSCRIPT> other = start(again, abort_);
    if (!other) return false;
    // A page that has merely flaws changes hands only if the other reader draws it whole. Its
    // first byte is awaited before its messages are read, because they are complete only then.
    if (!messages_.failed(page_) && !pipe_ended_) {
        const bool comes = other->need(1);
        other->messages_.read(other->child_->errors());
        if (!comes || !other->messages_.isWhole(page_)) {
            messages_.forgetLostFont();  // it would be the same on later pages
            return false;
        }
    }
    // What this reader said of the page no longer applies and must neither be logged nor fail it.
    messages_.forget(page_);
    if (rest) child_.reset();
    other_ = std::move(other);
    return true;
}

int GHOSTSCRIPT::readHead(DRAWNPAGE& page)
{
    page.number = page_;
    page.copies = messages_.copies(page_);
    // Pages that to_inks_ converts reach the caller as CMYK, although they were drawn in light.
    page.rgb = drawing_.inRgb() && !to_inks_;
    planes_ = page.rgb ? 3 : 4;
    const int head = drawing_.spots        ? readPsdHead(page)
                     : to_inks_            ? readPamHead(page)
                     : drawing_.bits == 16 ? readPlainHead(page)
                     : page.rgb            ? readPpmHead(page)
                                           : readPamHead(page);
    width_ = page.width;
    lines_left_ = page.height;
    if (black_on_black_) black_on_black_->startPage();
    return head;
}

// Returns 0 with a page, 1 when there is no further one and -1 after logging a failure. Lines that
// the caller hasn't read are skipped.
int GHOSTSCRIPT::nextPage(DRAWNPAGE& page)
{
    if (other_) {
        const int result = other_->nextPage(page);
        if (result == 0) page_ = page.number;
        // If only one page was handed over, child_ is still there: this process then drops its own
        // lines of that page and goes on with the next.
        if (result != 1 || !child_) return result;
        other_.reset();
    }
    if (drawing_.last && page_ == drawing_.last) return 1;  // whatever becomes of the process
    const bool goes_on = skipLines(0);
    page = {};
    waited_ = {};
    if (!goes_on || !need(1)) {
        const int result = finish();
        return result == 0 ? nextPage(page) : result;
    }
    messages_.read(child_->errors());  // what was said before the page's first byte is here by now
    page_ = drawing_.after(page_);
    // A missing head isn't reported at once. The other reader may still draw the page, and the
    // messages may name a better cause.
    const int head = readHead(page);
    if (!messages_.isWhole(page_) && handOver()) return nextPage(page);
    messages_.log(page_);
    if (const auto data = KXPageData(); data && data->fonts_differ && messages_.usesSystemFonts(page_)) {
        KXNoteFailureCause(FAILURE_OTHER_FONTS);
        KXLOG(LOG_LEVEL_JOB, "Page %u uses fonts of the system, which aren't the server's on this machine", page_);
        return -1;
    }
    if (messages_.failed(page_)) return pageFailed();
    if (head != 0) return fail(page_, "came without its size");
    // The product is taken in 64 bits, since a width from a damaged head could overflow 32 and
    // slip under the limit.
    if (std::uint64_t{page.width} * planes_ * drawing_.bits / 8 > LONGEST_LINE || page.height > MOST_LINES)
        return fail(page_, "is too large");
    return 0;
}

// Gives the line without its newline. After 200 characters it gives up, so that pixels in place of
// a head aren't read on and on.
bool GHOSTSCRIPT::readTextLine(std::string& line)
{
    for (line.clear(); line.size() <= 200;) {
        const std::uint8_t* byte = need(1);
        if (!byte) return false;
        take(1);
        if (*byte == '\n') return true;
        line += char(*byte);
    }
    return false;
}

// Its lines are the kind of file, a comment, the sizes and the largest value.
int GHOSTSCRIPT::readPpmHead(DRAWNPAGE& page)
{
    for (std::string line; line != "255";) {
        if (!readTextLine(line)) return -1;
        // Once the size is known, later lines are left alone. The closing 255 would otherwise be
        // read as a width.
        if (!page.height) std::sscanf(line.c_str(), "%u %u", &page.width, &page.height);
    }
    return page.width && page.height ? 0 : -1;
}

int GHOSTSCRIPT::readPamHead(DRAWNPAGE& page)
{
    // Lines with other keywords match neither pattern and leave the sizes as they are.
    for (std::string line; line != "ENDHDR";) {
        if (!readTextLine(line)) return -1;
        std::sscanf(line.c_str(), "WIDTH %u", &page.width);
        std::sscanf(line.c_str(), "HEIGHT %u", &page.height);
    }
    return page.width && page.height ? 0 : -1;
}

int GHOSTSCRIPT::readPlainHead(DRAWNPAGE& page)
{
    // This format has no head among the pixels. The size comes with the messages, which nextPage()
    // has read before.
    std::tie(page.width, page.height) = messages_.nextSize();
    return page.width && page.height ? 0 : -1;
}

// The head of a layered picture file: sizes, then three blocks, the second with names and values of the spots.
int GHOSTSCRIPT::readPsdHead(DRAWNPAGE& page)
{
    const std::uint8_t* head = need(26);
    if (!head || std::memcmp(head, "8BPS", 4) != 0) return -1;
    // Counts the four inks and the spots together, and replaces the number that readHead()
    // assumed.
    planes_ = big16(head + 12);
    if (planes_ > 4 + drawing_.most_spots) return -1;
    page.height = big32(head + 14);
    page.width = big32(head + 18);
    take(26);
    for (int block = 0; block < 3; ++block) {
        const std::uint8_t* length = need(4);
        if (!length) return -1;
        const std::size_t size = big32(length);
        take(4);
        if (size > 64 << 20)  // holds the press profile
            return -1;
        // The second block is parsed in place, so it must be in the buffer as a whole.
        const std::uint8_t* data = need(size);
        if (!data) return -1;
        for (std::size_t at = 0; block == 1 && at + 12 <= size;) {
            const unsigned id = big16(data + at + 4);
            const std::size_t length = big32(data + at + 8);
            const std::uint8_t* resource = data + at + 12;
            if (length > size - at - 12) return -1;
            // Names follow each other, each after a byte with its length: 5 and Green take 6
            // bytes. A length of 0 ends them.
            if (id == 1006)
                for (std::size_t i = 0;
                     i < length && resource[i] && i + 1 + resource[i] <= length && page.spots.size() < planes_;
                     i += 1 + resource[i])
                    page.spots.push_back(
                        {.name = std::string(reinterpret_cast<const char*>(resource) + i + 1, resource[i])});
            // Fills only spots whose names have been read, so the names must come first. C, M and
            // Y go to device 1 to 3 and K to 0.
            if (id == 1007)  // 14 bytes a spot; C, M, Y, K from the third on, 65535 = no ink
                for (std::size_t i = 0; i < page.spots.size() && 14 * (i + 1) <= length; ++i)
                    for (unsigned c = 0; c < 4; ++c)
                        page.spots[i].device[(c + 1) % 4] =
                            to8bit(std::uint16_t(65535 - big16(resource + 14 * i + 2 + 2 * c)));
            // Data of odd length are padded: 5 bytes take 12 + 5 + 1 = 18 with their head.
            at += 12 + length + length % 2;
        }
        take(size);
    }
    // The pixels are preceded by two bytes for their kind of compression.
    if (!need(2)) return -1;
    take(2);
    return page.width && page.height && planes_ >= 4 + page.spots.size() ? 0 : -1;
}

int GHOSTSCRIPT::readLine(const SCANLINEBUF& to)
{
    if (other_) return other_->readLine(to);
    const std::size_t size = bytesOfLine();
    const std::uint8_t* from = lines_left_ ? need(size) : nullptr;
    // With lines still due, a crash may be made good by a new process that has skipped the
    // delivered ones; the repeated call then goes to other_.
    if (!from) return lines_left_ && drawAsAWhole() ? readLine(to) : fail(page_, "is incomplete");
    // The caller's line may be shorter than Ghostscript's, or longer.
    const std::size_t wanted = std::min(size, to.bytes_per_line());
    if (to_inks_) to_inks_->convert(from, to.pixels, width_);
    else if (drawing_.spots) bufNegative(from, to.pixels, wanted);
    else KX_pixelToInterleavedLine(from, to.pixels, width_, 1, planes_, drawing_.bits);
    // The samples come with their high byte first. What to_inks_ has converted is left as it is.
    if (drawing_.bits == 16 && !to_inks_) swapBytes(to.pixels, wanted / 2);
    if (black_on_black_) black_on_black_->hideText(to);
    take(size);
    // The messages are judged only after the last line, so a page can still fail when all its
    // pixels have been delivered.
    if (--lines_left_) return 0;
    messages_.read(
        child_->errors());  // after an error in the middle of a page, the rest of its bytes were the next one's
    if (messages_.failed(page_)) return pageFailed();
    messages_.log(page_);
    return 0;
}
