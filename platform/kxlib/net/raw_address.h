#pragma once
// The address of a printer's raw port, as users write it.

#include <string>

struct RAWADDRESS {
    std::string host;
    unsigned port = 9100;
    bool operator==(const RAWADDRESS&) const = default;
};

// It reads "host", "host:port" and "[v6]:port", also behind "socket://"; more than one colon without brackets is an
// IPv6 address as a whole.
RAWADDRESS parseRawAddress(const std::string& text);
