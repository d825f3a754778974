#include "plugins/meters/myiro9/instruments.h"

#include "plugins/meters/myiro9/errors.h"

#include <algorithm>

namespace myiro9 {

using namespace meters;

static std::vector<FD9DEVICE> search()
{
    const Fd9Kit* const kit = fd9();
    std::vector<FD9DEVICE> devices(most_instruments);
    int count = 0, capacity = most_instruments;
    if (!kit || !succeeded(kit->GetDeviceList(devices.data(), &count, &capacity))) return {};
    devices.resize(std::clamp(count, 0, most_instruments));
    return devices;
}

std::string nameOf(const FD9DEVICE& instrument)
{
    return instrumentName(instrument.type, fieldText(instrument.serial), fieldText(instrument.name));
}

INSTRUMENTLIST<FD9DEVICE> attached(search, nameOf);

}  // namespace myiro9

int getMYIRO9Instruments(const FD9DEVICE** instruments, int* count)
{
    return myiro9::attached.lend(instruments, count);
}

void getMYIRO9InstrumentName(const FD9DEVICE* instrument, std::string* name)
{
    if (name) *name = guarded<std::string>({}, [&] { return instrument ? myiro9::nameOf(*instrument) : ""; });
}
