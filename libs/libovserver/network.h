#pragma once
// Where printers are on the network. A printer hands its print files to a destination, which names how they are
// delivered and the address. Any thread; a destination that is found by its service name blocks for up to 10 seconds.
// Failures are logged here.

#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/threads/abort.h"
#include "kxlib/usergui/usergui.h"

#include <string>

bool isNetworkDestination(const DESTINATION& destination);
bool isNetworkDestinationFromPrinterid(int printer_id);

// The host name or numeric address of the printer. -1 and an empty address: it isn't on the network, or not found.
int extractTCPIPAddressFromDestination(const DESTINATION& destination, std::string& address);
// Whether the printer takes connections for print data, or is reached by a job that it has in work.
bool takesPrintData(int printer_id, bool has_job, const ABORTFLAG& stop);
int extractTCPIPAddressFromPrinterid(int printer_id, std::string& address);
// numeric
int extractTCPIPAddressAndPortFromBonjourDestination(const DESTINATION& destination, std::string& address, int& port);

// Whose papers a set-up can have, as printers of one model may list papers of their own: the address of the printer
// that the set-up is for, as the name of a file. It is empty if that printer isn't on the network, if its service
// hasn't been found yet, or if several printers share the driver options. These ask nobody, so they don't wait.
std::string addressOfPrinterFor(const PAGESETUP& pagesetup);  // also a job's
// The options note the answer. So a copy of a media set-up offers the same papers before any page set-up names it.
std::string addressOfPrinterForMedia(int media_id, USERGUI& options);
