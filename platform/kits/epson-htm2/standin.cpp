// Stands in for all of Epson's HTM2 modules. It writes the bands that it gets as a PAM picture, with the values that
// were set as comments. Its data are "htm2.json", looked for from the settings file upwards:
//   "modes": [{"first": 400000, "dpi": ["720x720", "720x1440"]}]   runs of print modes; "" is a mode without values
//   "values": {"619": [1024, 1024]}                                what GetValue answers
// A played SetValue is named with its id, as in "EPHR_SetValue 619". GetPmInfoValue is played but not recorded.

#include "kits/common/kit.h"
#include "kits/common/pam.h"
#include "kits/epson-htm2/epson_htm2.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>

namespace {

using standin::PIXELS;

// Plays a halftone module: it offers print modes and values from its data and turns the bands of a
// page into one picture. CreateInstance makes an INSTANCE, which the other calls get as their
// handle and which holds the modes, the values set so far and the open page. Between StartJob and
// EndJob, StartPage checks the layers and opens the picture, BandOut adds rows to it in order, and
// EndPage closes it. The picture's bytes go straight to the write function given to
// CreateInstance.
enum : int { OK = 0, WRITE_REFUSED = 0x11, OUT_OF_ORDER = 0x12, BAD_ARGUMENT = 0x13 };
// The two facts known about a print mode. EnumPmInfoID lists them, and readModes fills them in.
constexpr EPHR_PARAM_ID x_resolution = 302, y_resolution = 303;

standin::KIT kit("htm2");

struct INSTANCE {
    EPHRWRITE write = nullptr;
    void* user = nullptr;
    // Being a map, it lists the modes in rising order. A mode without values has an empty inner
    // map.
    std::map<int, std::map<EPHR_PARAM_ID, int>> modes;
    QJsonObject values;
    // Grows with each accepted SetValue and is copied into every page that starts later, as it is
    // not cleared between pages.
    standin::COMMENTS comments;
    bool in_job = false;
    std::span<const tagEPHR_IMAGE_INFO> images;  // the caller's records, which must live as long as the page
    // Has a value exactly while a page is open.
    std::optional<standin::PAMWRITER> page;
};
INSTANCE& instanceOf(void* handle) { return *static_cast<INSTANCE*>(handle); }

// Each model has its own data, and drivers of several models may ask at once.
QJsonObject dataFor(const std::filesystem::path& settings)
{
    static std::mutex mutex;
    // The lock spans both steps, so that another thread can't load its model's data between the
    // reload and the reading of them.
    const std::lock_guard lock(mutex);
    kit.reload(settings.parent_path());
    return kit.data();
}

void readModes(const QJsonArray& runs, INSTANCE& instance)
{
    for (const QJsonValue& run : runs) {
        // The run counts upwards from here: 400000 with "720x720" and "720x1440" gives modes
        // 400000 and 400001.
        int index = run["first"].toInt();
        // The cast to const keeps the loop from detaching the Qt container.
        for (const QJsonValue& dpi : static_cast<const QJsonArray>(run["dpi"].toArray())) {
            // The mode is entered and the number moves on before the text is parsed, so an entry
            // that isn't a resolution still takes its number.
            auto& mode = instance.modes[index++];
            int x = 0, y = 0;
            if (std::sscanf(qPrintable(dpi.toString()), "%dx%d", &x, &y) == 2)
                mode = {{x_resolution, x}, {y_resolution, y}};
        }
    }
}

// Answers a list in the modules' way: without a place for it only its length.
int answer(const std::vector<int>& numbers, void* to, int* count)
{
    const int size = int(numbers.size());
    // Too small a place is refused without touching the count. For two numbers, a null place gives
    // a count of 2, and a place for one gives BAD_ARGUMENT.
    if (to && *count < size) return BAD_ARGUMENT;
    if (to) std::ranges::copy(numbers, static_cast<int*>(to));
    *count = size;
    return OK;
}

QJsonArray listOf(const std::int32_t* numbers, int count)
{
    QJsonArray list;
    // With a count of 0 the pointer is never read, so it may be null.
    for (int i = 0; i < count; ++i) list.append(numbers[i]);
    return list;
}

// Enters a value into the record of its call, and gives it as the text of a comment.
std::string describeValue(EPHR_PARAM_ID id, const void* data, int count, QJsonObject& fields)
{
    // The id alone decides how the data are read. For all other ids the count means 32-bit
    // numbers, so a text id missing here would be read four times as far as it reaches.
    const bool is_text = id >= 500 && id <= 505, is_bytes = id == 443 || id == 447 || id == 613;
    if (is_text) {
        const auto* const characters = static_cast<const char*>(data);
        // The count is the upper limit, so the text may end earlier with a zero or have none.
        const std::string text(characters, ::strnlen(characters, std::size_t(count)));
        fields["text"] = text.c_str();
        return text;
    }
    if (is_bytes) {
        if (data) fields["bytes"] = kit.bytes(data, std::size_t(count));
        // The comment gives only the size; the bytes themselves go into the record.
        return std::to_string(count) + " bytes";
    }
    const std::span numbers(static_cast<const std::int32_t*>(data), std::size_t(count));
    fields["values"] = listOf(numbers.data(), count);
    std::string text;
    // Numbers are separated by spaces, as in "1024 1024".
    for (const std::int32_t number : numbers) text.append(text.empty() ? "" : " ").append(std::to_string(number));
    return text;
}

QJsonObject describePage(const tagEPHR_BASE_INFO& base, std::span<const tagEPHR_IMAGE_INFO> images,
                         std::span<const tagEPHR_CONVERT_INFO> conversions)
{
    QJsonArray groups, pictures, converts;
    // A page of one layer has 0 groups, and the empty span then never touches the pointer.
    for (const tagEPHR_GROUP_INFO& group : std::span(base.group, std::size_t(base.groups)))
        groups.append(
            QJsonObject{{"inkset", listOf(group.inkset, group.inks)}, {"index", listOf(group.index, group.indexes)}});
    for (const tagEPHR_IMAGE_INFO& image : images)
        pictures.append(QJsonObject{{"xdpi", image.xdpi},
                                    {"ydpi", image.ydpi},
                                    {"width", image.width},
                                    {"height", image.height},
                                    {"cspace", image.cspace},
                                    {"inkset", listOf(image.inkset, image.inks)},
                                    {"bytesPerPixel", image.bytesPerPixel}});
    for (const tagEPHR_CONVERT_INFO& convert : conversions)
        converts.append(QJsonObject{
            {"index", convert.index}, {"inkset", listOf(convert.inkset, convert.inks)}, {"reprod", convert.reprod}});
    return {{"paperWidth", base.paperWidth},
            {"paperLength", base.paperLength},
            {"groups", groups},
            {"images", pictures},
            {"converts", converts}};
}

unsigned samplesOf(const tagEPHR_IMAGE_INFO& image)
{
    // A negative colour space marks samples of two bytes: 8 bytes per pixel are 4 samples there,
    // and 8 samples otherwise.
    return unsigned(image.bytesPerPixel) / (image.cspace < 0 ? 2 : 1);
}

// A letter for each sample that goes into the picture: of the printer's own inks, "p" and "y" are the fluorescent
// ones, and metallic ink is "S" for silver. It is empty for an ink set that no module knows.
std::string_view channelsOf(const tagEPHR_IMAGE_INFO& image)
{
    // Only a set of one entry is looked up. Any other number of inks becomes 0 and ends in the
    // default.
    switch (image.inks == 1 ? image.inkset[0] : 0) {
    case 50: return "RGB";
    case 51: return "CMYK";
    case 100: return "CMYKpy";
    case 218: return "W";
    case 219: return "S";
    default: return "";
    }
}

int startPage(INSTANCE& instance, std::span<const tagEPHR_IMAGE_INFO> images)
{
    if (!instance.in_job || instance.page) return OUT_OF_ORDER;
    // One or two layers are possible, which matches the two places for pixels in writeBand.
    if (images.empty() || images.size() > 2) return BAD_ARGUMENT;
    // Size and depth come from the first image alone, also for a page of two layers.
    standin::PAMPAGE page{.width = unsigned(images[0].width),
                          .height = unsigned(images[0].height),
                          .bits = images[0].cspace < 0 ? 16u : 8u,
                          .comments = instance.comments,
                          .discard = kit.discardsPictures()};
    for (const tagEPHR_IMAGE_INFO& image : images) {
        const std::string_view channels = channelsOf(image);
        // A pixel may have spare samples but not too few: RGB fits into 4 samples, CMYKpy does
        // not.
        if (channels.empty() || channels.size() > samplesOf(image)) return BAD_ARGUMENT;
        // The layers share one picture, so their letters are joined: CMYK and W give CMYKW.
        page.channels += channels;
    }
    instance.images = images;
    // Only an answer of exactly 1 counts as written. The reference to the instance stays valid
    // because the page is a member of it.
    instance.page.emplace(std::move(page), [&instance](const std::uint8_t* data, std::size_t length) {
        auto* const bytes = reinterpret_cast<signed char*>(const_cast<std::uint8_t*>(data));
        return instance.write(instance.user, bytes, int(length)) == 1;
    });
    return OK;
}

int writeBand(INSTANCE& instance, const tagEPHR_AREA_INFO& area, std::span<const tagEPHR_BANDBMP_INFO> bitmaps)
{
    // The rows already in the picture give the only line at which a band may start. A negative top
    // becomes a huge unsigned number and is refused too.
    if (!instance.page || unsigned(area.top) != instance.page->rows()) return OUT_OF_ORDER;
    const tagEPHR_IMAGE_INFO& first = instance.images[0];
    // A band must bring one bitmap for each layer, cover the full width, end within the page and
    // have 0xFF in all its filler bytes.
    if (bitmaps.size() != instance.images.size() || area.left != 0 || area.right != first.width ||
        area.bottom > first.height || std::ranges::count(area.ones, 0xFF) != std::ssize(area.ones))
        return BAD_ARGUMENT;
    for (int row = 0; row < area.bottom - area.top; ++row) {
        // With one layer the second entry stays empty, and the row gets both all the same.
        PIXELS pixels[2] = {};
        for (std::size_t i = 0; i < bitmaps.size(); ++i)
            pixels[i] = {static_cast<const std::uint8_t*>(bitmaps[i].data) + std::size_t(row) * bitmaps[i].bytesPerLine,
                         samplesOf(instance.images[i]), unsigned(channelsOf(instance.images[i]).size())};
        // The rows before the refused one have already been handed to the picture, so a band can
        // be left half written.
        if (!instance.page->row({pixels[0], pixels[1]})) return WRITE_REFUSED;
    }
    return OK;
}

int setInJob(void* handle, bool in_job)
{
    INSTANCE& instance = instanceOf(handle);
    // Asking for the state that already holds is the error: a second StartJob, or an EndJob
    // without a job.
    if (instance.in_job == in_job) return OUT_OF_ORDER;
    instance.in_job = in_job;
    return OK;
}

}  // namespace

