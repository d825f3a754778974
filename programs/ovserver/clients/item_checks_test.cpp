#include "programs/ovserver/clients/item_checks.h"

#include "kxlib/items/user.h"
#include "tests/support/render_fixture.h"

class ItemChecks : public Installation {};

TEST_F(ItemChecks, refuseMasksTypedInOctalButKeepStoredOnes)
{
    const USERACCOUNT anna{.uid = 1, .name = "anna", .mask = 700};
    const int stored = KXPutNewDBFile<TYPE_USERACCOUNT>("Users", {anna})->id;
    const struct {
        const char* what;
        USERACCOUNT second;
        bool possible;
    } cases[] = {
        {"decimal", {.uid = 2, .name = "berta", .mask = 448}, true},
        {"with a higher bit", {.uid = 2, .name = "berta", .mask = 0100000 | 0770}, true},
        {"octal", {.uid = 2, .name = "berta", .mask = 700}, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({anna, c.second}), stored), c.possible) << c.what;
    const USERACCOUNT renamed{.uid = 1, .name = "anne", .mask = 700}, changed{.uid = 1, .name = "anna", .mask = 740};
    EXPECT_TRUE(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({renamed}), stored));
    EXPECT_FALSE(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({changed}), stored));
}
