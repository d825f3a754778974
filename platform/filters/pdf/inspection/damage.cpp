#include "damage.h"

#include "fonts.h"

#include <qpdf/Pl_String.hh>

#include <algorithm>
#include <set>
#include <vector>
#include <zlib.h>

namespace {

// Unpacks a stream of the document only to see how its data end. Some programs write a wrong checksum or none, so a bad
// end alone doesn't mean that data are lost.
class ZLIBFINDER : public Pipeline {
public:
    ZLIBFINDER(QPDFObjectHandle stream, std::uint64_t& allowance) : Pipeline("packed data", nullptr), most_(allowance)
    {
        ::inflateInit(&zlib_);
        stream.pipeStreamData(this, 0, qpdf_dl_none, true);
        allowance -= std::min(allowance, size());
    }
    ~ZLIBFINDER() override { ::inflateEnd(&zlib_); }
    ZLIBFINDER(const ZLIBFINDER&) = delete;

    void write(const unsigned char* data, std::size_t size) override
    {
        zlib_.next_in = const_cast<unsigned char*>(data);
        zlib_.avail_in = unsigned(size);
        do {
            zlib_.next_out = unpacked_.data();
            zlib_.avail_out = unsigned(unpacked_.size());
            if (result_ == Z_OK || result_ == Z_BUF_ERROR) result_ = ::inflate(&zlib_, Z_NO_FLUSH);
            if (zlib_.total_out > most_) result_ = Z_STREAM_END;
        } while (result_ == Z_OK && zlib_.avail_out == 0);
    }
    void finish() override {}

    bool failed() const { return result_ == Z_DATA_ERROR; }
    bool hasChecksum() const { return result_ == Z_STREAM_END && zlib_.total_out <= most_; }  // and it is right
    std::uint64_t size() const { return zlib_.total_out; }

private:
    const std::uint64_t most_;
    z_stream zlib_{};
    int result_ = Z_OK;
    std::vector<unsigned char> unpacked_ = std::vector<unsigned char>(64 << 10);
};

// JBIG2 data are segments, each with its length. Ghostscript leaves out one whose end is missing.
bool isCutJbig2(QPDFObjectHandle stream)
{
    std::string data;
    Pl_String pipeline("segments", nullptr, data);
    stream.pipeStreamData(&pipeline, 0, qpdf_dl_none, true);

    constexpr std::size_t shortest_head = 11;
    std::size_t at = 0;
    const auto take = [&](unsigned bytes) {
        std::uint64_t value = 0;
        for (; bytes; --bytes, ++at) value = value << 8 | (at < data.size() ? std::uint8_t(data[at]) : 0);
        return value;
    };
    while (at + shortest_head <= data.size()) {
        const std::uint64_t number = take(4), flags = take(1);
        std::uint64_t referred = take(1) >> 5;
        if (referred == 7) {  // the count is longer, and followed by a bit for each and one more
            --at;
            referred = take(4) & 0x1FFF'FFFF;
            at += referred / 8 + 1;
        }
        at += referred * (number <= 0x100 ? 1 : number <= 0x1'0000 ? 2 : 4);
        at += flags & 0x40 ? 4 : 1;  // its page
        const std::uint64_t length = take(4);
        if (length == 0xFFFF'FFFF) return false;  // up to the end
        at += length;
    }
    return at > data.size();
}

// Whether a drawing holds what isn't an operator.
class NONSENSEFINDER : public QPDFObjectHandle::ParserCallbacks {
public:
    void handleObject(QPDFObjectHandle object) override
    {
        static const std::set<std::string> operators{
            "b",  "B",  "b*", "B*", "BDC", "BI",  "BMC", "BT", "BX", "c",  "cm", "CS", "cs", "d",  "d0",
            "d1", "Do", "DP", "EI", "EMC", "ET",  "EX",  "f",  "F",  "f*", "G",  "g",  "gs", "h",  "i",
            "ID", "j",  "J",  "K",  "k",   "l",   "m",   "M",  "MP", "n",  "q",  "Q",  "re", "RG", "rg",
            "ri", "s",  "S",  "SC", "sc",  "SCN", "scn", "sh", "T*", "Tc", "Td", "TD", "Tf", "Tj", "TJ",
            "TL", "Tm", "Tr", "Ts", "Tw",  "Tz",  "v",   "w",  "W",  "W*", "y",  "'",  "\""};
        found |= object.isOperator() && !operators.contains(object.getOperatorValue());
    }
    void handleEOF() override {}
    bool found = false;
};

// Ghostscript takes what it needs from a picture's data, and says nothing when a hole in them has made them longer.
bool isDamagedPicture(QPDFObjectHandle picture, std::uint64_t& allowance)
{
    if (isPackedAs("/JBIG2Decode", picture)) return isCutJbig2(picture);
    if (!isPackedAs("/FlateDecode", picture)) return false;
    const ZLIBFINDER data(picture, allowance);
    if (!data.failed()) return false;
    QPDFObjectHandle dictionary = picture.getDict();
    const auto number = [&](const char* key) {
        return dictionary.getKey(key).isInteger() ? std::uint64_t(dictionary.getKey(key).getIntValue()) : 0;
    };
    const std::uint64_t bits = number("/Width") * std::max<std::uint64_t>(number("/BitsPerComponent"), 1);
    constexpr unsigned most_channels = 32;
    for (unsigned channels = 1; channels <= most_channels; ++channels)
        for (const unsigned predictor : {0, 1})  // a byte before each row
            if (data.size() == number("/Height") * ((bits * channels + 7) / 8 + predictor)) return false;
    return true;
}

bool holdsNonsense(QPDFObjectHandle stream)
{
    NONSENSEFINDER finder;
    try {
        QPDFObjectHandle::parseContentStream(stream, &finder);
    } catch (const std::exception&) {
        return true;
    }
    return finder.found;
}

}  // namespace

USES DAMAGEFINDER::drawing(QPDFObjectHandle streams, QPDFObjectHandle resources)
{
    bool has_checksums = false;
    for (QPDFObjectHandle& stream : partsOf(streams)) {
        if (!stream.isStream() || !isPackedAs("/FlateDecode", stream)) continue;
        const ZLIBFINDER data(stream, allowance_);
        if (data.failed() && holdsNonsense(stream)) return DAMAGED;
        has_checksums |= data.hasChecksum();
    }
    bool damaged = false;
    if (has_checksums && resources.isDictionary())
        forEach(resources.getKey("/Font"),
                [&](const std::string&, QPDFObjectHandle font) { damaged |= isDamagedFont(font); });
    return damaged ? DAMAGED : 0;
}

// Ghostscript leaves out the letters that it can't read. Only a checksum tells of most damages, and it counts where the
// program that wrote the drawing has written a right one there.
bool DAMAGEFINDER::isDamagedFont(QPDFObjectHandle font)
{
    QPDFObjectHandle data = embeddedDataOf(font);
    if (data.isNull() || !isPackedAs("/FlateDecode", data)) return false;
    const auto [known, fresh] = fonts_.try_emplace(data.getObjGen());
    if (fresh) known->second = ZLIBFINDER(data, allowance_).failed();
    return known->second;
}

USES DAMAGEFINDER::picture(QPDFObjectHandle picture)
{
    if (!picture.isStream()) return 0;
    QPDFObjectHandle mask = picture.getDict().getKey("/SMask");
    const bool damaged =
        isDamagedPicture(picture, allowance_) || (mask.isStream() && isDamagedPicture(mask, allowance_));
    return damaged ? DAMAGED : 0;
}
