#include "plugins/drivers/common/printers.h"

std::vector<DRIVERMODEL> printersNamed(const std::string& series, std::span<const PRINTERNAME> printers)
{
    std::vector<DRIVERMODEL> models;
    for (const PRINTERNAME& printer : printers) models.push_back({series + printer.name, printer.choice});
    return models;
}

std::vector<DRIVERMODEL> printersOfOption(const std::string& series, std::span<const char* const> choices)
{
    std::vector<DRIVERMODEL> models;
    for (const char* const name : choices) models.push_back({series + name, int(models.size())});
    return models;
}
