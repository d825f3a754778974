/*
 * Translates between the bytes of IPP and the structures IPPREQUEST and IPPREPLY. readIPPRequest()
 * pulls numbers and texts through the caller's function, hands each value to takeAttribute() and
 * stops right behind the end tag, so that the document is next to be read. A reply begins with
 * values from its request and grows in one buffer: a group tag first, then the attributes of that
 * group, and end() last.
 */
#include "programs/ovserver/inputs/ipp_message.h"

#include "kxlib/system/text.h"

#include <algorithm>

constexpr std::size_t longest_request = 16 << 20;  // attributes without the document
constexpr std::size_t longest_name = 255,
                      longest_value = 1023;  // as the protocol has them; of more the rest is left out

// Two lengths of 16 bits, each before its text: the language and the name.
static std::string withoutLanguage(const std::string& value)
{
    if (value.size() < 4) return {};
    const std::size_t language = static_cast<unsigned char>(value[0]) << 8 | static_cast<unsigned char>(value[1]);
    // The bytes 0 2 "en" 0 3 "job" give "job", from position 4 + 2. A language length beyond the
    // value gives an empty text, and the second length isn't looked at.
    return value.substr(std::min(value.size(), 4 + language));
}

// A value counts only if both its tag and its name match; others are ignored. Of several values
// for a single field the last one stays, while requested-attributes collects them.
static void takeAttribute(IPPREQUEST& request, std::uint32_t tag, const std::string& name, const std::string& value)
{
    if (tag == IPP_INTEGER && value.size() == 4) {
        std::uint32_t bits = 0;
        // The highest byte comes first: 0 0 1 2 is 258. The unsigned loop variable keeps bytes
        // from 0x80 on from being extended with their sign.
        for (const unsigned char byte : value) bits = bits << 8 | byte;
        const int number = static_cast<int>(bits);
        if (name == "job-id") request.job_id = number;
        if (name == "job-media-sheets") request.media_sheets = number;
        if (name == "copies") request.copies = number;
    } else if (tag == IPP_BOOLEAN) {
        if (name == "ipp-attribute-fidelity") request.needs_all_attributes = value == "\1";
    } else if (tag == IPP_RANGE) {
        if (name == "page-ranges") request.has_page_ranges = true;
    } else if (tag == IPP_NAME || tag == IPP_NAME_WITH_LANGUAGE) {
        const std::string text = tag == IPP_NAME ? value : withoutLanguage(value);
        if (name == "job-name") request.job_name = cutText(text, longest_name);
        if (name == "requesting-user-name") request.user_name = cutText(text, longest_name);
    } else if (tag == IPP_URI) {
        if (name == "printer-uri") request.printer_uri = value;
        if (name == "job-uri") request.job_uri = value;
    } else if (tag == IPP_CHARSET && name == "attributes-charset") {
        request.charset = cutText(value, longest_name);
    } else if (tag == IPP_LANGUAGE && name == "attributes-natural-language") {
        request.language = cutText(value, longest_name);
    } else if (tag == IPP_KEYWORD && name == "requested-attributes") {
        constexpr std::size_t most_requested = 200;
        if (request.requested.size() < most_requested && value.size() <= longest_name)
            request.requested.push_back(value);
    }
}

