#pragma once
// The plug-ins of the installation. Filled at start-up, only read afterwards.

#include "kxlib/plugins/plugin_info.h"

#include <string>
#include <vector>

template <class Info> struct PLUGINTABLE {             // filled at start-up, read-only afterwards
    std::string directory;
    std::vector<Info> infos;
    const Info* find(const std::string& file_name) const;   // null: not in the table, never to be loaded
};
extern PLUGINTABLE<OUTPUTDRIVERINFO> kxdrivers;
extern PLUGINTABLE<INPUTFILTERINFO>  kxinputfilters;
extern PLUGINTABLE<DESTINATIONINFO>  kxdestinations;
extern PLUGINTABLE<RENDEREFFECTINFO> rendereffects;
extern PLUGINTABLE<BOOKFILTERINFO>   bookfilters;
extern PLUGINTABLE<REMOTEFSINFO>     remotefs_dll_infos;

std::vector<INPUTFILTERINFO>  KXGetInputFilterList(const std::string& directory);
std::vector<DESTINATIONINFO>  KXGetDestinationList(const std::string& directory);
std::vector<BOOKFILTERINFO>   KXGetBookfilterList(const std::string& directory);
std::vector<REMOTEFSINFO>     KXGetRemotefsPluginList(const std::string& directory);   // always empty
const INPUTFILTERINFO* GetInputfilterInfoByJobtype(unsigned type);                    // or null
