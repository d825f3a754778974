/*
 * Looks up UniLib's six functions when unilib() is first called; the local static makes that
 * happen once, even with several threads.
 */
#include "kits/binding.h"

#include "kits/unilib/unilib.h"

namespace {

void fill(UnilibKit& kit, kits::EXPORTS& exports)
{
    KIT_BIND(createContext);
    KIT_BIND(getMediaInformationCounter);
    KIT_BIND(getMediaInformation);
    KIT_BIND(triggerCalibration);
    KIT_BIND(deleteBuffer);
    KIT_BIND(deleteContext);
}

}  // namespace

const UnilibKit* unilib()
{
    static kits::BINDING<UnilibKit> binding("Frameworks/libunilib.so", "", fill);
    return binding.table();
}
