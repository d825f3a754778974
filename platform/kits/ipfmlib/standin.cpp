// Stands in for Canon's library of media and print modes. Its data are "ipfm.json" in the directory that Create gets:
//   "models": the printers that it knows      "table_bytes": the size of every table
//   "media":  "name", "id" (two words), "optimize" and "quality" (masks), "fine" (it has fine text and lines),
//             "resolution" (a mask for each quality bit), "parameters" (three words), "option" (two bytes);
//             "colour_mode" keeps a medium to one list; with "name_length", that is reported and no NUL is written
// A table begins with its name and its arguments as text and then counts up, so a print file shows what it carries.

#include "platform/kits/common/kit.h"
#include "platform/kits/ipfmlib/ipfmlib.h"

#include <algorithm>
#include <cstring>
#include <list>

namespace {

using standin::number;
using U16 = IpfmKit::U16;
using U64 = IpfmKit::U64;
using ID = IpfmKit::ID;
using SEL = IpfmKit::SEL;

constexpr U16 success = 1, refused = 0;
constexpr std::size_t row_word = 2;  // of a media id: the medium's row in the data

standin::KIT kit("ipfm");

// A caller may free its memory without a Terminate, so a handle owns nothing.
struct HANDLE {
    const QJsonObject* data = nullptr;
    bool ready = false;
};

// The result lasts as long as the module does.
const QJsonObject& readData(const char* directory)
{
    static std::mutex mutex;
    static std::list<QJsonObject> known;
    const std::lock_guard lock(mutex);
    kit.reload(directory);
    const auto same = std::ranges::find(known, kit.data());
    return same != known.end() ? *same : known.emplace_back(kit.data());
}

QJsonArray mediaOf(void* handle) { return static_cast<HANDLE*>(handle)->data->value("media").toArray(); }

std::vector<int> rowsOf(void* handle, int colour_mode)
{
    const QJsonArray media = mediaOf(handle);
    std::vector<int> rows;
    for (int row = 0; row < media.size(); ++row)
        if (number(media[row]["colour_mode"], colour_mode) == colour_mode) rows.push_back(row);
    return rows;
}

// Runs a call that needs an initialised handle. Its work says whether it succeeded.
template <class WORK> U16 query(const char* name, void* handle, const QJsonObject& arguments, WORK work)
{
    return kit.call(std::string("IPFML_") + name, arguments,
                    [&] { return static_cast<HANDLE*>(handle)->ready && work() ? success : refused; });
}

// The work of a call about a medium takes that medium's data.
template <class WORK> U16 queryMedium(const char* name, void* handle, int colour_mode, ID id, WORK work)
{
    return query(name, handle, {{"colour_mode", colour_mode}, {"id", id->word[0]}}, [&] {
        const QJsonValue medium = mediaOf(handle).at(id->word[row_word]);
        return medium.isObject() && work(medium);
    });
}

U16 table(const char* name, void* handle, const QString& text, void* buffer, U64* size)
{
    return query(name, handle, {{"table", text}, {"buffer", buffer != nullptr}}, [&] {
        const U64 bytes = number(static_cast<HANDLE*>(handle)->data->value("table_bytes"), 256);
        if (buffer && *size < bytes) return false;
        *size = bytes;
        const std::string start = text.toStdString();
        for (U64 i = 0; buffer && i < bytes; ++i)
            static_cast<char*>(buffer)[i] = i < start.size() ? start[i] : char(i - start.size());
        return true;
    });
}

QString modeText(ID id, SEL selector) { return QString::asprintf(" %d %d %d", id->word[0], selector[0], selector[1]); }

}  // namespace

STANDIN_EXPORT U16 IPFML_Create(const char* model, const char* directory, void* memory, U64* memory_size, void*, char*,
                                U64*)
{
    const QJsonObject& data = readData(directory);
    return kit.call("IPFML_Create", {{"model", model}, {"directory", directory}, {"memory", memory != nullptr}}, [&] {
        if (!model || !data["models"].toArray().contains(model)) return refused;
        if (memory && (*memory_size < sizeof(HANDLE) || std::uintptr_t(memory) % 16 != 0)) return refused;
        if (memory) new (memory) HANDLE{.data = &data};
        *memory_size = sizeof(HANDLE);
        return success;
    });
}

STANDIN_EXPORT U16 IPFML_Init(void* handle)
{
    return kit.call("IPFML_Init", {}, [&] {
        static_cast<HANDLE*>(handle)->ready = true;
        return success;
    });
}

