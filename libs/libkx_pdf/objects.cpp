/*
 * Finds an object by its number and returns its text or its decoded stream data. object() follows
 * the cross-reference entry either to an offset in the file or into an object stream, which must
 * itself be found and decoded first. data() may come back to object() for a stream's length or
 * filter, so the two are recursive; streams_in_work_ and the budget of source_ keep that finite.
 */
#include "libs/libkx_pdf/objects.h"

#include "kxlib/log/log.h"
#include "libs/libkx_pdf/filters.h"
#include "libs/libkx_pdf/syntax.h"

#include <algorithm>

// A message stands under the name of the operation that callers know.
#define LOG_READING(wanted, ...)                                                                                    \
    KXLogMessageWithLine(KX_LOG_SOURCE, __LINE__,                                                                   \
                         wanted == WANTED::STREAM ? "KX_pdfReadObjectStream" : "KX_pdfReadObject", LOG_LEVEL_ERROR, \
                         __VA_ARGS__)

namespace pdf {
namespace {

// A stream's length may lie in an object stream, whose own length may not. More streams in work are a loop.
constexpr unsigned most_streams_in_work = 3;
constexpr std::size_t shortest_header = std::string_view("1 0 obj").size();

bool hasName(const OBJECT& object, const char* key, const char* name)
{
    // A null name accepts any object. The value is compared as written, so a reference to a name
    // doesn't match.
    return !name || valueOf(object.text, key) == std::string("/") + name;
}

// An object stream begins with the number and the offset of each of its objects; the offsets count from /First.
std::optional<std::string_view> cutOut(std::string_view data, const std::string& dictionary, const PDFXREF& entry)
{
    // The result is a view into data, so the caller must keep the decoded stream alive while using
    // it.
    const auto first = unsignedOf(valueOf(dictionary, "/First"));
    if (!first || *first > data.size()) return std::nullopt;
    const std::string_view objects = data.substr(*first);
    struct PLACE {
        std::uint64_t number, offset;
    };
    std::vector<PLACE> places;
    for (std::string_view header = data.substr(0, *first);;) {
        // The number must be taken before the offset, as each call removes one object from header.
        // The first thing that isn't a number, or the end of the header, ends the list.
        const auto number = unsignedOf(takeObject(header)), offset = unsignedOf(takeObject(header));
        if (!number || !offset) break;
        places.push_back({*number, *offset});
    }

    // The cross-reference has an index too, but some producers write a wrong one.
    const auto place = std::ranges::find(places, entry.number, &PLACE::number);
    if (place == places.end()) return std::nullopt;
    // An object reaches to the offset of the next one in the header, and the last to the end of
    // the data. For the header "10 0 11 4 ", object 10 is bytes 0 to 3 and object 11 starts at 4.
    // Offsets that don't ascend are refused below.
    const std::uint64_t begin = place->offset, end = place + 1 == places.end() ? objects.size() : place[1].offset;
    if (begin >= end || end > objects.size()) return std::nullopt;
    return objects.substr(begin, end - begin);
}

}  // namespace

std::optional<std::string> OBJECTREADER::content(unsigned number)
{
    std::optional<OBJECT> found = object(number, WANTED::OBJECT);
    if (!found) return std::nullopt;
    // Only a stream has a data offset. Any other object is its text.
    return found->data_offset ? data(*found) : std::move(found->text);
}

std::optional<std::string> OBJECTREADER::stream(unsigned number, const char* type, const char* subtype)
{
    const std::optional<OBJECT> found = object(number, WANTED::STREAM);
    if (!found || !hasName(*found, "/Type", type) || !hasName(*found, "/Subtype", subtype)) return std::nullopt;
    return data(*found);
}

std::string OBJECTREADER::resolvedValue(std::string_view dictionary, std::string_view key)
{
    const std::string value = valueOf(dictionary, key);
    const unsigned number = referenceOf(value);
    // Zero means that the value is no reference and can be used directly.
    if (number == 0) return value;
    const std::optional<OBJECT> found = object(number, WANTED::OBJECT);
    if (!found) return {};
    std::string_view text = found->text;
    // The object's text ends with a space, so just its first object is taken: "3 " gives "3". One
    // reference is followed; if that leads to another, the second comes back as text.
    return takeObject(text);
}

std::optional<OBJECT> OBJECTREADER::object(unsigned number, WANTED wanted)
{
    // Once the budget is spent, no further object is looked up, which also ends a recursion early.
    if (source_.exhausted()) return std::nullopt;
    const PDFXREF* const entry = KX_pdfObjectReference(&pdf_, number);
    if (!entry) {
        LOG_READING(wanted, "Cannot find PDF object %u", number);
        return std::nullopt;
    }
    if (entry->kind == PDF_IN_USE) return objectInFile(*entry, wanted);
    // An object stream holds no streams.
    if (entry->kind == PDF_COMPRESSED && wanted == WANTED::OBJECT) return objectInStream(*entry);
    // Free entries end here without a message, and so do compressed ones wanted as a stream. That
    // stops two objects that claim to lie in one another: the first asks for the second as a
    // stream and gets nothing.
    return std::nullopt;
}

std::optional<OBJECT> OBJECTREADER::objectInFile(const PDFXREF& entry, WANTED wanted)
{
    // A negative value becomes a huge unsigned one, so the single comparison refuses it as well.
    const auto offset = static_cast<std::uint64_t>(entry.value);
    if (offset > source_.size()) {
        LOG_READING(wanted, "Could not seek to object %u", entry.number);
        return std::nullopt;
    }
    if (SCANNER scanner(source_, offset); scanner.objectHeader()) return scanner.objectBody();

    // The failed attempt has moved its scanner on, so a new one reads the line for the message
    // from the same offset.
    const std::string line(SCANNER(source_, offset).line());
    if (line.size() < shortest_header) LOG_READING(wanted, "Could not read object %u", entry.number);
    else if (wanted == WANTED::STREAM) LOG_READING(wanted, "Expected obj got %s instead", line.c_str());
    else LOG_READING(wanted, "Expected obj got %s instead when reading object %u", line.c_str(), entry.number);
    return std::nullopt;
}

std::optional<OBJECT> OBJECTREADER::objectInStream(const PDFXREF& entry)
{
    const std::optional<OBJECT> holder = object(static_cast<unsigned>(entry.value), WANTED::STREAM);
    if (!holder || !hasName(*holder, "/Type", "ObjStm")) return std::nullopt;
    // text points into this string, which must therefore live until the pieces are copied.
    const std::optional<std::string> all = data(*holder);
    if (!all) return std::nullopt;
    std::optional<std::string_view> text = cutOut(*all, holder->text, entry);
    if (!text) {
        LOG_READING(WANTED::OBJECT, "Could not read object %u", entry.number);
        return std::nullopt;
    }
    // Rebuilding the text from pieces gives it the same form as an object read from the file:
    // "<</B\n1>>" becomes "<</B 1>> ". Without a data offset, content() returns it as text.
    OBJECT found;
    while (!text->empty()) appendPiece(found.text, takePiece(*text));
    if (!found.text.ends_with(' ')) found.text += ' ';
    return found;
}

std::optional<std::string> OBJECTREADER::data(const OBJECT& stream)
{
    if (!stream.data_offset) return std::nullopt;
    if (streams_in_work_ == most_streams_in_work) {
        LOG_READING(WANTED::STREAM, "A stream of %s depends on itself", pdf_.path.c_str());
        return std::nullopt;
    }
    // The count is raised only while the values are resolved, because that is where data() can be
    // entered again, for a length that lies in an object stream. A fourth stream inside three
    // others is refused.
    ++streams_in_work_;
    const std::uint64_t length = unsignedOf(resolvedValue(stream.text, "/Length")).value_or(0);
    // A length that is missing, unreadable or 0 gives no encoding, so an empty stream ends in null
    // and not in empty data.
    const auto encoding =
        length == 0 ? std::nullopt
                    : encodingOf(resolvedValue(stream.text, "/Filter"), resolvedValue(stream.text, "/DecodeParms"));
    --streams_in_work_;
    if (!encoding) return std::nullopt;
    return PDF_decode_stream(source_, *stream.data_offset, length, *encoding);
}

}  // namespace pdf
