/*
 * Turns a printer status into words: a short phrase for its state, and a list of subjects and
 * texts for the details. An empty part of the status adds nothing to the list.
 */
#include "kxlib/output/status_text.h"

#include "kxlib/system/text.h"

#include <array>
#include <cmath>

namespace {

std::string rounded(double value) { return std::to_string(std::lrint(value)); }

// The texts in states must stand in the order of the state's numbers, because part.state is the
// index; 5 or more adds no words. An ink at level 41.7 in state 1 reads as its name and ", 42 %,
// low".
void addLevels(std::vector<STATUSTEXT>& texts, const char* subject, const std::vector<PRINTERINKINFO>& parts,
               const std::array<const char*, 5>& states)
{
    for (const PRINTERINKINFO& part : parts)
        texts.push_back({subject, part.name + ", " + rounded(part.level) + " %" +
                                      (part.state < states.size() ? states[part.state] : "")});
}

}  // namespace

std::string printerStateText(const PRINTERSTATUS& status)
{
    constexpr const char* names[] = {"unknown",  "ready",    "error",       "processing", "waiting",   "stopped",
                                     "drying",   "cleaning", "needs media", "loading",    "adjusting", "starting",
                                     "sleeping", "scanning", "printing",    "heating"};
    // Holds only while nothing but the printer_id differs from a fresh status.
    if (status == PRINTERSTATUS{.printer_id = status.printer_id}) return "gives no status";
    if (status.silent_since == 0) return status.state < std::size(names) ? names[status.state] : "unknown";
    const std::string since = KX_ctime(status.silent_since);
    // Cuts at the last colon, so a text that ends in 14:05:33 ends in 14:05; without a colon it
    // stays whole.
    return "no answer since " + since.substr(0, since.rfind(':'));  // seconds tell nothing
}

std::vector<STATUSTEXT> describePrinterStatus(const PRINTERSTATUS& status)
{
    std::vector<STATUSTEXT> texts;
    if (!status.jobname.empty()) texts.push_back({"Prints", status.jobname});
    for (const auto& [subject, lines] :
         {std::pair{"Error", &status.errors}, {"Warning", &status.warnings}, {"", &status.infos}})
        for (const PRINTERSTATUSLINE& line : *lines) texts.push_back({subject, line.text});
    addLevels(texts, "Ink", status.inks, {"", ", low", ", empty", ", level unknown", ", to be replaced"});
    addLevels(texts, "Tank", status.tanks, {"", ", almost full", ", full", ", state unknown", ", to be replaced"});
    for (const PRINTERHEATERINFO& heater : status.heaters)
        texts.push_back(
            {"Heater", heater.name + ", " + rounded(heater.temperature) + " degrees" + (heater.on ? "" : ", off")});
    return texts;
}
