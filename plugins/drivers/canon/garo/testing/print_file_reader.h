/*
 * Checks a print file against the whole expected sequence while it is constructed, and leaves what
 * it learnt in public fields. The job packets come first, then the data packets, whose contents
 * are joined in `stream`, then the closing packets. After that the stream is read in turn: paper,
 * tables, raster format and rows. The packets' paper size and borderless setting are remembered,
 * because the settings in the stream have to agree with them.
 */
#pragma once
// Reads a GARO print file from its first byte to its last, for tests. It shares no code with the drivers. What doesn't
// fit the format throws, and so does a file that contradicts itself.

#include "plugins/drivers/canon/common/testing/raster_reader.h"

#include <algorithm>
#include <cstdio>
#include <optional>

class GAROFILE {
public:
    explicit GAROFILE(std::string_view bytes) : file_{bytes}
    {
        readJobPackets();
        readDataPackets();
        for (const char* closing : {"25:", "22:", "18: 01 13 00 00 00 01", "19: 00"}) expect(closing);
        file_.require(file_.rest.empty(), "the end of the file");

        STREAMREADER reader{stream};
        readPaper(reader);
        reader.expect("\033%0A");
        // A table is taken by its announced length and not searched for an end, so it may contain
        // any bytes, even those of an escape sequence.
        while (reader.skip("\033$b")) {
            const unsigned length = reader.number();
            reader.expect("W");
            tables.emplace_back(reader.take(length));
        }
        reader.expect("\033E\033&a1N\033*p0X\033*p0Y");
        readRasterFormat(reader);
        reader.expect("\033*r0A");
        rows = readRows(reader);
        // The first row stands for the rest here. A page without rows passes.
        reader.require(rows.empty() || rows[0].size() == planes, "the planes of the raster format");
    }

    std::string packets;  // a line each, as "24: 07 FA 02"; one line "data" stands for the data packets
    std::vector<std::pair<unsigned, int>> data_packets;  // the length of their data, and their flags
    std::string stream;                                  // what the data packets carry

    std::string job_name;
    unsigned paper_width = 0, paper_length = 0;  // 0.1 mm
    int side = -30;  // the margin, 0.1 mm; a borderless job names none, and overlaps the paper
    std::vector<std::string> tables;
    unsigned planes = 0, bits = 0, x_dpi = 0, y_dpi = 0;
    std::vector<RASTERROW> rows;

private:
    static constexpr unsigned data_opcode = 26, longest_data = 65534;
    static constexpr int more_follows = 0x02;

    static unsigned numberOf(std::string_view bytes)
    {
        // The highest byte comes first: 08 2C gives 8 * 256 + 44 = 2092. The loop variable is
        // unsigned because a plain char from 80 up could be negative and spoil the higher bits.
        unsigned number = 0;
        for (const unsigned char byte : bytes) number = number << 8 | byte;
        return number;
    }

    static std::string hexOf(std::string_view bytes)
    {
        std::string text;
        for (const unsigned char byte : bytes) {
            // Room for a space, two digits and the closing zero.
            char digits[4];
            std::snprintf(digits, sizeof digits, " %02X", byte);
            text += digits;
        }
        return text;
    }

    struct PACKET {
        int flags;
        unsigned opcode;
        std::string_view parameters;
    };

    static PACKET readPacket(STREAMREADER& from)
    {
        from.expect("\xCD\xCA\x10");
        const int flags = from.take(1)[0];
        const unsigned opcode = numberOf(from.take(2));
        // Flags are allowed on data packets alone, where they tell whether another one follows.
        from.require(flags == 0 || opcode == data_opcode, "no flags");
        from.require(numberOf(from.take(2)) == 1, "packet number 1");
        const unsigned length = numberOf(from.take(2));
        from.expect(std::string(10, 0));
        return {flags, opcode, from.take(length)};
    }

