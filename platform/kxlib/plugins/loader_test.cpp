/*
 * Tests the loader on real modules under the relative path "plugins", so the working directory
 * must be the one that holds them. One test follows the use count of shared modules through init
 * and cleanup; the other checks listing, refusal and opening by name.
 */
#include "kxlib/items/job.h"
#include "kxlib/log/log.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/table.h"

#include <gtest/gtest.h>

static std::string nameOf(void* handle)
{
    return KXDllSymbol<decltype(DestinationGetInfo)>(handle, "DestinationGetInfo")()->display_name;
}

// The tests use the version field as a probe: "1" after init, "0" after cleanup.
static std::string openedOf(void* handle)
{
    return KXDllSymbol<decltype(DestinationGetInfo)>(handle, "DestinationGetInfo")()->version;
}

TEST(Loader, twoOfOneFamilyAnswerForThemselves)
{
    void* const heron = KXDllOpenFile("plugins/heron.so");
    void* const swan = KXDllOpenFile("plugins/swan.so");
    ASSERT_TRUE(heron && swan);
    EXPECT_EQ(nameOf(heron), "heron");
    EXPECT_EQ(nameOf(swan), "swan");
    EXPECT_FALSE(KXDllAddress(heron, "KXDllOpenFile")) << "the platform's own symbol";

    void* const again = KXDllOpenFile("plugins/swan.so");
    EXPECT_EQ(again, swan);
    KXDllClose(again);
    EXPECT_EQ(openedOf(swan), "1") << "init ran once, cleanup not yet";
    KXDllClose(swan);
    // Calls into the module after its last close, which works only because the loader opens with
    // RTLD_NODELETE.
    EXPECT_EQ(openedOf(swan), "0") << "the last close cleaned up, and the code is still there";
    KXDllClose(heron);
}

TEST(Loader, listsWhatFitsAndRefusesTheRest)
{
    const auto infos = KXGetDestinationList("plugins");
    ASSERT_EQ(infos.size(), 2u);
    EXPECT_EQ(infos[0].file_name, "heron.so");
    EXPECT_EQ(infos[1].file_name, "swan.so");
    int refused = 0;
    // Tied to the loader's wording, so a change to that log text has to be made here too.
    for (const LOGMESSAGE& message : GetErrorMessagesWithBacklog(60))
        refused += message.text.ends_with("was built for another version");
    EXPECT_EQ(refused, 2) << "no digest, and another one";
    EXPECT_TRUE(KXGetDestinationList("nowhere").empty());

    const PLUGINTABLE<DESTINATIONINFO> table{"plugins", infos};
    EXPECT_EQ(table.find("swan.so")->display_name, "swan");
    // The last three point at a module that does load, yet must fail because they are not the bare
    // name in the table.
    for (const char* const name : {"old.so", "", "../plugins/swan.so", "/swan.so", "plugins/swan.so"})
        EXPECT_FALSE(KXDllOpen(table, name)) << name;
    void* const swan = KXDllOpen(table, "swan.so");
    ASSERT_TRUE(swan);
    EXPECT_EQ(nameOf(swan), "swan");
    KXDllClose(swan);
}
