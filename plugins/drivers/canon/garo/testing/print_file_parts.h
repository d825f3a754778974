/*
 * Splits a print file in one pass of its constructor: a step checks a 20-byte header and then
 * takes as many bytes of parameters as it announces. Packets with opcode 26 carry the page, and
 * their contents without the leading byte are joined in `stream`; the others become hexadecimal
 * lines in `packets`. Which packet follows which isn't checked. rows() decodes the raster from the
 * joined stream.
 */
#pragma once
// Takes a GARO print file apart for tests. What doesn't fit the format throws.

#include "libs/libkx_canon/testing/cpca_printer.h"
#include "plugins/drivers/canon/common/testing/raster_reader.h"

#include <cstdint>
#include <cstdio>

struct GAROFILE {
    explicit GAROFILE(const std::string& bytes)
    {
        using namespace canon::fixture;
        for (std::size_t at = 0; at < bytes.size();) {
            const std::uint8_t flags = bytes.at(at + 3), opcode = bytes.at(at + 5);
            const unsigned length = std::uint8_t(bytes.at(at + 8)) << 8 | std::uint8_t(bytes.at(at + 9));
            // The header is built anew from the values just read and compared as a whole. A wrong
            // signature, a packet number other than 1, flags on a packet without data or filler
            // that isn't zero thus all throw.
            const std::string header = hex("CD CA 10") + char(opcode == 26 ? flags : 0) + bigEndian(opcode, 2) +
                                       bigEndian(1, 2) + bigEndian(length, 2) + std::string(10, 0);
            if (bytes.compare(at, 20, header) != 0 || at + 20 + length > bytes.size())
                throw std::runtime_error("a packet is broken");
            const std::string parameters = bytes.substr(at + 20, length);
            at += 20 + length;
            if (opcode != 26) {
                packets += describe(opcode, parameters);
                continue;
            }
            if (parameters.at(0) != 1) throw std::runtime_error("a data packet is broken");
            if (data_packets.empty()) packets += "data\n";
            data_packets.emplace_back(length - 1, flags);
            stream += parameters.substr(1);
        }
    }

    auto rows() const { return rowsOfRaster(stream); }

    std::string packets;  // a line each, as "24: 07 FA 02"; one line "data" stands for the data packets
    std::vector<std::pair<unsigned, int>> data_packets;  // the length of their data, and their flags
    std::string stream;

private:
    static std::string describe(unsigned opcode, const std::string& parameters)
    {
        std::string line = std::to_string(opcode) + ':';
        for (const unsigned char byte : parameters) {
            char digits[4];
            std::snprintf(digits, sizeof digits, " %02X", byte);
            line += digits;
        }
        return line + '\n';
    }
};
