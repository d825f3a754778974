/*
 * Fills the global tables of output drivers, input filters, remote file systems and render effects
 * from their plug-in directories. The first two directories come from the server variables, which
 * must therefore be set before.
 */
#include "shared/daemon/daemon.h"

#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/table.h"

#include <algorithm>
#include <filesystem>

int KXInitialisePrinters()
{
    kxdrivers.directory = KXGetVariables()->driver_dir;
    kxdrivers.infos = KXGetOutputDriverList(kxdrivers.directory);
    return 0;
}

int KXInitialiseInputFilters()
{
    kxinputfilters.directory = KXGetVariables()->inputfilter_dir;
    kxinputfilters.infos = KXGetInputFilterList(kxinputfilters.directory);
    remotefs_dll_infos.directory = "lib/remotefs";
    remotefs_dll_infos.infos = KXGetRemotefsPluginList(remotefs_dll_infos.directory);
    return 0;
}

int KXInitialiseRenderEffects()
{
    rendereffects.directory = "lib/effects";
    std::error_code error;
    // With an error code the test yields false instead of throwing, and a missing directory still
    // counts as success.
    if (!std::filesystem::is_directory(rendereffects.directory, error)) {
        KXLOG(LOG_LEVEL_WARNING, "Cannot retrieve directory for %s. There will be no effects available",
              rendereffects.directory.c_str());
        return 0;
    }
    rendereffects.infos = KXGetPluginList<RENDEREFFECTINFO>(rendereffects.directory, "RenderEffectGetInfo");
    // A stable sort: effects with equal display names keep their loading order.
    std::stable_sort(rendereffects.infos.begin(), rendereffects.infos.end(),
                     [](const auto& a, const auto& b) { return a.display_name < b.display_name; });
    return 0;
}
