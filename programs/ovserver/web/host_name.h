#pragma once
// A web page can let its own name stand for this machine's address. The browser that shows it then takes the server for
// a part of that page, which may read its answers and print.

#include <string>

class KXCONNECTION;

// Whether a request that names that host was meant for this machine: the host is an address, a name without a domain or
// of the local network, or one of the domain in which the name service lists this machine. False after logging.
bool isAddressedToUs(const std::string& host, const KXCONNECTION& connection);
bool isOwnName(const std::string& host, const std::string& listed_name);
