// RGB to CMYK inside Ghostscript, where half of its time goes on a page with a photograph. Each of its threads would
// work out the same table anew for each page. Here it gets a transform without a table, and its pixels go through one
// that all share.

#include "black_and_white.h"
#include "replaced.h"
#include "rgb_table.h"

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>

namespace {

constexpr std::size_t MOST_PROFILES = 16, MOST_LINKS = 16;  // further ones of a document go Ghostscript's own way

struct RECIPE {
    const std::string *from, *to;  // the profiles' bytes
    cmsUInt32Number intent, flags;
    bool operator==(const RECIPE&) const = default;
};

// The table of one recipe. It lives as long as the process.
class LINK {
public:
    explicit LINK(const RECIPE& recipe) : recipe(recipe) {}

    const RECIPE recipe;
    const cmsContext context = cmsCreateContext(nullptr, nullptr);  // marks the transforms that stand for this link

    const RGBTABLE* table()  // null: the profiles give none
    {
        std::call_once(made_, [this] { make(); });
        return table_;
    }

private:
    void make()
    {
        const auto open = [](const std::string* bytes) {
            return REPLACED(cmsOpenProfileFromMemTHR)(nullptr, bytes->data(), cmsUInt32Number(bytes->size()));
        };
        const cmsHPROFILE from = open(recipe.from), to = open(recipe.to);
        if (const cmsHTRANSFORM exact =
                from && to ? REPLACED(cmsCreateTransformTHR)(nullptr, from, TYPE_RGB_16, to, TYPE_CMYK_16,
                                                             recipe.intent, recipe.flags | cmsFLAGS_NOOPTIMIZE)
                           : nullptr) {
            const bool relative = recipe.intent != INTENT_ABSOLUTE_COLORIMETRIC;
            table_ = new RGBTABLE(exact, relative, relative && inksAreSeenAsLight());
            cmsDeleteTransform(exact);
        }
        for (const cmsHPROFILE profile : {from, to})
            if (profile) cmsCloseProfile(profile);
    }

    std::once_flag made_;
    const RGBTABLE* table_ = nullptr;
};

struct PROFILES {
    std::mutex mutex;  // also over adding to `links`
    std::set<std::string, std::less<>> contents;
    std::map<cmsHPROFILE, const std::string*> open;
    const std::string* device_grey = nullptr;
};
PROFILES& profiles = *new PROFILES;  // never destroyed: a table may be in the making when Ghostscript ends
// filled from the front; read without a lock, since some devices convert pixel by pixel
std::atomic<LINK*> links[MOST_LINKS];

LINK* linkFor(cmsHPROFILE from, cmsHPROFILE to, cmsUInt32Number intent, cmsUInt32Number flags)
{
    const std::lock_guard lock(profiles.mutex);
    if (!profiles.open.contains(from) || !profiles.open.contains(to)) return nullptr;
    const RECIPE recipe{profiles.open[from], profiles.open[to], intent, flags};
    for (std::atomic<LINK*>& link : links) {
        if (!link) {
            link = new LINK(recipe);
            std::thread([made = link.load()] { made->table(); }).detach();  // while Ghostscript reads the picture
        }
        if (link.load()->recipe == recipe) return link;
    }
    return nullptr;
}

}  // namespace

bool isDeviceGrey(cmsHPROFILE profile)
{
    const std::lock_guard lock(profiles.mutex);
    const auto known = profiles.open.find(profile);
    return known != profiles.open.end() && known->second == profiles.device_grey;
}

cmsHPROFILE cmsOpenProfileFromMemTHR(cmsContext context, const void* bytes, cmsUInt32Number size)
{
    const cmsHPROFILE profile = REPLACED(cmsOpenProfileFromMemTHR)(context, bytes, size);
    if (!profile) return profile;
    const std::string_view content(static_cast<const char*>(bytes), size);
    const std::lock_guard lock(profiles.mutex);
    auto known = profiles.contents.find(content);
    if (known == profiles.contents.end() && profiles.contents.size() < MOST_PROFILES)
        known = profiles.contents.emplace(content).first;
    if (known == profiles.contents.end()) return profile;
    profiles.open[profile] = &*known;
    // Ghostscript opens its own before it reads the document.
    if (!profiles.device_grey && cmsGetColorSpace(profile) == cmsSigGrayData) profiles.device_grey = &*known;
    return profile;
}

cmsBool cmsCloseProfile(cmsHPROFILE profile)
{
    {
        const std::lock_guard lock(profiles.mutex);
        profiles.open.erase(profile);
    }
    return REPLACED(cmsCloseProfile)(profile);
}

cmsHTRANSFORM cmsCreateTransformTHR(cmsContext context, cmsHPROFILE from, cmsUInt32Number in, cmsHPROFILE to,
                                    cmsUInt32Number out, cmsUInt32Number intent, cmsUInt32Number flags)
{
    if (const cmsHTRANSFORM keeping = createKeepingTransform(from, in, to, out, intent, flags)) return keeping;
    intent = usualIntent(intent);
    const LINK* const link = in == TYPE_RGB_16 && out == TYPE_CMYK_16 ? linkFor(from, to, intent, flags) : nullptr;
    if (!link) return REPLACED(cmsCreateTransformTHR)(context, from, in, to, out, intent, flags);
    return REPLACED(cmsCreateTransformTHR)(link->context, from, in, to, out, intent, flags | cmsFLAGS_NOOPTIMIZE);
}

void cmsDoTransform(cmsHTRANSFORM transform, const void* from, void* to, cmsUInt32Number pixels)
{
    const cmsContext context = cmsGetTransformContextID(transform);
    for (LINK* const link : links) {
        if (!link) break;
        const RGBTABLE* const table = link->context == context ? link->table() : nullptr;
        if (table && table->convert(cmsGetTransformInputFormat(transform), cmsGetTransformOutputFormat(transform), from,
                                    to, pixels))
            return;
    }
    if (!convertKeeping(transform, from, to, pixels)) REPLACED(cmsDoTransform)(transform, from, to, pixels);
}

// The device for spot colours asks for the format that a transform already has, at each pixel of an RGB picture, and
// would wait for a lock each time.
cmsBool cmsChangeBuffersFormat(cmsHTRANSFORM transform, cmsUInt32Number in, cmsUInt32Number out)
{
    if (cmsGetTransformInputFormat(transform) == in && cmsGetTransformOutputFormat(transform) == out) return TRUE;
    return REPLACED(cmsChangeBuffersFormat)(transform, in, out);
}
