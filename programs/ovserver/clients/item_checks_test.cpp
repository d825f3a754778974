/*
 * Tests which changes areJobsPossible lets through, against items stored in a test installation.
 * Most cases come in pairs, one that passes and one that differs from it in the point under test.
 * Calls with the id of a stored item show that only what a change adds is refused; calls without
 * an id have every objection count.
 */
#include "programs/ovserver/clients/item_checks.h"

#include "kxlib/items/user.h"
#include "programs/ovserver/reactions.h"
#include "shared/render/testing/profiles.h"
#include "tests/support/render_fixture.h"

class ItemChecks : public Installation {};

// The printer of "pages" has a driver that prints on both sides and that of "contone" hasn't, so
// the two page set-ups give the same flag opposite results.
TEST_F(ItemChecks, refuseTwoSidesWhereAPrinterHasOne)
{
    const auto twoSided = [](PAGESETUP pagesetup) {
        pagesetup.job_flags2 |= JOB2_DUPLEX;
        return pagesetup;
    };
    const auto isPossible = [](const PAGESETUP& changed, KXKEY_ELEMENT stored) {
        return areJobsPossible(PACKETITEM::make<TYPE_PAGESETUP>(changed), KXDBFindIdFromKey(stored));
    };
    const PAGESETUP both_sides = twoSided(pagesetup("pages")), one_side = twoSided(pagesetup("contone"));
    // Printing on both sides is on already in this one. Storing one_side over it changes the
    // printer but not the flag, which reaches the second half of is_new in checkChange.
    const KXKEY_ELEMENT stored = KXPutNewDBFile<TYPE_PAGESETUP>("Duplex", both_sides)->key;
    EXPECT_TRUE(isPossible(both_sides, pagesetups["pages"]));
    EXPECT_FALSE(isPossible(one_side, pagesetups["contone"])) << "switched on";
    EXPECT_FALSE(isPossible(one_side, stored)) << "it has got another printer";
    // Put into the store directly, past the check, to get a page set-up that would be refused
    // today.
    KXPutDBFileUsingKey<TYPE_PAGESETUP>(pagesetups["contone"], one_side);
    EXPECT_TRUE(isPossible(one_side, pagesetups["contone"])) << "what was stored earlier can be changed otherwise";
}

TEST_F(ItemChecks, refuseProfilesOfOtherColoursThanTheirFieldIsFor)
{
    const ICCFILE cmyk = "match/cmyk.icc", rgb = "monitors/sRGB.icc";
    EXPECT_TRUE(areJobsPossible(PACKETITEM::make<TYPE_PAGESETUP>({.press_profile = cmyk, .rgb_profile = rgb})));
    EXPECT_FALSE(areJobsPossible(PACKETITEM::make<TYPE_PAGESETUP>({.rgb_profile = cmyk})));
    // Neither RGB nor CMYK, so it passes as a press profile only through the exception for more
    // inks.
    TESTPROFILE::save("lib/icc/match/seven.icc", cmsSig7colorData, 7);
    EXPECT_TRUE(areJobsPossible(PACKETITEM::make<TYPE_PAGESETUP>({.press_profile = "match/seven.icc"})));
    EXPECT_FALSE(areJobsPossible(PACKETITEM::make<TYPE_JOBTICKET>({.press_profile = rgb})));
    EXPECT_FALSE(areJobsPossible(PACKETITEM::make<TYPE_SYSTEMSETTINGS>({.match_profile = rgb})));
}

TEST_F(ItemChecks, refuseMasksTypedInOctalButKeepStoredOnes)
{
    // 700 lies between 511 and 777 and would be refused if it were new; here it is stored without
    // being checked.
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
    // The first user is the same in each case and keeps the stored mask, so the result hangs on
    // the second one alone.
    for (const auto& c : cases)
        EXPECT_EQ(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({anna, c.second}), stored), c.possible) << c.what;
    // One changes only the name, which isn't compared, so the old mask stays allowed. The other
    // goes from 700 to 740, which is in the suspicious range too and no longer the stored value.
    const USERACCOUNT renamed{.uid = 1, .name = "anne", .mask = 700}, changed{.uid = 1, .name = "anna", .mask = 740};
    EXPECT_TRUE(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({renamed}), stored));
    EXPECT_FALSE(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({changed}), stored));
}

TEST_F(ItemChecks, keepASuperuserInSecureMode)
{
    const USERACCOUNT anna{.uid = 1, .gid = 0, .name = "anna"}, tom{.uid = 2, .gid = 2001, .name = "tom"},
        no_superuser{.uid = 1, .gid = 2001, .name = "anna"};
    const int stored = KXPutNewDBFile<TYPE_USERACCOUNT>("Users", {anna, tom})->id;
    // Secure mode is a global, so it has to be set before the calls; ending with false leaves it
    // off.
    for (const bool secure : {true, false}) {
        secure_mode_enabled = secure;
        EXPECT_TRUE(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({anna}), stored));
        // Neither user here has uid 0 or gid 0. The stored list had such a user, so the objection
        // is new and counts in secure mode.
        EXPECT_EQ(areJobsPossible(PACKETITEM::make<TYPE_USERACCOUNT>({no_superuser, tom}), stored), !secure);
    }
}
