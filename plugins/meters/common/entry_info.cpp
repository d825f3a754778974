// The entry point that every measuring instrument has.

#include "kxlib/threads/guarded.h"
#include "plugins/meters/common/messages.h"

std::optional<SPECTROPHOTOMETERINFO> SpectrophotometerGetInfo()
{
    using meters::description;
    return guarded<std::optional<SPECTROPHOTOMETERINFO>>({}, [] {
        return SPECTROPHOTOMETERINFO{description.name, description.version, description.flags};
    });
}