STANDIN_EXPORT int EPHR_CreateInstance(void** handle, const char* settings, EPHRWRITE write, void* user)
{
    // Fetched before the call, so the instance takes its modes and values from this copy even if
    // another thread reloads the kit meanwhile.
    const QJsonObject data = dataFor(settings);
    return kit.call("EPHR_CreateInstance", {{"settings", settings}, {"user", user != nullptr}}, [&]() -> int {
        auto* const instance = new INSTANCE{.write = write, .user = user, .values = data["values"].toObject()};
        readModes(data["modes"].toArray(), *instance);
        *handle = instance;
        return OK;
    });
}

STANDIN_EXPORT int EPHR_DeleteInstance(void* handle)
{
    // Deleted before the call is passed on, so the handle is gone whatever the answer. A page
    // still open goes with it.
    delete &instanceOf(handle);
    return kit.call("EPHR_DeleteInstance", {}, []() -> int { return OK; });
}

STANDIN_EXPORT int EPHR_EnumPmIndex(void* handle, int* indices, int* count)
{
    return kit.call("EPHR_EnumPmIndex", {}, [&] {
        std::vector<int> all;
        for (const auto& mode : instanceOf(handle).modes) all.push_back(mode.first);
        return answer(all, indices, count);
    });
}

STANDIN_EXPORT int EPHR_EnumPmInfoID(void*, EPHR_PARAM_ID* ids, int* count)
{
    // The list is the same for all modes, also for those without values.
    return kit.call("EPHR_EnumPmInfoID", {}, [&] { return answer({x_resolution, y_resolution}, ids, count); });
}

