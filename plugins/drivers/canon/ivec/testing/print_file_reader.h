/*
 * Splits a print file into its XML documents and raster chunks, joins the chunks and then reads
 * the raster's commands. The constructor does all of this in file order, and the helpers pass one
 * STREAMREADER along, each leaving it where the next must begin. The results stay in public fields
 * for the tests, while parameters() and configuration() parse a stored document again on request.
 */
#pragma once
// Reads an IVEC print file from its first byte to its last, as a strict printer would. What doesn't fit throws.

#include "plugins/drivers/canon/common/testing/raster_reader.h"

#include "kxlib/xml/xml.h"

struct IVECFILE {
    static constexpr std::size_t shortest_chunk = 131072;  // bytes; only the last chunk may be shorter

    explicit IVECFILE(std::string_view bytes)
    {
        STREAMREADER file{bytes};
        for (const char* operation : {"StartJob", "SetJobConfiguration", "SetConfiguration"})
            readDocument(file, operation);
        // At least one chunk is required. A job with two chunks has six documents: three before
        // the data, one for each chunk, and EndJob.
        for (bool more = true; more;) more = readChunk(file);
        file.require(readDocument(file, "EndJob").child("ivec:impression_num").text == "1", "one impression");
        file.require(file.rest.empty(), "nothing behind EndJob");
        // The raster is read only after the chunks are joined, so its rows can be followed across
        // chunk borders.
        readRaster();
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
            // The five characters cut off are "ivec:". Spaces around each pair let a test search
            // for " name=value " without matching part of a longer value.
            text += ' ' + element.name.substr(5) + '=' + element.text;
            for (const XMLELEMENT& item : element.children) text += item.attribute("name") + ':' + item.text + ',';
        }
        return text + ' ';
    }

    struct PLANE {
        int code;  // of the ink or the colour component
        unsigned bits;
    };

    std::vector<std::string> documents;
    std::vector<std::size_t> chunks;  // their lengths
    std::string raster;               // all chunks, joined
    int format = 0;                   // 2: RGB, 3: CMYK, 4: screened inks
    std::vector<PLANE> planes;
    unsigned x_dpi = 0, y_dpi = 0;
    std::vector<RASTERROW> rows;

private:
    // The result is the parameters of the document.
    XMLELEMENT readDocument(STREAMREADER& file, const std::string& operation)
    {
        // The search for the end runs on a copy. The file itself moves only once the length is
        // known, as the difference between the two rests.
        STREAMREADER ahead = file;
        ahead.expect("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<cmd xmlns:ivec=\"");
        while (!ahead.skip("</cmd>")) {
            // Text in CDATA is jumped over, so a "</cmd>" or a line break inside it doesn't count.
            if (ahead.skip("<![CDATA[")) ahead.take(ahead.rest.find("]]>"));
            file.require(ahead.take(1) != "\n", "a document without line breaks");
        }
        documents.emplace_back(file.take(file.rest.size() - ahead.rest.size()));

        // The element is kept as a copy, because the tree that KXXmlRead returns is gone after
        // this statement.
        const XMLELEMENT contents = KXXmlRead(documents.back()).child("ivec:contents");
        const XMLELEMENT& set = contents.child("ivec:param_set");
        file.require(contents.child("ivec:operation").text == operation, operation);
        file.require(set.attribute("servicetype") == "print", "the print service");
        file.require(set.child("ivec:jobID").text == "00000002", "the job's number");
        return set;
    }

    // The result tells whether another chunk follows.
    bool readChunk(STREAMREADER& file)
    {
        const XMLELEMENT set = readDocument(file, "SendData");
        const bool more = set.child("ivec:continue").text == "ON";
        file.require(more || set.child("ivec:continue").text == "OFF", "ON or OFF");
        file.require(set.child("ivec:format").text == "SGRaster", "SGRaster");
        chunks.push_back(STREAMREADER{set.child("ivec:datasize").text}.number());
        // Only a chunk with a successor must reach 131072 bytes; with OFF any length passes.
        file.require(!more || chunks.back() >= shortest_chunk, "a full chunk");
        file.require(file.rest.starts_with('\033'), "a chunk that begins with a command");
        raster += file.take(chunks.back());
        return more;
    }

    void readRaster()
    {
        STREAMREADER stream{raster};
        stream.expect("\033%-12345X\033%0A\033E");
        readPlaneBlock(stream);
        readResolution(stream);
        stream.expect("\033*p0X\033*p0Y\033*r1A");
        rows = readRows(stream);
        // The planes must be known by now, so the plane block is read before the rows. A raster
        // without rows is accepted.
        stream.require(rows.empty() || rows[0].size() == planes.size(), "a command for each plane");
    }

    void readPlaneBlock(STREAMREADER& stream)
    {
        stream.expect("\033$v");
        const unsigned length = stream.number();
        stream.expect("W");
        format = stream.take(1)[0];
        // The format and the number of planes are raw bytes, not digits. With four planes the
        // length must be 2 + 2 * 4 = 10.
        planes.resize(std::size_t(stream.take(1)[0]));
        stream.require(length == 2 + 2 * planes.size(), "two bytes for each plane");
        for (PLANE& plane : planes) plane = {stream.take(1)[0], unsigned(stream.take(1)[0])};
    }

    void readResolution(STREAMREADER& stream)
    {
        // One command may set both directions, so "\033*t600R" gives 600 by 600; otherwise x and y
        // must follow separately, in that order.
        if (stream.skip("\033*t")) {
            x_dpi = y_dpi = stream.number();
            stream.expect("R");
            return;
        }
        stream.expect("\033$r");
        x_dpi = stream.number();
        stream.expect("X\033$r");
        y_dpi = stream.number();
        stream.expect("Y");
    }
};
