#include "libs/hp_common/paper_list.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

TEST(HpPaperList, isStoredByPrintersOfOneModelAtOnce)
{
    const std::string folder = "tmp/papers." + std::to_string(::getpid());
    const auto keepStoring = [&](const std::string& printer) {
        for (int i = 0; i < 300; ++i)
            ASSERT_EQ(hp::PAPERLIST({folder + printer, folder + "/model"}).store(printer + " lists its papers"), 0);
    };
    {
        const std::jthread first(keepStoring, "/first"), second(keepStoring, "/second");
    }
    std::filesystem::remove_all(folder);
}
