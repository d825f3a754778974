/*
 * Parses a whole print file from front to back into an ESCPRSTREAM: read() takes the header, then
 * the sides, then the trailer. Whatever is parsed goes through take(), which shortens the view
 * rest_, so the calls must come in the order of the bytes. The parameters of a row's command get a
 * reader of their own, which keeps the row's fields from running on into the next command. The
 * input isn't copied and must outlive the reader, and a reader can read its file only once.
 */
#pragma once
// Reads an ESC/P-R print file as the printer does. It shares no code with the driver, and throws std::runtime_error at
// the first byte that is out of place.

#include <cstdint>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

struct ESCPRSIDE {
    std::string quality;  // the parameters of the page's "setq"
    bool grey = false;
    // The run-length data as it stood in the file, without the 7 bytes of position, flag and
    // length before it. Paper above the first row has no entry here, so the indices can differ
    // from those of rows.
    std::vector<std::string> packed_rows;
    std::vector<std::string> rows;  // a byte for a grey pixel, else red, green and blue
};

struct ESCPRSTREAM {
    // The parameters of the job's records ("PP") and commands ("setj") by name; those of all "US" records in a row.
    std::map<std::string, std::string> header;
    bool duplex = false;
    std::vector<ESCPRSIDE> sides;
};

class ESCPRREADER {
public:
    explicit ESCPRREADER(std::string_view bytes) : rest_(bytes) {}

    ESCPRSTREAM read()
    {
        readHeader();
        while (rest_.starts_with("\x1bp")) readSide();
        command('j', "endj", 0);
        expect("\x1b@");
        enterMode("REMOTE1");
        // The && also fixes the order: LD is taken from the file before JE.
        require(record("LD").empty() && record("JE") == zeros(1), "the trailer's records");
        expect('\x1b' + zeros(3));
        require(rest_.empty(), "the end of the file");
        return stream_;
    }

private:
    void readHeader()
    {
        expect(zeros(3) + "\x1b\x01@EJL 1284.4\n@EJL     \n\x1b@\x1b@");
        enterMode("REMOTE1");
        for (const char* name : {"TI", "JS", "JH", "PP", "DP", "SN", "US", "US", "US", "US", "US", "US", "DR", "ST"}) {
            // A record's first byte must be zero and isn't kept. The += is for US, whose six
            // records end up joined under one name.
            const std::string_view parameters = record(name);
            require(parameters.starts_with('\0'), "a record that asks for no reply");
            stream_.header[name] += parameters.substr(1);
        }
        stream_.duplex = stream_.header["DP"] == "\x02";
        require(stream_.duplex || stream_.header["DP"] == zeros(1), "one or two sides");
        expect('\x1b' + zeros(3) + "\x1b@\x1b(A\x09" + zeros(10));
        enterMode("ESCPR");
        stream_.header["setq"] = command('q', "setq", 9);
        stream_.header["setm"] = command('m', "setm", 7);
        require(command('u', "chku", 1) == zeros(1), "the parameter of chku");
        stream_.header["setj"] = command('j', "setj", 22);
    }

    void readSide()
    {
        // In a duplex job both setn and endp must carry 0xFF on each side, the last one included.
        const std::string more_sides(1, stream_.duplex ? '\xff' : '\0');
        ESCPRSIDE& side = stream_.sides.emplace_back();
        command('p', "sttp", 0);
        side.quality = command('p', "setq", 12);
        side.grey = side.quality.starts_with("\x02\x02\xff");
        require(side.grey || side.quality.starts_with(zeros(2) + '\xff'), "a grey or a colour side");
        require(command('p', "setn", 1) == more_sides, "the parameter of setn");
        // The literal is split because d is a hexadecimal digit and would otherwise become part of
        // the escape.
        while (rest_.starts_with("\x1b"
                                 "d")) {
            ESCPRREADER row(command('d', "dsnd"));
            // The declarators are evaluated from left to right, so x is read before y.
            const unsigned x = row.bigEndian(2), y = row.bigEndian(2), pixel_bytes = side.grey ? 1 : 3;
            // The first row may lie anywhere; after it no row may be left out or repeated.
            require(side.rows.empty() || y == side.rows.size(), "the next row");
            require(row.bigEndian(1) == 1, "a compressed row");
            const unsigned length = row.bigEndian(2);
            require(length == row.rest_.size(), "the length of the row");
            side.packed_rows.emplace_back(row.rest_);
            const std::string pixels = std::string(x * pixel_bytes, '\xFF') + row.unpack(pixel_bytes);
            // Adds rows only before the first one: with y = 3 it makes rows 0 to 2 white. Later
            // the size is y already.
            side.rows.resize(y, std::string(pixels.size(), '\xFF'));  // the paper above the first row
            side.rows.push_back(pixels);
        }
        require(command('p', "endp", 1) == more_sides, "the parameter of endp");
    }

    // A head below 0x80 announces head + 1 literal pixels, a head above it one pixel to be
    // repeated 257 - head times. In colour, FE 10 20 30 gives three pixels of 10 20 30.
    std::string unpack(unsigned pixel_bytes)
    {
        std::string pixels;
        while (!rest_.empty()) {
            const unsigned head = bigEndian(1);
            require(head != 0x80, "a run or a literal");
            if (head < 0x80) {
                pixels += take((head + 1) * pixel_bytes);
                continue;
            }
            const std::string_view pixel = take(pixel_bytes);
            for (unsigned i = 0; i < 257 - head; ++i) pixels += pixel;
        }
        return pixels;
    }

    void enterMode(const std::string& mode) { require(record("\x1b(R") == '\0' + mode, mode); }

    std::string_view record(std::string_view name)
    {
        expect(name);
        return take(littleEndian(2));
    }

    // The length is -1 for a command whose parameters may have any.
    std::string_view command(char letter, std::string_view name, long length = -1)
    {
        // The braces make a string of two characters; parentheses would take the first as a count.
        expect(std::string{'\x1b', letter});
        // The length stands before the name and counts only the parameters: "endj" has 0.
        const unsigned stated = littleEndian(4);
        expect(name);
        require(length < 0 || stated == length, "the length of " + std::string(name));
        return take(stated);
    }

    unsigned bigEndian(unsigned bytes)
    {
        unsigned value = 0;
        // Going through uint8_t keeps bytes from 0x80 up from becoming negative.
        for (const std::uint8_t byte : take(bytes)) value = value << 8 | byte;
        return value;
    }

    unsigned littleEndian(unsigned bytes)
    {
        unsigned value = 0;
        for (unsigned i = 0; i < bytes; ++i) value |= bigEndian(1) << 8 * i;
        return value;
    }

    std::string_view take(std::size_t bytes)
    {
        // Must come before remove_prefix, which is undefined beyond the end of the view.
        require(bytes <= rest_.size(), "more bytes");
        const std::string_view taken = rest_.substr(0, bytes);
        rest_.remove_prefix(bytes);
        return taken;
    }

    void expect(std::string_view text) { require(take(text.size()) == text, text); }

    // The position is counted after the bytes just taken, and within a row from the end of that
    // row.
    void require(bool holds, std::string_view what) const
    {
        if (!holds)
            throw std::runtime_error(std::to_string(rest_.size()) + " bytes before the end, expected " +
                                     std::string(what));
    }

    // Needed because a literal turned into a string ends at its first zero byte.
    static std::string zeros(std::size_t count) { return std::string(count, '\0'); }

    std::string_view rest_;
    ESCPRSTREAM stream_;
};
