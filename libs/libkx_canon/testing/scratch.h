#pragma once

#include "kxlib/log/log.h"
#include "kxlib/items/job.h"
#include "kxlib/store/store.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <mutex>

namespace canon::fixture {

// A test that runs in an empty installation directory with an open item store, and hears what is logged.
class InScratchInstallation : public testing::Test {
protected:
    void SetUp() override
    {
        std::string name = std::filesystem::temp_directory_path() / "canon-XXXXXX";
        root = ::mkdtemp(name.data());
        std::filesystem::current_path(root);
        std::filesystem::create_directories("lib/defaults");
        std::ofstream("lib/defaults/items.json") << "[]";
        ASSERT_EQ(KXInitDB("items", KXDB_OWNER, {}), 0);
        listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) {
            const std::lock_guard lock(mutex_);
            log_ += message.text + '\n';
        });
    }

    void TearDown() override
    {
        LogErrorRemoveClient(listener_);
        KXCloseDB();
        std::filesystem::current_path(before_);
        std::filesystem::remove_all(root);
    }

    testing::AssertionResult logged(const std::string& text)
    {
        const std::lock_guard lock(mutex_);
        return testing::AssertionResult(log_.find(text) != log_.npos) << "the log is:\n" << log_;
    }

    static std::string fileContent(const std::string& path)
    {
        std::ifstream file(path);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::filesystem::path root;

private:
    const std::filesystem::path before_ = std::filesystem::current_path();
    std::mutex mutex_;
    std::string log_;
    int listener_ = 0;
};

}  // namespace canon::fixture
