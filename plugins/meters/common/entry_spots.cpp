// The entry point of instruments that measure single colours.

#include "kxlib/threads/guarded.h"
#include "plugins/meters/common/instrument.h"

using namespace meters;

// The callback and its user pointer travel inside READ, and the reader passes on each colour with
// READ::report. Without a reader the answer is -1, and no message is sent.
int SpectrophotometerReadSpotLab(void* instrument, const ABORTFLAG& cancel, SPECTRO_MEASUREMENT_CALLBACK spot,
                                 void* spot_user, SPECTRO_MESSAGE_CALLBACK message, void* message_user)
{
    CHARTREADER* const reader = behindHandle<CHARTREADER>(instrument);
    const READ read{cancel, {message, message_user, __func__}, spot, spot_user};
    return reader ? guarded(-1, [&] { return reader->readSpots(read); }) : -1;
}
