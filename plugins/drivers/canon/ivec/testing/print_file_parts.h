#pragma once
// Takes an IVEC print file apart for tests. What doesn't fit the format throws.

#include "plugins/drivers/canon/common/testing/raster_reader.h"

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

    auto rows() const { return rowsOfRaster(raster); }

    std::vector<std::string> documents;
    std::vector<std::size_t> chunks;  // their lengths
    std::string raster;
};
