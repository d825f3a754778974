// For tests: a destination whose family shares all but the name, and an input filter that sees one job more with each
// poll.
#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/store/store.h"

#ifdef OTHER_HEADERS
const char kx_interface[65] = "0";
// Loading the module is enough to run a constructor, before KXplugin_init is asked for, so a
// process that loads this build ends in the trap.
[[gnu::constructor]] static void mustNeverRun() { __builtin_trap(); }
#endif

inline std::string familyName;
static int opened;

int KXplugin_init()
{
    familyName = PLUGIN_NAME;
    // The count rises even when 1 comes back, so a refused second start needs its own
    // KXplugin_cleanup before a later one can succeed.
    return ++opened == 1 ? 0 : 1;
}

void KXplugin_cleanup() { --opened; }

std::optional<DESTINATIONINFO> DestinationGetInfo()
{
    return DESTINATIONINFO{.display_name = familyName, .version = std::to_string(opened)};
}

int InputFilterPoll(const SYSTEMSETTINGS&, const DBASEFILEINFO&, INPUTFILTER& filter, unsigned&)
{
    std::vector<POLLEDJOB> jobs = KXGetDBFileUsingKey(filter.joblist_key).value_or(std::vector<POLLEDJOB>{});
    // Named after the new length: with two jobs stored, this one is "remote 3".
    jobs.push_back({.name = "remote " + std::to_string(jobs.size() + 1),
                    .size = 5,
                    .files = {{.path = "/out/a.tif", .size = 5}},
                    .pagesetup_key = KXKEY_ELEMENT{4, 2}});
    if (!filter.joblist_key.isSet()) filter.joblist_key = KXPutNewDBFile<TYPE_POLLEDJOB>("jobs", jobs)->key;
    else KXPutDBFileUsingKey(filter.joblist_key, jobs);
    return 0;
}