    // Takes the next packet if its line is `pattern`, in which ? stands for any digit, and answers its parameters.
    std::optional<std::string_view> accept(std::string_view pattern)
    {
        // Reads ahead on a copy and moves `file_` on just when the line matches. After a mismatch
        // the same packet can be tried with another pattern, which is how optional packets are
        // handled. A broken header throws even so.
        STREAMREADER ahead = file_;
        const PACKET packet = readPacket(ahead);
        if (packet.opcode == data_opcode) return std::nullopt;
        const std::string line = std::to_string(packet.opcode) + ':' + hexOf(packet.parameters);
        // Both texts must have the same length, so a pattern has to spell out all parameters of
        // the packet.
        if (!std::ranges::equal(pattern, line, [](char wanted, char is) { return wanted == '?' || wanted == is; }))
            return std::nullopt;
        file_ = ahead;
        packets += line + '\n';
        return packet.parameters;
    }

    std::string_view expect(const std::string& pattern)
    {
        const auto parameters = accept(pattern);
        file_.require(parameters.has_value(), "the packet " + pattern);
        return *parameters;
    }

    void readJobPackets()
    {
        // The first packet is looked at before it is checked, as its second byte and the job's
        // name decide what to expect. The expected line is then built from them and compared with
        // the whole packet.
        STREAMREADER ahead = file_;
        const std::string_view description = readPacket(ahead).parameters;
        const bool printer_screens = description.at(1) == 4;
        // Byte 30 is the length of the name, and the name follows it. For "Hi" that is 02 48 69,
        // and byte 27 holds 05, the length plus 3.
        job_name = description.substr(31, std::min(numberOf(description.substr(30, 1)), 32u));
        const std::string name = " 00 03" + hexOf(char(job_name.size()) + job_name);
        expect(std::string("107: 00 ") + (printer_screens ? "04" : "03") + " 00 F0 00 01 0? 01 30 00 0D 03 00 01" +
               hexOf(std::string(11, 0)) + " 04 00" + hexOf(std::string(1, char(job_name.size() + 3))) + name +
               (printer_screens ? " 00 0D 00 01 04" : ""));
        expect("18: 00 06 00 03 06" + hexOf("orvane"));
        expect("18: 00 09 ?? ?? ?? 00 ?? ?? ?? ??");  // the time
        if (!printer_screens) accept("18: 00 0D 04");
        expect("18: 07 D7 00 01");
        expect("29: 00 00 00 00 40 11 7D 31 C5 B0");
        expect("20: 00 00 00 00");
        expect("21: 07 D7 00 01");
        expect("23: 00 00 00 00");
        expect("24: 08 5C" + name);
        expect("24: 00 2E 7B 00 00");
        expect("24: 07 D7 00 01");
        expect("24: 07 FA 0?");           // quality
        accept("24: 08 A9 0?");           // cutting
        expect("24: 08 6E 01 ?? 00 00");  // paper source
        // Either the packet names no size, and `announced_size_` stays empty, or width and length
        // follow the first six bytes, four bytes each: 00 00 08 2C 00 00 07 F0 is 2092 by 2032.
        if (!accept("24: 07 ED ?? FE FF FE 00 00 00 00 00 00 00 00 03"))
            announced_size_ = expect("24: 07 ED ?? FE 00 13 ?? ?? ?? ?? ?? ?? ?? ?? 0?").substr(6, 8);
        expect("24: 08 A6 01 ?? ??");  // medium
        expect("24: 09 27 0?");        // priority
        const bool special_quality = accept("29: 00 00 00 00 40 14 ??").has_value();
        // A special quality must be followed by the 40 0B packet, which may also come without one.
        // accept has to stand on the left: behind the || it would be skipped when there is no
        // special quality, and the packet would be left for the next expect to trip over.
        file_.require(accept("29: 00 00 00 00 40 0B 03") || !special_quality, "the method behind a special quality");
        expect("24: 09 33 0?");  // direction
        // Remembered for readPaper, where it decides whether margins are expected. The value 02
        // brings a second packet along.
        borderless_ = accept("24: 09 69 02").has_value();
        expect(borderless_ ? "24: 09 6A ?? ??" : "24: 09 69 03");
    }

