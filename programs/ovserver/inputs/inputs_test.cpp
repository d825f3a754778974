/*
 * Runs the inputs as a server would: each test stores page set-ups, calls KXStartInputs, and
 * checks what is published through KXInputStateOf or getInputFromName. Tasks do the work in the
 * background, so a test polls with a time limit where it waits for something that no call brings
 * about. At the end come KXStopInputs and a wait for the thread pool, so that no task works on in
 * the folders and items of a test that is over.
 */
#include "programs/ovserver/inputs/inputs.h"

#include "kxlib/files/allowed.h"
#include "programs/ovserver/inputs/tcp_port.h"
#include "shared/render/job/process.h"
#include "tests/support/hung_drive.h"
#include "tests/support/render_fixture.h"

#include <filesystem>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <thread>

class Inputs : public Installation {};

TEST_F(Inputs, areFoundByTheirQueueName)
{
    // The variable hides the fixture's function of the same name already in its own initialiser,
    // hence "this->".
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_DROP_FOLDER1;
    const int id = KXPutNewDBFile<TYPE_PAGESETUP>("My fine paper", pagesetup)->id;
    const KXKEY_ELEMENT roll = KXPutNewDBFile<TYPE_PAGESETUP>("Roll", pagesetup)->key;
    // Has the same name as the page set-up above, which asks for an input too, so that two inputs
    // compete for "Roll".
    const int pool = KXPutNewDBFile<TYPE_PAGESETUPPOOL>("Roll", {.inputs = INPUT_TCP, .members = {{.key = roll}}})->id;
    KXStartInputs();
    // Gives the task up to 30 seconds: 3000 rounds of 10 ms.
    for (int i = 0; i < 3000 && !getInputFromName("My_fine_paper"); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // Case counts in the name but not in ".ppd". A percent sign does no harm at the end, but in
    // the middle it spoils the match, and alone it leaves no name that could fit.
    const struct {
        const char* name;
        bool found;
    } cases[] = {
        {"My fine paper", true},
        {"My%20fine%20paper.ppd", true},
        {"My_fine_paper.PPD", true},
        {"My fine paper%", true},
        {"My%fine paper", false},
        {"my fine paper", false},
        {"", false},
        {"%", false},
    };
    for (const auto& c : cases) {
        const auto input = getInputFromName(c.name);
        EXPECT_EQ(input != nullptr, c.found) << c.name;
        // Where nothing is found, id is compared with itself. So this fails only when a name leads
        // to the wrong input.
        EXPECT_EQ(input ? input->item_id : id, id);
    }
    EXPECT_EQ(getInputFromName("Roll")->item_id, pool) << "which `print --to Roll` takes, too";
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}

// Folders behind links are published even while the links lead nowhere, with a warning, and take
// files as soon as the target appears.
TEST_F(Inputs, serveSharesThatAreMountedAfterTheStart)
{
    namespace fs = std::filesystem;
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_DROP_FOLDER1;
    fs::create_directories("drop");
    fs::create_directories("prints");
    // The first link lies where the default folder of "Posters" would be, so its page set-up names
    // no folder.
    const fs::path links[] = {root / "drop/Posters", root / "link of Banners"};  // the second has been chosen for it
    const fs::path share = root / "prints/share";                                // where any folder may lie
    std::vector<int> ids;
    for (const fs::path& link : links) {
        const std::string name = link.filename();
        // The target doesn't exist yet, so the link dangles.
        fs::create_directory_symlink(share / name, link);
        if (link != links[0]) pagesetup.drop_folder = link;
        ids.push_back(KXPutNewDBFile<TYPE_PAGESETUP>(link == links[0] ? "Posters" : "Banners", pagesetup)->id);
    }
    KXStartInputs();
    for (const int id : ids) {
        const INPUTSTATE state = KXInputStateOf(id);
        EXPECT_TRUE(state.published & INPUT_DROP_FOLDER);
        // Fatal when it fails, because the next line reads the first reason.
        ASSERT_EQ(state.reasons.size(), 1u);
        EXPECT_THAT(state.reasons[0].text, testing::HasSubstr("There is no " + share.string()));
    }
    // A folder made here would lie below the place of the mount, and the rename further down would
    // meet it.
    EXPECT_FALSE(fs::exists(share));

    // The folders are filled elsewhere and then renamed, so that they appear at one stroke with
    // files in them, as on a mounted share.
    for (const fs::path& link : links) {
        fs::create_directories("away" / link.filename());
        std::ofstream("away" / link.filename() / "poster.pdf") << "poster";
    }
    fs::rename("away", share);
    const auto taken = [] { return KXJobGetGenericQueue(QUEUE_AUTODETECT).size(); };
    // Up to a minute for one file from each of the two folders.
    for (int i = 0; i < 6000 && taken() < 2; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(taken(), 2u);
    for (const int id : ids) EXPECT_TRUE(KXInputStateOf(id).reasons.empty());
    // Serving a folder must not replace the link by a real folder.
    for (const fs::path& link : links) EXPECT_TRUE(fs::is_symlink(link));
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}

// Unlike a link that is there from the start, one that takes the place of a folder already being
// served ends the input: otherwise everything in "prints" would be taken for jobs.
TEST_F(Inputs, thatAreReplacedByALinkTakeNoPrintFiles)
{
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_DROP_FOLDER1;
    const int id = KXPutNewDBFile<TYPE_PAGESETUP>("Posters", pagesetup)->id;
    KXStartInputs();
    // The call brings the inputs in line first, so the check right after the start needs no loop.
    const auto isServed = [&] { return (KXInputStateOf(id).published & INPUT_DROP_FOLDER) != 0; };
    EXPECT_TRUE(isServed());
    std::filesystem::remove("drop/Posters");
    std::filesystem::create_directory_symlink(root / "prints", "drop/Posters");
    for (int i = 0; i < 3000 && isServed(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(isServed());
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}

TEST_F(Inputs, onADriveThatHangsHoldUpNoPrinters)
{
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_DROP_FOLDER1;
    std::filesystem::create_directories("drop/Posters");
    // The settings are handed out as const. They are changed before the start, while no input is
    // reading them.
    const_cast<SERVERVARIABLES&>(*KXGetVariables()).allowed_directories = "drop/Posters:shop/";
    const int id = KXPutNewDBFile<TYPE_PAGESETUP>("Posters", pagesetup)->id;
    // Options of a destination that prints into the folder "prints", so that hotFolderTakingFrom
    // has a folder to compare with the hot folders.
    const USERGUI folder{.gadgets = {{.kind = UG_TEXT, .id = 1, .text_value = "prints"}}};
    const DESTINATION destination{.settings_key = KXPutNewDBFile<TYPE_USERGUI>("options", folder)->key};
    KXStartInputs();
    EXPECT_TRUE(KXInputStateOf(id).published & INPUT_DROP_FOLDER);

    HUNGDRIVE drive(root / "drop/Posters");
    KXRestartInputs();
    // Runs in a thread of its own, so that a call that hangs shows as a timeout and doesn't stop
    // the whole test.
    const auto taker = std::async(std::launch::async, [&] {
        hotFolderTakingFrom(destination);
        EXPECT_FALSE(allowedPath("shop/prints").empty());
    });
    EXPECT_EQ(taker.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // Has to come before the wait: a taker still stuck on the drive could not return otherwise,
    // and the future's destructor would block as well.
    drive.giveErrors();
    taker.wait();
    EXPECT_TRUE(KXInputStateOf(id).published & INPUT_DROP_FOLDER) << "it comes back";
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
    // Comes last, because the checks above have to hold on an ordinary folder too. Without a drive
    // they prove less, so the test counts as skipped.
    if (!drive) GTEST_SKIP() << "no right to mount a drive";
}

TEST_F(Inputs, keepTheRawPortThatTheServerHasChosen)
{
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_TCP;
    const int ids[] = {KXPutNewDBFile<TYPE_PAGESETUP>("first", pagesetup)->id,
                       KXPutNewDBFile<TYPE_PAGESETUP>("second", pagesetup)->id};
    // The port in use must also be the one stored with the page set-up, since that is what a later
    // start can go by.
    const auto portOf = [](int id) {
        EXPECT_TRUE(KXInputStateOf(id).published & INPUT_TCP);
        EXPECT_EQ(KXPeekDBFile<TYPE_PAGESETUP>(id)->tcp_port, TcpipPortOf(id));
        return TcpipPortOf(id);
    };
    KXStartInputs();
    const unsigned first = portOf(ids[0]), second = portOf(ids[1]);
    EXPECT_NE(first, 0u);
    EXPECT_NE(first, second);
    // This copy dates from before the start and so lacks the chosen port. Storing it overwrites
    // the number in the item, which the restart has to put back.
    KXPutDBFileUsingId<TYPE_PAGESETUP>(ids[0], pagesetup);
    KXRestartInputs();
    EXPECT_EQ(portOf(ids[0]), first) << "a client has stored the copy that it had read before";
    KXStopInputs();
    KXStartInputs();
    EXPECT_EQ(portOf(ids[1]), second) << "after a restart";
    EXPECT_EQ(portOf(ids[0]), first);
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}

// Both page set-ups are called "Posters" and so want the same default folder, which one input at a
// time can have.
TEST_F(Inputs, theOlderOfTwoGetsItsFolderBack)
{
    PAGESETUP on = pagesetup("contone");
    on.options2 = INPUT_DROP_FOLDER1;
    PAGESETUP off = on;
    off.options2 = 0;
    const DBASEFILEINFO older = *KXPutNewDBFile<TYPE_PAGESETUP>("Posters", on),
                        newer = *KXPutNewDBFile<TYPE_PAGESETUP>("Posters", on);
    KXStartInputs();
    // The first round stores what is there already and must change nothing. The second hands the
    // folder to the newer one, and the third takes it back although the newer one is being served.
    for (const PAGESETUP& change : {on, off, on}) {
        ASSERT_EQ(KXPutDBFileUsingKey<TYPE_PAGESETUP>(older.key, change), 0);
        KXRestartInputs();
        const bool is_on = change.options2 != 0;
        EXPECT_EQ(KXInputStateOf(older.id).published != 0, is_on);
        EXPECT_EQ(KXInputStateOf(newer.id).published != 0, !is_on);
        // The one that goes without has to say why; the one that is served has nothing to report.
        EXPECT_EQ(KXInputStateOf(newer.id).reasons.empty(), !is_on);
        EXPECT_TRUE(std::filesystem::is_directory("drop/Posters"));
    }
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}
