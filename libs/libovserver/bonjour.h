#pragma once
// Services that printers announce on the local network (DNS-SD). Each call asks anew and blocks while it waits for
// answers; an abort of the calling task ends the wait.

#include "kxlib/items/output.h"

#include <span>
#include <string>
#include <vector>

constexpr const char* BONJOUR_RAW = "_pdl-datastream._tcp";
constexpr const char* BONJOUR_LPR = "_printer._tcp";

// What users choose from: "Office [tcp].local."
std::string bonjourDisplayName(const BONJOURINFO& service);

// 0 with the service's host name and port; -1: no such name, or nobody answers within 10 seconds.
int resolveAddressAndPortFromBonjourName(const std::string& display_name, std::string& host, int& port);
// the numeric address of a ".local" name; empty: nobody answers
std::string resolveLocalHostName(const std::string& host);
int resolveBonjourService(const std::string& name, const std::string& type, const std::string& domain,
                          std::string& host, int& port);

// The services of these types, by name. `resolve`: with host and port; those that don't answer are left out.
std::vector<BONJOURINFO> getAvailableBonjourServices(std::span<const char* const> types, bool resolve);