STANDIN_EXPORT int EPHR_GetPmInfoValue(void* handle, int index, EPHR_PARAM_ID id, void* values, int* count)
{
    if (const auto played = kit.play("EPHR_GetPmInfoValue")) return int(*played);
    const auto& modes = instanceOf(handle).modes;
    const auto mode = modes.find(index);
    // An unknown mode is an error, but a known mode that lacks the value succeeds with a count of
    // 0.
    if (mode == modes.end()) return BAD_ARGUMENT;
    return answer(mode->second.contains(id) ? std::vector{mode->second.at(id)} : std::vector<int>(), values, count);
}

STANDIN_EXPORT int EPHR_SetValue(void* handle, EPHR_PARAM_ID id, const void* data, int count)
{
    QJsonObject fields{{"id", id}, {"count", count}};
    const std::string text = describeValue(id, data, count, fields);
    // The play name carries the id while the record name does not, so playing and recording are
    // done separately here instead of through kit.call. Without a played result the value is
    // accepted.
    const int result = int(kit.play("EPHR_SetValue " + std::to_string(id)).value_or(OK));
    // A refused value leaves no comment. Setting an id twice adds a second comment and keeps the
    // first.
    if (result == OK) instanceOf(handle).comments.emplace_back(std::to_string(id), text);
    fields["result"] = result;
    kit.record("EPHR_SetValue", fields);
    return result;
}

