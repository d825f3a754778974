#pragma once
// Printers and where their print files go.

#include "kxlib/items/keys.h"

#include <string>
#include <vector>

enum : unsigned {  // PRINTER::flags
    PRINTER_ENABLED = 0x4,
    PRINTER_EJECT_SHEET = 0x80,    // eject a final sheet after a duplex job
    PRINTER_FAILED_CHECK = 0x100,  // it is off since its automatic calibration check has failed
    PRINTER_STATUS_MONITOR = 0x200000
};
struct PRINTER {
    unsigned flags = 0;
    KXKEYTO<TYPE_DESTINATION> destination_key;  // unset = can't deliver
    std::string driver_file_name;
    KXKEYTO<TYPE_USERGUI> driver_options_key;
    KX_FIELDS(PRINTER, flags, destination_key, driver_file_name, driver_options_key)
};

struct DESTINATION {
    std::string plugin_file_name;  // tells whether it is a network destination
    std::string address;           // host name or numeric
    KXKEYTO<TYPE_USERGUI> settings_key;
    KX_FIELDS(DESTINATION, plugin_file_name, address, settings_key)
};

struct BONJOURINFO {                 // a DNS-SD service, found or resolved; not an item
    std::string name, type, domain;  // "Office", "_pdl-datastream._tcp", "local."
    std::vector<unsigned char> txt;
    std::string host;  // after a resolve
    std::string display_name;
    int port = 0;  // after a resolve, host byte order
};
