#pragma once
// Follows the state of an Epson printer over SNMP.

#include "libs/libkx_epson/status_models.h"
#include "libs/libovserver/status_monitor.h"

#include "kxlib/plugins/output_driver.h"

#include <functional>
#include <memory>
#include <string>

namespace epson {

// What a driver adds to its model's description. The functions run on the monitor's task, and each may be missing.
struct STATUSHOOKS {
    // This gives the name of a media id for MEDIA_LOADED, or null.
    std::function<const char*(unsigned id)> media_name;
    // The printer's record of media data is saved here, in a file named by its address that is replaced in one step.
    std::string media_data_directory;
    // This runs after the first reply of each printer that has the address, then once a day, or after 10 minutes when
    // it hasn't answered 0. The address is fit for a file name. While it waits, it calls `goes_on` every second or so,
    // and ends when the answer is false.
    std::function<int(const std::string& address, const ABORTFLAG& stop, const GOESON& goes_on)> fetch_calibration_data;
};

// The result is null for a printer that isn't on the network.
std::unique_ptr<STATUSMONITOR> epsonStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                        const STATUSMODEL& model, STATUSHOOKS hooks = {});

// The name of the first row of a driver's media table that has this id, or null.
template <class Table, class Id> const char* mediaNameIn(const Table& media, Id id_of_row, unsigned id)
{
    for (const auto& row : media)
        if (static_cast<unsigned>(std::invoke(id_of_row, row)) == id) return row.name;
    return nullptr;
}

}  // namespace epson