STANDIN_EXPORT U16 IPFML_Terminate(void* handle)
{
    return query("Terminate", handle, {}, [&] {
        static_cast<HANDLE*>(handle)->ready = false;
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_MediaCount(void* handle, int colour_mode, U16* count)
{
    return query("MediaCount", handle, {{"colour_mode", colour_mode}}, [&] {
        *count = U16(rowsOf(handle, colour_mode).size());
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_MediaID(void* handle, int colour_mode, U16 media_number, IPFMMEDIAID* id)
{
    return query("MediaID", handle, {{"colour_mode", colour_mode}, {"number", media_number}}, [&] {
        const std::vector<int> rows = rowsOf(handle, colour_mode);
        if (media_number == 0 || media_number > rows.size()) return false;
        const int row = rows[media_number - 1];
        const QJsonValue words = mediaOf(handle).at(row)["id"];
        *id = {{U16(number(words[0])), U16(number(words[1]))}};
        id->word[row_word] = U16(row);
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_MediaString(void* handle, int colour_mode, ID id, const char*, char* buffer, U64* length)
{
    return queryMedium("MediaString", handle, colour_mode, id, [&](const QJsonValue& medium) {
        const std::string name = medium["name"].toString().toStdString();
        if (name.size() >= *length) return false;
        std::memcpy(buffer, name.c_str(), name.size() + medium["name_length"].isUndefined());
        *length = number(medium["name_length"], std::ssize(name) + 1);
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_FilterOptimizeMode(void* handle, int colour_mode, ID id, U16 bit)
{
    return queryMedium("FilterOptimizeMode", handle, colour_mode, id,
                       [&](const QJsonValue& medium) { return (number(medium["optimize"]) & bit) != 0; });
}

STANDIN_EXPORT U16 IPFML_OptimizeModeOption(void* handle, int colour_mode, ID id, void* option)
{
    return queryMedium("OptimizeModeOption", handle, colour_mode, id, [&](const QJsonValue& medium) {
        const U16 words[4] = {U16(medium["fine"].toBool() ? 0x8000 : 0)};
        std::memcpy(option, words, sizeof words);
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_SupportedPrintQuality(void* handle, int colour_mode, ID id, U16* mask)
{
    return queryMedium("SupportedPrintQuality", handle, colour_mode, id, [&](const QJsonValue& medium) {
        *mask = U16(number(medium["quality"]));
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_SupportedResolution(void* handle, int colour_mode, ID id, U16 quality_bit, U16* mask)
{
    return queryMedium("SupportedResolution", handle, colour_mode, id, [&](const QJsonValue& medium) {
        *mask = U16(number(medium["resolution"][QString::number(quality_bit)]));
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_ResolutionOption(void* handle, int colour_mode, ID id, SEL, void* option)
{
    return queryMedium("ResolutionOption", handle, colour_mode, id, [&](const QJsonValue& medium) {
        for (int i = 0; i < 4; ++i) static_cast<std::uint8_t*>(option)[i] = std::uint8_t(number(medium["option"][i]));
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_SupportedResoParam(void* handle, int colour_mode, ID id, SEL, U16 parameters[4])
{
    return queryMedium("SupportedResoParam", handle, colour_mode, id, [&](const QJsonValue& medium) {
        for (int i = 0; i < 4; ++i) parameters[i] = U16(number(medium["parameters"][i]));
        return true;
    });
}

STANDIN_EXPORT U16 IPFML_TableInputGamma(void* handle, U16 selector, void* buffer, U64* size)
{
    return table("TableInputGamma", handle, QString::asprintf("InputGamma %d", selector), buffer, size);
}

STANDIN_EXPORT U16 IPFML_TableCSC(void* handle, int lut_set, int one, int intent, ID id, SEL selector, void* buffer,
                                  U64* size)
{
    const QString text = QString::asprintf("CSC %d %d %#x", lut_set, one, unsigned(intent)) + modeText(id, selector);
    return table("TableCSC", handle, text, buffer, size);
}

#define INK_TABLE(NAME)                                                                                        \
    STANDIN_EXPORT U16 IPFML_Table##NAME(void* handle, int colour_mode, int lut_set, ID id, SEL selector,      \
                                         void* buffer, U64* size)                                              \
    {                                                                                                          \
        const QString text = QString::asprintf(#NAME " %d %d", colour_mode, lut_set) + modeText(id, selector); \
        return table("Table" #NAME, handle, text, buffer, size);                                               \
    }

INK_TABLE(OutputGamma)
INK_TABLE(ResConv)
INK_TABLE(ED)
INK_TABLE(IndexData)
