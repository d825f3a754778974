#include "programs/ovserver/inputs/ipp_message.h"

#include <algorithm>

constexpr std::size_t longest_request = 1 << 20;       // attributes without the document

bool readIPPRequest(IPPREQUEST& request, const std::function<bool(void* to, std::size_t size)>& read)
{
    std::size_t size = 0;
    const auto number = [&](unsigned bytes, std::uint32_t& value) {
        std::uint8_t raw[4];
        if (!read(raw, bytes)) return false;
        value = 0;
        for (unsigned i = 0; i < bytes; ++i) value = value << 8 | raw[i];
        size += bytes;
        return size < longest_request;
    };
    const auto text = [&](std::string& to) {
        std::uint32_t length = 0;
        if (!number(2, length)) return false;
        to.resize(length);
        size += length;
        return length == 0 || read(to.data(), length);
    };
    std::uint32_t version = 0, operation = 0, tag = 0;
    if (!number(2, version) || !number(2, operation) || !number(4, request.id)) return false;
    request.version = static_cast<std::uint16_t>(version);
    request.operation = static_cast<std::uint16_t>(operation);

    std::string name, value, of;               // `of`: the attribute that a value without a name belongs to
    while (number(1, tag)) {
        if (tag == IPP_END) return true;
        if (tag < 0x10) continue;              // a group begins
        if (!text(name) || !text(value)) return false;
        if (!name.empty()) of = name;
        int integer = 0;
        if (value.size() == 4)
            for (const char c : value) integer = static_cast<int>(static_cast<unsigned>(integer) << 8 | static_cast<unsigned char>(c));
        if (tag == IPP_CHARSET && of == "attributes-charset") request.charset = value;
        else if (tag == IPP_LANGUAGE && of == "attributes-natural-language") request.language = value;
        else if (tag == IPP_URI && of == "printer-uri") request.printer_uri = value;
        else if (tag == IPP_URI && of == "job-uri") request.job_uri = value;
        else if (of == "job-name") request.job_name = value;
        else if (of == "requesting-user-name") request.user_name = value;
        else if (tag == IPP_INTEGER && of == "job-id") request.job_id = integer;
        else if (tag == IPP_INTEGER && (of == "copies" || of == "job-impressions")) request.copies = integer;
        else if (tag == IPP_KEYWORD && of == "requested-attributes") request.requested.push_back(value);
    }
    return false;
}

IPPREPLY::IPPREPLY(const IPPREQUEST& request, unsigned status)
{
    bytes_.putUShort(request.version);
    bytes_.putUShort(static_cast<std::uint16_t>(status));
    bytes_.putULong(request.id);
    group(IPP_GROUP_OPERATION);
    text(IPP_CHARSET, "attributes-charset", request.charset);
    text(IPP_LANGUAGE, "attributes-natural-language", request.language);
}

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

const KXMEMBUF& IPPREPLY::end()
{
    group(IPP_END);
    return bytes_;
}