    void readDataPackets()
    {
        packets += "data\n";
        for (bool more = true; more;) {
            const PACKET packet = readPacket(file_);
            // The leading byte 1 isn't part of the data. Its presence also makes the substr below
            // valid.
            file_.require(packet.opcode == data_opcode && packet.parameters.starts_with('\1'), "a data packet");
            const std::string_view data = packet.parameters.substr(1);
            more = packet.flags != 0;
            // A packet with a successor must be full and have exactly the flag 2. The last one may
            // have any length up to the limit, or none.
            file_.require(!more || (packet.flags == more_follows && data.size() == longest_data), "a full packet");
            data_packets.emplace_back(data.size(), packet.flags);
            stream += data;
        }
    }

    static unsigned readSetting(STREAMREADER& reader, const std::string& name)
    {
        reader.expect("@PJL SET " + name + '=');
        const unsigned value = reader.number();
        reader.expect("\n");
        return value;
    }

    void readPaper(STREAMREADER& reader)
    {
        reader.expect("\033%-12345X@PJL\n@PJL RESET\n");
        for (const char* name : {"HRESOLUTION", "VRESOLUTION"}) {
            const unsigned dpi = readSetting(reader, name);
            reader.require(dpi == 1200 || dpi == 2400, "a resolution of the printer");
        }
        reader.expect("@PJL SET PAPER=CUSTOM\n");
        paper_width = readSetting(reader, "PAPERWIDTH");
        paper_length = readSetting(reader, "PAPERLENGTH");
        // The size is given twice, in a job packet and in the stream, and both must agree. There
        // is nothing to compare when the packet named none.
        reader.require(announced_size_.empty() || (numberOf(announced_size_.substr(0, 4)) == paper_width &&
                                                   numberOf(announced_size_.substr(4)) == paper_length),
                       "the paper size of the job's packets");
        reader.expect("@PJL SET SAVE_PAPER=");
        if (!reader.skip("ON\n")) reader.expect("OFF\n");
        // Borderless jobs have no margin settings, so one that appeared would fail at the next
        // expect, and `side` keeps its -30.
        if (!borderless_) {
            readSetting(reader, "TOPMARGIN");
            readSetting(reader, "BOTTOMMARGIN");
            side = int(readSetting(reader, "LEFTMARGIN"));
            reader.require(int(readSetting(reader, "RIGHTMARGIN")) == side, "equal side margins");
        }
        reader.skip("@PJL SET DMASK=OFF\n");
    }

    void readRasterFormat(STREAMREADER& reader)
    {
        // clang-format off
        const struct { unsigned planes, bits; const char* data; } formats[] = {
            {1,  8, " 02 01 00 00 00 00 08 00 00 00"},
            {1, 10, " 02 01 00 00 00 00 0A 00 00 00"},
            {3,  8, " 02 03 00 08 08 08"},
            {3, 10, " 02 03 00 0A 0A 0A"},
            {4,  8, " 03 04 00 00 00 00 08 08 08 08"},
            {4,  1, " 05 04 00 00 00 00 01 01 01 01"},
        };
        // clang-format on
        reader.expect("\033*v");
        const unsigned length = reader.number();
        reader.expect("W");
        const std::string data = hexOf(reader.take(length));
        // The whole description is looked up, so one with a known number of planes but other
        // depths or filler is refused. 02 03 00 0A 0A 0A, for instance, is three planes of ten
        // bits.
        const auto format = std::ranges::find_if(formats, [&](const auto& known) { return data == known.data; });
        // Throws if nothing was found, so `format` can be used below.
        reader.require(format != std::end(formats), "a raster format");
        planes = format->planes;
        bits = format->bits;

        // Equal resolutions must come as the one short command. The pair of commands is accepted
        // just for two different values, such as 2400 by 1200.
        if (reader.skip("\033*t")) {
            x_dpi = y_dpi = reader.number();
            reader.expect("R");
            return;
        }
        reader.expect("\033$r");
        x_dpi = reader.number();
        reader.expect("X\033$r");
        y_dpi = reader.number();
        reader.expect("Y");
        reader.require(x_dpi != y_dpi, "one command for equal resolutions");
    }

    STREAMREADER file_;
    std::string announced_size_;
    bool borderless_ = false;
};
