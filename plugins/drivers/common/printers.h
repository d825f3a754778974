#pragma once
// What a driver says of its printers. Clients find the driver by their names, and set the option that tells them apart.

#include "plugins/drivers/common/options.h"

#include "kxlib/plugins/plugin_info.h"

struct PRINTERNAME {  // a row of a description
    const char* name = "";
    int choice = -1;  // as DRIVERMODEL has it
};

// The maker and his series stand before each name. Names without them are those of the option for the model, in its
// order. How wide the printers' rolls are is known by the whole names.
std::vector<DRIVERMODEL> printersNamed(const std::string& series, std::span<const PRINTERNAME> printers);
std::vector<DRIVERMODEL> printersOfOption(const std::string& series, std::span<const char* const> choices);

// For the fields of OUTPUTDRIVERINFO that name an option: the id of the first of these that the driver has, else -1.
template <class Table> constexpr int idOfAny(const Table& table, std::initializer_list<SETTINGIN<Table>> settings)
{
    for (const SETTINGIN<Table> setting : settings)
        if (const auto* const option = optionOf(table, setting)) return int(option->row.id);
    return -1;
}
