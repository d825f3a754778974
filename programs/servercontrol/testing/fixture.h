#pragma once
// The server manager's code runs in the test's own process, in a fresh installation with the real daemon.

#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"
#include "libs/libovserver/database.h"
#include "libs/libovserver/server_lock.h"
#include "tests/support/installation.h"

#include <QApplication>
#include <gmock/gmock.h>

class ManagerTest : public testing::Test {
protected:
    ManagerTest() { enter(installation); }
    ~ManagerTest() override
    {
        threadpoolAbort();
        EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
        KXCloseDB();
        std::filesystem::current_path(KX_TREE);
    }

    static void enter(const INSTALLATION& place)
    {
        KXCloseDB();
        std::filesystem::current_path(place.root);
        qputenv("XDG_CONFIG_HOME", (place.root / "settings").c_str());
        KXStartLibrary(KXROLE_MANAGER);
        createEssentialServerDirectories();
        KXReadConfiguration("etc/kx.conf");
        ASSERT_EQ(InitialiseDatabase(false, KXDB_READER, {}), 0);
    }

    // Runs the event loop until the condition holds.
    static bool runUntil(const std::function<bool()>& done)
    {
        return waitUntil(
            [&] {
                QApplication::processEvents();
                return done();
            },
            std::chrono::seconds(60));
    }

    static int daemonProcess() { return std::atoi(contentOf(SERVERLOCK::path).c_str()); }

    INSTALLATION installation;
};
