/*
 * Holds the tables of known plug-ins and builds the lists of those in a directory, by loading each
 * library, asking it for its description and unloading it again. The list functions return what
 * they find and leave the tables as they are; the lookup by job type reads the table of input
 * filters.
 */
#include "kxlib/plugins/table.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"

#include <memory>
#include <optional>

PLUGINTABLE<OUTPUTDRIVERINFO> kxdrivers;
PLUGINTABLE<INPUTFILTERINFO> kxinputfilters;
PLUGINTABLE<DESTINATIONINFO> kxdestinations;
PLUGINTABLE<RENDEREFFECTINFO> rendereffects;
PLUGINTABLE<BOOKFILTERINFO> bookfilters;
PLUGINTABLE<REMOTEFSINFO> remotefs_dll_infos;

// The caller decides whether the plug-in is listed; if not, nothing is loaded. An empty name gives
// null without a log entry.
void* openPluginOf(const std::string& directory, bool listed, const std::string& file_name)
{
    if (listed) return KXDllOpenFile(directory + '/' + file_name);
    if (!file_name.empty()) KXLOG(LOG_LEVEL_ERROR, "There is no plug-in %s", file_name.c_str());
    return nullptr;
}

template <class Info> std::vector<Info> KXGetPluginList(const std::string& directory, const char* get_info)
{
    std::vector<Info> infos;
    for (const DIRENTRY& entry : KXGetDirList(directory)) {
        const std::string& name = entry.name;
        if (!name.ends_with(".so")) continue;
        // Closed at the end of each turn, so an Info must own its data, such as strings, and not
        // point into the library.
        const std::unique_ptr<void, decltype(&KXDllClose)> module(KXDllOpenFile(directory + "/" + name), &KXDllClose);
        if (!module) continue;
        const auto get = KXDllSymbol<std::optional<Info>()>(module.get(), get_info);
        // A library without the entry point is treated like one that returns no description:
        // logged and left out.
        if (std::optional<Info> info = get ? get() : std::nullopt) {
            info->file_name = name;
            infos.push_back(std::move(*info));
        } else {
            KXLOG(LOG_LEVEL_ERROR, "%s gives no description", name.c_str());
        }
    }
    return infos;
}
// The template's body is visible in this file alone, so a type that other files list needs its
// instantiation here.
template std::vector<OUTPUTDRIVERINFO> KXGetPluginList(const std::string&, const char*);
template std::vector<RENDEREFFECTINFO> KXGetPluginList(const std::string&, const char*);

std::vector<INPUTFILTERINFO> KXGetInputFilterList(const std::string& directory)
{
    return KXGetPluginList<INPUTFILTERINFO>(directory, "InputFilterGetInfo");
}

std::vector<DESTINATIONINFO> KXGetDestinationList(const std::string& directory)
{
    return KXGetPluginList<DESTINATIONINFO>(directory, "DestinationGetInfo");
}

std::vector<BOOKFILTERINFO> KXGetBookfilterList(const std::string& directory)
{
    return KXGetPluginList<BOOKFILTERINFO>(directory, "BookfilterGetInfo");
}

std::vector<REMOTEFSINFO> KXGetRemotefsPluginList(const std::string&) { return {}; }

const INPUTFILTERINFO* GetInputfilterInfoByJobtype(unsigned type)
{
    // The first filter in table order wins; the pointer holds only until the table changes.
    for (const INPUTFILTERINFO& info : kxinputfilters.infos)
        if (std::ranges::find(info.job_types, type) != info.job_types.end()) return &info;
    return nullptr;
}
