#pragma once
// Takes an IVEC print file apart for tests. What doesn't fit the format throws.

#include "kxlib/xml/xml.h"

#include <stdexcept>
#include <string>
#include <vector>

struct IVECFILE {
    explicit IVECFILE(std::string_view bytes)
    {
        constexpr std::string_view end = "</cmd>";
        while (!bytes.empty()) {
            if (bytes.find(end) == bytes.npos) throw std::runtime_error("a document has no end");
            documents.emplace_back(bytes.substr(0, bytes.find(end) + end.size()));
            bytes.remove_prefix(documents.back().size());
            const std::string length = parameters(documents.size() - 1).child("ivec:datasize").text;
            if (length.empty()) continue;
            chunks.push_back(std::stoul(length));
            if (chunks.back() > bytes.size()) throw std::runtime_error("a chunk is cut off");
            raster += bytes.substr(0, chunks.back());
            bytes.remove_prefix(chunks.back());
        }
    }

    XMLELEMENT parameters(std::size_t document) const
    {
        return KXXmlRead(documents.at(document)).child("ivec:contents").child("ivec:param_set");
    }

    // These are the parameters of SetConfiguration as " name=value", without their prefix.
    std::string configuration() const
    {
        std::string text;
        for (const XMLELEMENT& element : parameters(2).children) {
            text += ' ' + element.name.substr(5) + '=' + element.text;
            for (const XMLELEMENT& item : element.children) text += item.attribute("name") + ':' + item.text + ',';
        }
        return text + ' ';
    }

    // These are the bytes behind ESC $ v: the kind of the planes, their number, and a code and a depth for each.
    std::string planeTable() const
    {
        const std::size_t command = raster.find("\x1B$v");
        return raster.substr(raster.find('W', command) + 1, std::stoul(raster.substr(command + 3, 3)));
    }

    // Each row has the unpacked pixels of each plane; they are empty where the command has no data.
    std::vector<std::vector<std::string>> rows() const
    {
        std::vector<std::vector<std::string>> all(1);
        std::size_t at = raster.find("\x1B*b2M") + 5;
        while (raster.compare(at, 3, "\x1B*b") == 0) {
            std::size_t digits = 0;
            const std::size_t length = std::stoul(raster.substr(at + 3, 10), &digits);
            at += 3 + digits;
            all.back().push_back(unpacked(raster.substr(at + 1, length)));
            if (raster.at(at) == 'W') all.emplace_back();
            at += 1 + length;
        }
        if (!all.back().empty() || raster.substr(at) != "\x1B*rC\x1B$E\x1B%-12345X")
            throw std::runtime_error("the rows don't end with the trailer");
        all.pop_back();
        return all;
    }

    std::vector<std::string> documents;
    std::vector<std::size_t> chunks;  // their lengths
    std::string raster;

private:
    static std::string unpacked(const std::string& packed)
    {
        std::string pixels;
        for (std::size_t at = 0; at < packed.size();) {
            const int count = static_cast<signed char>(packed[at++]);
            if (count >= 0) pixels += packed.substr(at, std::size_t(count) + 1);
            else pixels.append(std::size_t(1 - count), packed.at(at));
            at += count >= 0 ? std::size_t(count) + 1 : 1;
        }
        return pixels;
    }
};
