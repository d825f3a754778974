/*
 * Writes a store to a scratch file and reopens it twice, to check odd names, raw bytes, fallbacks
 * and purge.
 */
#include "kxapp/registry.h"

#include "kxapp/files.h"

#include <gtest/gtest.h>

TEST(Registry, keepsAnyNameAndValueAndPurgesOnlyWhereItWasWritten)
{
    const std::string file = KXFileInfo::scratchfile(), odd = "Meter [a/b\\c] 100% ü";
    const QByteArray bytes("\0\xff\n", 3);
    KXRegistry store;
    ASSERT_TRUE(store.open(file));
    store.puttext(odd, odd, "@a, \"b\";\nö ");
    store.putdata("General", "bytes", bytes);
    store.putulong("window", "old", 7);
    ASSERT_EQ(store.save(file), 0);

    // Reopening clears the marks of what was written, so old counts as unwritten when purge runs.
    ASSERT_TRUE(store.open(file));
    EXPECT_EQ(store.getulong("window", "old"), 7u);
    store.putbool("window", "new", false);
    store.purge();
    ASSERT_EQ(store.save(file), 0);

    ASSERT_TRUE(store.open(file));
    EXPECT_EQ(store.gettext(odd, odd), "@a, \"b\";\nö ");
    EXPECT_EQ(store.getulong(odd, odd, 5), 5u);
    EXPECT_EQ(store.getdata("General", "bytes"), bytes);
    EXPECT_FALSE(store.getbool("window", "new", true));
    EXPECT_FALSE(store.exists("window", "old"));
    // A regular file can't serve as a directory, so this save must fail.
    EXPECT_EQ(store.save(file + "/below"), -1);
    std::filesystem::remove(file);
}
