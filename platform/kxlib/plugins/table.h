#pragma once
// The plug-ins of the installation. Filled at start-up, only read afterwards.

#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/plugin_info.h"

#include <algorithm>
#include <string>
#include <vector>

template <class Info> struct PLUGINTABLE {
    std::string directory;
    std::vector<Info> infos;
    const Info* find(const std::string& file_name) const  // null: not in the table, never to be loaded
    {
        const auto found = std::ranges::find(infos, file_name, &Info::file_name);
        return found == infos.end() || file_name.empty() ? nullptr : &*found;
    }
};
extern PLUGINTABLE<OUTPUTDRIVERINFO> kxdrivers;
extern PLUGINTABLE<INPUTFILTERINFO> kxinputfilters;
extern PLUGINTABLE<DESTINATIONINFO> kxdestinations;
extern PLUGINTABLE<RENDEREFFECTINFO> rendereffects;
extern PLUGINTABLE<BOOKFILTERINFO> bookfilters;
extern PLUGINTABLE<REMOTEFSINFO> remotefs_dll_infos;

// Loads a plug-in that the table lists. The name may come from anybody: null after logging for any other, and for a
// module that doesn't load. KXDllClose lets it go.
void* openPluginOf(const std::string& directory, bool listed, const std::string& file_name);
template <class Info> void* KXDllOpen(const PLUGINTABLE<Info>& table, const std::string& file_name)
{
    return openPluginOf(table.directory, table.find(file_name) != nullptr, file_name);
}

// The descriptions of the ".so" files of a directory, in the order of names. `get_info` is the entry point that gives
// one. A module that fails is logged and left out; a missing directory gives an empty list.
template <class Info> std::vector<Info> KXGetPluginList(const std::string& directory, const char* get_info);

std::vector<INPUTFILTERINFO> KXGetInputFilterList(const std::string& directory);
std::vector<DESTINATIONINFO> KXGetDestinationList(const std::string& directory);
std::vector<BOOKFILTERINFO> KXGetBookfilterList(const std::string& directory);
std::vector<REMOTEFSINFO> KXGetRemotefsPluginList(const std::string& directory);  // always empty
const INPUTFILTERINFO* GetInputfilterInfoByJobtype(unsigned type);                // or null
