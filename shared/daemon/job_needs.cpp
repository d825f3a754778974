#include "shared/daemon/job_needs.h"

#include "kxlib/colour/colours.h"
#include "kxlib/files/membuf.h"
#include "kxlib/files/stream.h"
#include "kxlib/items/server.h"
#include "kxlib/system/crypto.h"
#include "shared/render/job/job_pagesetup.h"

#include <algorithm>
#include <filesystem>

namespace {

constexpr unsigned needed_classes[] = {
    TYPE_PAGESETUP,      TYPE_PRINTER,         TYPE_KXCOMBOCOLOUR,    TYPE_INPUTFILTER, TYPE_USERGUI,
    TYPE_REPLACECOLOURS, TYPE_SEPARATIONTABLE, TYPE_COLOURADJUSTMENT, TYPE_ICCTWEAKSET, TYPE_PAPERPROFILE,
    TYPE_KXDOTGAINCURVE, TYPE_CALCHECKCHART,   TYPE_MEDIASETUP,       TYPE_JOBTICKET};

template <unsigned Type>
void changeAttached(KXATTACHED<ItemOf<Type>>& copy, const std::function<void(PACKETITEM&)>& change)
{
    if (!copy) return;
    PACKETITEM item = PACKETITEM::make<Type>(*copy);
    change(item);
    copy = std::move(*item.get<Type>());
}

}  // namespace

std::vector<ITEMNAME> itemsNamedBy(const PACKETITEM& item)
{
    std::vector<ITEMNAME> names;
    if (const KXJOB* const job = item.get<TYPE_KXJOB>()) names.push_back({TYPE_PAGESETUP, job->pagesetup_key});
    for (const PACKETREFERENCE& reference : item.references()) names.push_back({reference.type, reference.key});
    std::erase_if(names, [](const ITEMNAME& name) {
        return !name.key.isSet() || std::ranges::count(needed_classes, name.type) == 0;
    });
    return names;
}

std::vector<ICCFILE*> profilesOf(PACKETITEM& item)
{
    std::vector<ICCFILE*> fields;
    if (auto* const setup = item.get<TYPE_PAGESETUP>())
        fields = {&setup->press_profile, &setup->rgb_profile, &setup->output_profile, &setup->devicelink_profile};
    if (auto* const media = item.get<TYPE_MEDIASETUP>()) fields = {&media->output_profile, &media->devicelink_profile};
    if (auto* const ticket = item.get<TYPE_JOBTICKET>()) fields = {&ticket->press_profile, &ticket->rgb_profile};
    if (auto* const tweaks = item.get<TYPE_ICCTWEAKSET>())
        fields = {&tweaks->source_profile, &tweaks->destination_profile};
    // for previews
    if (auto* const settings = item.get<TYPE_SYSTEMSETTINGS>()) fields.push_back(&settings->match_profile);
    std::erase_if(fields, [](const ICCFILE* name) { return name->empty(); });
    return fields;
}

void nameUsualProfile(PACKETITEM& item, const SYSTEMSETTINGS& settings)
{
    if (MEDIASETUP* const media = item.get<TYPE_MEDIASETUP>(); media && media->output_profile.empty())
        media->output_profile = usualOutputProfile(media->colourspace, settings);
    if (PAGESETUP* const setup = item.get<TYPE_PAGESETUP>())
        nameUsualProfiles(setup->press_profile, setup->rgb_profile, settings);
    if (JOBTICKET* const ticket = item.get<TYPE_JOBTICKET>())
        nameUsualProfiles(ticket->press_profile, ticket->rgb_profile, settings);
}

std::string* logoOf(PACKETITEM& item)
{
    const auto pathIn = [](auto* setup) -> std::string* {
        const bool printed = setup && setup->options2 & OPTION2_LOGO && setup->logo && !setup->logo->path.empty();
        return printed ? &setup->logo->path : nullptr;
    };
    return item.type() == TYPE_PAGESETUP ? pathIn(item.get<TYPE_PAGESETUP>()) : pathIn(item.get<TYPE_JOBTICKET>());
}

void eachAttachedItem(KXJOB& job, const std::function<void(PACKETITEM& item)>& change)
{
    changeAttached<TYPE_JOBTICKET>(job.jobticket, change);
    changeAttached<TYPE_PAGESETUP>(job.pagesetup, change);
    changeAttached<TYPE_MEDIASETUP>(job.media, change);
}

std::vector<std::string*> pathsOf(KXJOB& job)
{
    std::vector<std::string*> paths{&job.imaged_preview, &job.rendered_preview};
    for (auto* const pages : {&job.input_pages, &job.output_pages})
        for (RIPJOBPAGE& page : *pages)
            for (auto* const files : {&page.received_files, &page.files, &page.further_files})
                for (PAGEFILE& file : *files) paths.push_back(&file.path);
    std::erase_if(paths, [](const std::string* path) { return path->empty(); });
    return paths;
}

std::string digestOf(const PACKETITEM& item)
{
    KXMEMBUF bytes;
    MakePacketDataFromItem(item, bytes);
    return sha256Hex({reinterpret_cast<const char*>(bytes.ptr()), bytes.size()});
}

// The digest of the digests of its blocks, so that a large file needs no memory.
std::optional<std::string> digestOfFile(const std::string& path)
{
    std::error_code error;
    const KXFILE file = std::filesystem::is_regular_file(path, error) ? KX_fopen(path, "rb") : nullptr;
    if (!file) return std::nullopt;
    std::string block(256 << 10, '\0'), digests;
    while (const std::size_t got = std::fread(block.data(), 1, block.size(), file.get()))
        digests += sha256Hex({block.data(), got});
    return std::ferror(file.get()) ? std::nullopt : std::optional(sha256Hex(digests));
}
