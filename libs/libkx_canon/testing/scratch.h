/*
 * Gives each test a fresh directory as the current one, so that relative paths such as etc/kx.conf
 * lead into it. SetUp starts the log before the configuration and the store, which need the files
 * created just above them, and TearDown closes the store before it removes the directory.
 */
#pragma once

#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace canon::fixture {

// A test that runs in an empty installation directory with an open item store and a log of its own.
class InScratchInstallation : public testing::Test {
protected:
    void SetUp() override
    {
        std::string name = std::filesystem::temp_directory_path() / "canon-XXXXXX";
        // mkdtemp puts the unique name into `name` itself, which must therefore be writable.
        root = ::mkdtemp(name.data());
        std::filesystem::current_path(root);
        LogErrorLogtofile("log");
        std::filesystem::create_directories("etc");
        std::filesystem::create_directories("lib/defaults");
        std::ofstream("lib/defaults/items.json") << "[]";
        KXCreateDefaultConfigFile("etc/kx.conf");
        KXReadConfiguration("etc/kx.conf");
        ASSERT_EQ(KXInitDB("items", KXDB_OWNER, {}), 0);
    }

    void TearDown() override
    {
        // The log's path is relative, so it is read before the directory is left.
        if (HasFailure()) std::cerr << fileContent("log");
        KXCloseDB();
        std::filesystem::current_path(before_);
        std::filesystem::remove_all(root);
    }

    static bool logged(const std::string& text) { return fileContent("log").find(text) != text.npos; }

    static std::string fileContent(const std::string& path)
    {
        std::ifstream file(path);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::filesystem::path root;

private:
    const std::filesystem::path before_ = std::filesystem::current_path();
};

}  // namespace canon::fixture