bool readIPPRequest(IPPREQUEST& request, const std::function<bool(void* to, std::size_t size)>& read)
{
    std::size_t size = 0;
    // Reads a number of up to 4 bytes, highest byte first, and counts it towards longest_request.
    // Reaching that limit fails like a broken connection.
    const auto number = [&](unsigned bytes, std::uint32_t& value) {
        std::uint8_t raw[4];
        if (!read(raw, bytes)) return false;
        value = 0;
        for (unsigned i = 0; i < bytes; ++i) value = value << 8 | raw[i];
        size += bytes;
        return size < longest_request;
    };
    const auto text = [&](std::string& to, std::size_t longest) {
        std::uint32_t length = 0;
        if (!number(2, length)) return false;
        // Counted in full, even what is left out below. The next number() then checks the sum.
        size += length;
        to.resize(std::min<std::size_t>(length, longest));
        if (!to.empty() && !read(to.data(), to.size())) return false;
        char rest[1024];
        // What doesn't fit must still be read, or the next tag would be sought inside this text.
        // Of a name with 300 bytes, 255 are kept and 45 dropped here.
        for (std::size_t left = length - to.size(), part; left > 0; left -= part)
            if (part = std::min(left, sizeof rest); !read(rest, part)) return false;
        return true;
    };
    std::uint32_t version = 0, operation = 0, tag = 0;
    if (!number(2, version) || !number(2, operation) || !number(4, request.id)) return false;
    request.version = static_cast<std::uint16_t>(version);
    request.operation = static_cast<std::uint16_t>(operation);

    std::string name, value, of;  // `of`: the attribute that a value without a name belongs to
    while (number(1, tag)) {
        if (tag == IPP_END) return true;
        // Such a tag stands alone, without name and value.
        if (tag < 0x10) continue;  // a group begins
        if (!text(name, longest_name) || !text(value, longest_value)) return false;
        if (!name.empty()) of = name;
        takeAttribute(request, tag, of, value);
    }
    return false;
}

// The client matches the reply by the request's id. The protocol wants charset and language as the
// first two attributes, in this order.
IPPREPLY::IPPREPLY(const IPPREQUEST& request, unsigned status)
{
    bytes_.putUShort(request.version);
    bytes_.putUShort(static_cast<std::uint16_t>(status));
    bytes_.putULong(request.id);
    group(IPP_GROUP_OPERATION);
    text(IPP_CHARSET, "attributes-charset", request.charset);
    text(IPP_LANGUAGE, "attributes-natural-language", request.language);
}

// Writes all that precedes a value. The caller must append exactly `size` bytes next, or the
// client misreads everything after them.
void IPPREPLY::head(std::uint8_t tag, std::string_view name, std::size_t size)
{
    bytes_.putc(tag);
    bytes_.putUShort(static_cast<std::uint16_t>(name.size()));
    bytes_.puts(name);
    bytes_.putUShort(static_cast<std::uint16_t>(size));
}

void IPPREPLY::texts(std::uint8_t tag, std::string_view name, std::initializer_list<std::string_view> values)
{
    for (const std::string_view value : values) {
        const std::string_view cut = value.substr(0, 1023);
        head(tag, name, cut.size());
        bytes_.puts(cut);
        name = {};
    }
}

void IPPREPLY::numbers(std::uint8_t tag, std::string_view name, std::initializer_list<int> values)
{
    for (const int value : values) {
        head(tag, name, 4);
        bytes_.putULong(static_cast<std::uint32_t>(value));
        name = {};
    }
}

void IPPREPLY::boolean(std::string_view name, bool value)
{
    head(IPP_BOOLEAN, name, 1);
    bytes_.putc(value);
}

void IPPREPLY::range(std::string_view name, int lower, int upper)
{
    head(IPP_RANGE, name, 8);
    bytes_.putULong(static_cast<std::uint32_t>(lower));
    bytes_.putULong(static_cast<std::uint32_t>(upper));
}

// Nests media-size in the collection `name`. Each member is its name, sent as a value, followed by
// its own value. Apart from the first, all have empty names, since a name would begin a new
// attribute. The two ends close media-size, then the whole.
void IPPREPLY::sheetSize(std::string_view name, int width, int height)
{
    constexpr std::uint8_t begin = 0x34, end = 0x37, member = 0x4A;
    const auto value = [&](std::string_view of, int size) {
        text(member, {}, of);
        number(IPP_INTEGER, {}, size);
    };
    head(begin, name, 0);
    text(member, {}, "media-size");
    head(begin, {}, 0);
    value("x-dimension", width);
    value("y-dimension", height);
    head(end, {}, 0);
    head(end, {}, 0);
}

// Each call adds an end tag, so call it once, after the last attribute. The reference is valid as
// long as the reply lives.
const KXMEMBUF& IPPREPLY::end()
{
    group(IPP_END);
    return bytes_;
}
