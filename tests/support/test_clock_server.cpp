// The print server with the clock of a test, which can't wait for a minute between two questions to a printer.
#include "kxlib/threads/device_time.h"
#include "programs/ovserver/startup.h"

#include <cstdlib>

int main(int argc, char** argv)
{
    if (const char* const second = std::getenv("TEST_SECOND"))
        setDeviceSecond(std::chrono::milliseconds(std::atoi(second)));
    return ovserver(argc, argv);
}
