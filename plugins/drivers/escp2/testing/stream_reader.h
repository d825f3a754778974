/*
 * Parses by consuming a view of the bytes from the front: peek looks ahead, take removes, and any
 * departure from the expected form throws with the number of bytes left. Commands and bands are
 * sorted into one ESCP2STREAM as they come. Vertical moves add up in its lines, and each band
 * records that sum as its first line, so the order of the stream decides where a band lies. The
 * bytes must outlive the reader, while the result owns copies. A reader serves for one read, which
 * moves the result out.
 */
#pragma once
// Reads an ESC/P2 stream back, strictly: what is no known command is an error.

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// "SN" in remote mode, "(U", "U", "@"
struct ESCP2COMMAND {
    std::string name, parameters;
};
struct ESCP2BAND {
    unsigned colour_id = 0, compression = 0, bits = 0, rows = 0, line = 0;
    std::vector<std::string> pixels;  // the rows, unpacked
    std::size_t start = 0;            // of its command in the stream
};
struct ESCP2STREAM {
    std::size_t wake_up = 0;
    std::vector<ESCP2COMMAND> commands;  // without the bands
    std::vector<ESCP2BAND> bands;
    unsigned lines = 0;  // moved down in all
};

class ESCP2READER {
public:
    explicit ESCP2READER(std::string_view bytes) : bytes_(bytes), size_(bytes.size()) {}
    ESCP2STREAM read()
    {
        while (peek(1) == "\x11") take(1), ++stream_.wake_up;
        while (!bytes_.empty()) {
            // The sequence of five bytes below needs its explicit length because it begins with
            // NULs. The 22 bytes after it are skipped without a look at them.
            if (peek(1) == "\x1B") readEscape();
            else if (peek(5) == std::string_view("\0\0\0\x1B\x01", 5)) take(5 + 22);
            else if (peek(1) == "\r" || peek(1) == "\n") take(1);
            else if (peek(1) == "\f") stream_.commands.push_back({"\f", std::string(take(1))});
            else fail("unknown byte");
        }
        return std::move(stream_);
    }

private:
    [[noreturn]] void fail(const char* what) const
    {
        throw std::runtime_error(std::string(what) + " with " + std::to_string(bytes_.size()) + " bytes left");
    }
    // Near the end this gives fewer bytes than asked for instead of throwing, so a comparison with
    // a longer text just fails.
    std::string_view peek(std::size_t count) const { return bytes_.substr(0, count); }
    std::string_view take(std::size_t count)
    {
        if (count > bytes_.size()) fail("the stream ends early");
        const std::string_view taken = bytes_.substr(0, count);
        bytes_.remove_prefix(count);
        return taken;
    }
    // The lowest byte comes first: 0x68 0x01 is 360. Without the cast to uint8_t, a byte from 0x80
    // on could spread its sign over the higher bits.
    unsigned number(unsigned bytes)
    {
        unsigned value = 0;
        const std::string_view taken = take(bytes);
        for (unsigned i = 0; i < bytes; ++i) value |= unsigned(std::uint8_t(taken[i])) << 8 * i;
        return value;
    }
    void readEscape()
    {
        take(1);
        const char letter = take(1)[0];
        if (letter == '@') return stream_.commands.push_back({"@", ""});
        if (letter == 'U') return stream_.commands.push_back({"U", std::string(take(1))});
        if (letter == 'i') return readBand();
        if (letter != '(') fail("unknown ESC command");
        ESCP2COMMAND command{"(" + std::string(take(1)), ""};
        command.parameters = take(number(2));
        if (command.name == "(R") return readRemote();
        if (command.name == "(v") stream_.lines += std::uint8_t(command.parameters[0]);
        else stream_.commands.push_back(std::move(command));
    }
    void readRemote()
    {
        // If the stream ends here, peek gives an empty view and the next take throws, so the loop
        // can't run on.
        while (peek(1) != "\x1B") {
            ESCP2COMMAND record{std::string(take(2)), ""};
            record.parameters = take(number(2));
            stream_.commands.push_back(std::move(record));
        }
        if (take(4) != std::string_view("\x1B\0\0\0", 4)) fail("remote mode isn't left");
    }
    void readBand()
    {
        // ESC and the letter have been taken already, hence the 2.
        ESCP2BAND band{.start = size_ - bytes_.size() - 2};
        band.colour_id = number(1);
        band.compression = number(1);
        band.bits = number(1);
        const unsigned row_bytes = number(2);
        band.rows = number(2);
        band.line = stream_.lines;
        std::size_t end = 0;
        if (band.compression == 5) {
            take(1);
            const unsigned length = number(4);
            // This is how many bytes must be left after the rows. A length beyond the end of the
            // stream wraps round to a number that the check below can't meet.
            end = bytes_.size() - length;
        }
        for (unsigned row = 0; row < band.rows; ++row) band.pixels.push_back(unpack(row_bytes));
        if (band.compression == 5 && bytes_.size() != end) fail("a band has another length than it says");
        if (take(1) != "\r") fail("a band doesn't end");
        stream_.bands.push_back(std::move(band));
    }
    // Run lengths as in PackBits: 2 is followed by 3 literal bytes, 254 by one byte that is
    // repeated 257 - 254 = 3 times, and 128 does nothing. A run may not reach into the next row.
    std::string unpack(unsigned length)
    {
        std::string row;
        while (row.size() < length) {
            const unsigned count = number(1);
            if (count < 128) row.append(take(count + 1));
            else if (count > 128) row.append(257 - count, take(1)[0]);
        }
        if (row.size() != length) fail("a row has another length");
        return row;
    }
    std::string_view bytes_;  // still to read
    const std::size_t size_;
    ESCP2STREAM stream_;
};
