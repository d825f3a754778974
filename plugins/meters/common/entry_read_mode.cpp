// The entry point of instruments that measure in reflection and in transmission.

#include "kxlib/threads/guarded.h"
#include "plugins/meters/common/instrument.h"

using namespace meters;

int SpectrophotometerSetSpectroReadMode(void* instrument, SPECTROREADMODE mode, SPECTRO_MESSAGE_CALLBACK message,
                                        void* message_user)
{
    CHARTREADER* const reader = behindHandle<CHARTREADER>(instrument);
    const MESSAGES messages(message, message_user, __func__);
    return reader ? guarded(-1, [&] { return reader->setReadMode(mode, messages); }) : -1;
}
