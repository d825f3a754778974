#pragma once

#include "kxlib/plugins/plugin_info.h"
#include "kxlib/system/text.h"

#include <algorithm>
#include <vector>

// The plug-ins of one kind as clients see them: "%s Rev %s", ordered without regard to case.
template <class Info> std::vector<PLUGINENTRY> pluginList(const std::vector<Info>& infos)
{
    std::vector<PLUGINENTRY> list;
    for (const Info& info : infos)
        list.push_back({.text = info.display_name + " Rev " + info.version, .file_name = info.file_name});
    std::stable_sort(list.begin(), list.end(),
                     [](const PLUGINENTRY& a, const PLUGINENTRY& b) { return KXLessNoCase(a.text, b.text); });
    return list;
}
