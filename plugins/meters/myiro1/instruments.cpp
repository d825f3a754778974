/*
 * Finds the attached MYIRO-1 instruments and gives them names. The shared list is built on
 * search() and nameOf(), and the two exported functions offer the same list and names to hosts.
 */
#include "plugins/meters/myiro1/instruments.h"

#include <algorithm>

namespace myiro1 {

using namespace meters;

static std::vector<FDXPORT> search()
{
    const FdxKit* const kit = fdx();
    int count = 0;
    // A call without a buffer asks only for the number of instruments.
    if (!kit || kit->GetDevicePortList(nullptr, &count, 0) < 0 || count <= 0) return {};
    std::vector<FDXPORT> ports(std::min(count, most_instruments));
    if (kit->GetDevicePortList(ports.data(), &count, int(ports.size())) < 0) return {};
    // The second call writes the count anew, so it is held within what the vector has room for.
    ports.resize(std::clamp(count, 0, int(ports.size())));
    return ports;
}

std::string nameOf(const FDXPORT& instrument)
{
    char serial[16];
    std::snprintf(serial, sizeof serial, "%08d", instrument.serial);
    return instrumentName(instrument.type, serial, fieldText(instrument.port));
}

INSTRUMENTLIST<FDXPORT> attached(search, nameOf);

}  // namespace myiro1

int getMYIRO1Instruments(const FDXPORT** instruments, int* count) { return myiro1::attached.lend(instruments, count); }

void getMYIRO1InstrumentName(const FDXPORT* instrument, std::string* name)
{
    if (name) *name = guarded<std::string>({}, [&] { return instrument ? myiro1::nameOf(*instrument) : ""; });
}
