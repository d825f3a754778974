// A destination for the loader's test; its family shares all but the name.
#include "kxlib/plugins/destination.h"

#ifdef OTHER_HEADERS
const char kx_interface[65] = "0";
#endif

inline std::string familyName;
static int opened;

int KXplugin_init()
{
    familyName = PLUGIN_NAME;
    return ++opened == 1 ? 0 : 1;
}

void KXplugin_cleanup()
{
    --opened;
}

std::optional<DESTINATIONINFO> DestinationGetInfo()
{
    return DESTINATIONINFO{.display_name = familyName, .version = std::to_string(opened)};
}