STANDIN_EXPORT int EPHR_GetValue(void* handle, EPHR_PARAM_ID id, void* data, int* count)
{
    return kit.call("EPHR_GetValue", {{"id", id}, {"count", *count}}, [&]() -> int {
        const QJsonArray values = instanceOf(handle).values.value(QString::number(id)).toArray();
        std::vector<int> numbers;
        for (const QJsonValue& value : values) numbers.push_back(value.toInt());
        // An id that is missing from the data and one with an empty list look alike here, and both
        // are refused. For "619": [1024, 1024] the count becomes 2.
        return numbers.empty() ? BAD_ARGUMENT : answer(numbers, data, count);
    });
}

STANDIN_EXPORT int EPHR_StartJob(void* handle)
{
    return kit.call("EPHR_StartJob", {}, [&] { return setInJob(handle, true); });
}

STANDIN_EXPORT int EPHR_EndJob(void* handle)
{
    return kit.call("EPHR_EndJob", {}, [&] { return setInJob(handle, false); });
}

STANDIN_EXPORT int EPHR_StartPage(void* handle, tagEPHR_BASE_INFO* base, int image_count, tagEPHR_IMAGE_INFO* images,
                                  int convert_count, tagEPHR_CONVERT_INFO* converts)
{
    // A view of the caller's array, which startPage keeps for the bands, so the array must stay in
    // place until the page ends.
    const std::span pictures(images, std::size_t(image_count));
    // The records are described before the order and the arguments are checked, so their pointers
    // must be valid even for a page that is refused.
    return kit.call("EPHR_StartPage", describePage(*base, pictures, {converts, std::size_t(convert_count)}),
                    [&] { return startPage(instanceOf(handle), pictures); });
}

STANDIN_EXPORT int EPHR_BandOut(void* handle, unsigned one, tagEPHR_AREA_INFO* area, int count,
                                tagEPHR_BANDBMP_INFO* bitmaps)
{
    const QJsonObject fields{{"one", int(one)}, {"top", area->top}, {"bottom", area->bottom}, {"bitmaps", count}};
    return kit.call("EPHR_BandOut", fields, [&] {
        return writeBand(instanceOf(handle), *area, {bitmaps, std::size_t(count)});
    });
}

// A page that is ended as complete must have all its lines.
STANDIN_EXPORT int EPHR_EndPage(void* handle, int complete)
{
    return kit.call("EPHR_EndPage", {{"value", complete}}, [&]() -> int {
        std::optional<standin::PAMWRITER>& page = instanceOf(handle).page;
        // With 1 the picture must have all its rows; with 0 any open page may end.
        const bool in_order = page && (page->full() || !complete);
        // The page is closed even when the answer is OUT_OF_ORDER, so a new one can start
        // afterwards.
        page.reset();
        return in_order ? OK : OUT_OF_ORDER;
    });
}
