// The entry point of instruments that measure densities.

#include "kxlib/threads/guarded.h"
#include "plugins/meters/common/instrument.h"

using namespace meters;

// The channel stays shared with the host, so a change during the read counts from the next report.
// READ gets no measurement callback, because densities go out through the density callback; only
// its user pointer is needed.
int SpectrophotometerReadSpotDensities(void* instrument, const ABORTFLAG& cancel, int standard,
                                       const std::atomic<unsigned>& channel, SPECTRO_DENSITY_CALLBACK density,
                                       void* density_user, SPECTRO_MESSAGE_CALLBACK message, void* message_user)
{
    CHARTREADER* const reader = behindHandle<CHARTREADER>(instrument);
    const READ read{.cancel = cancel, .messages = {message, message_user, __func__}, .user = density_user};
    return reader ? guarded(-1, [&] { return reader->readDensities({read, standard, channel, density}); }) : -1;
}
