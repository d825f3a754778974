/*
 * Drives a drop folder pass by pass with made-up times and checks which jobs come out, what is
 * logged and what stays in the folder. The fixture holds a page set-up, a folder and the object
 * under test. A test drops files, calls takenAt for the pass that first sees them, and again more
 * than nine seconds later for the one that takes them. Some C library functions are replaced here,
 * so that a test can act in the middle of a move or copy, make it fail or shift the wall clock.
 * Their switches are static and outlast a test unless they are cleared.
 */
#include "programs/ovserver/inputs/drop_folder.h"

#include "kxlib/files/files.h"
#include "kxlib/log/filter.h"
#include "programs/ovserver/inputs/folder_owners.h"
#include "tests/support/file_system.h"
#include "tests/support/render_fixture.h"

#include <cerrno>
#include <dlfcn.h>
#include <functional>
#include <linux/magic.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <utility>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Runs once, when a file is copied into the spool from another disk. -1: the copy fails.
static std::function<int()> while_copying;
// The program's own definition is found before the C library's, so the code under test calls this
// one, and RTLD_NEXT finds the real function behind it. Unlike the other replacements it isn't
// noexcept, so a hook can throw through it.
extern "C" ssize_t copy_file_range(int from, off64_t* from_at, int to, off64_t* to_at, size_t size, unsigned flags)
{
    static const auto real = reinterpret_cast<decltype(&copy_file_range)>(::dlsym(RTLD_NEXT, "copy_file_range"));
    // The hook is emptied before it runs, so later calls copy without it. Its result 0 lets this
    // copy go on.
    if (!while_copying || std::exchange(while_copying, {})() == 0) return real(from, from_at, to, to_at, size, flags);
    errno = EIO;
    return -1;
}

// Runs once, before a file is moved into the spool.
static std::function<void()> before_moving;
extern "C" int rename(const char* from, const char* to) noexcept
{
    static const auto real = reinterpret_cast<decltype(&rename)>(::dlsym(RTLD_NEXT, "rename"));
    // Other renames, such as those that the tests make themselves, leave the hook waiting for the
    // move into the spool.
    if (before_moving && std::string_view(to).find("/drop/file") != std::string_view::npos)
        std::exchange(before_moving, {})();
    return real(from, to);
}

static bool nothing_goes_back = false;  // as on a full disk
extern "C" int renameat2(int from_folder, const char* from, int to_folder, const char* to, unsigned flags) noexcept
{
    static const auto real = reinterpret_cast<decltype(&renameat2)>(::dlsym(RTLD_NEXT, "renameat2"));
    if (!nothing_goes_back) return real(from_folder, from, to_folder, to, flags);
    errno = ENOSPC;
    return -1;
}

static std::time_t later = 0;  // seconds
// Shifts the wall clock alone: a pass gets its steady time as an argument, and the kernel stamps
// files with the true time. With `later` at 21, a folder changed just now seems 21 seconds old,
// past the 20 that an emptied one stays.
extern "C" std::time_t time(std::time_t* result) noexcept
{
    timespec now{};
    ::clock_gettime(CLOCK_REALTIME, &now);
    if (result) *result = now.tv_sec + later;
    return now.tv_sec + later;
}

// A network drive moves what is deleted beside this folder into it.
static fs::path recycle_bin;
extern "C" int unlink(const char* path) noexcept
{
    static const auto real = reinterpret_cast<decltype(&unlink)>(::dlsym(RTLD_NEXT, "unlink"));
    std::error_code error;
    // The file may be named by another path to the same folder, so the path is resolved before the
    // folders are compared. On an error it is empty and matches nothing, and the real unlink gives
    // the result.
    const fs::path file = recycle_bin.empty() ? fs::path() : fs::canonical(path, error);
    if (recycle_bin.empty() || file.parent_path() != recycle_bin.parent_path()) return real(path);
    fs::create_directory(recycle_bin, error);
    return std::rename(path, (recycle_bin / file.filename()).c_str());
}

// The folder's clock is the test's, so nothing here waits.
class DropFolderPasses : public Installation {
protected:
    void SetUp() override
    {
        Installation::SetUp();
        PAGESETUP setup = pagesetup("contone");
        setup.options2 = OPTION2_FILENAME_OPTIONS;
        const auto stored = KXPutNewDBFile<TYPE_PAGESETUP>("Posters", setup);
        // No drop_folder is set, so the folder isn't tested against the allowed directories and
        // may lie elsewhere, as the one under /dev/shm does.
        input = std::make_shared<KXINPUT>(KXINPUT{.name = "Posters", .item_id = stored->id, .key = stored->key});
        serve(root / "hot");
    }
    void TearDown() override
    {
        later = 0;
        // The folder may lie outside the installation's own root, so it is removed separately.
        fs::remove_all(folder);
        Installation::TearDown();
    }
    void serve(const fs::path& path)
    {
        fs::create_directories(folder = path);
        // A new object knows no tracked files, refusals or emptied subfolders, as after a restart.
        // What it still recognises must have been stored outside it.
        files = std::make_unique<DROPFOLDER>(input, folder, abort);
    }
    void drop(const fs::path& name, const std::string& content = "content") const
    {
        fs::create_directories((folder / name).parent_path());
        // Appends, so a second drop under the same name makes the file grow, and its rest begins
        // anew at the next pass.
        std::ofstream(folder / name, std::ios::app) << content;
    }
    // The names of the jobs that the pass at that time makes.
    std::string takenAt(std::chrono::milliseconds time)
    {
        files->pass(DROPFOLDER::CLOCK::time_point(time));
        // Jobs that were refused stay in QUEUE_SPOOL with a failed status, so they don't appear
        // among the names.
        const auto jobs = KXJobGetGenericQueue(QUEUE_AUTODETECT);
        std::string names;
        // `seen` goes on from pass to pass, so a job is named once. `last` keeps its job when a
        // pass makes none.
        for (; seen < jobs.size(); ++seen) names += (last = jobs[seen])->name + ';';
        return names;
    }

    std::shared_ptr<KXINPUT> input;
    fs::path folder;
    ABORTFLAG abort = 0;
    // Declared after `abort`, to which it keeps a reference, so it is destroyed first.
    std::unique_ptr<DROPFOLDER> files;
    std::size_t seen = 0;
    std::shared_ptr<const KXJOB> last;
};

// An SMB server gives a file of its own naming to what a computer prints.
TEST_F(DropFolderPasses, callWhatIsPrintedThroughAShareByItsTitle)
{
    drop("smbprn.aB3xYz", "%!PS\n%%Title: Offer #2 Miller.docx\n");
    drop("smbprn.00000001.cD4xYz", "plot");
    takenAt(0s);
    // Files are taken in the order of their paths, and digits sort before letters, so the untitled
    // one comes first.
    EXPECT_EQ(takenAt(10s), "Document from Posters;Offer #2 Miller;");
    EXPECT_EQ(fs::path(last->input_pages[0].received_files[0].path).extension(), ".drp");
}

TEST_F(DropFolderPasses, takeAFileOnceItHasRestedAndIsClosed)
{
    drop("quiet.pdf");
    drop("growing.pdf");
    drop("empty.pdf", "");
    drop("half.tif");
    // The last byte now lies in a hole, so the file has to rest for ten minutes although nobody
    // has it open.
    fs::resize_file(folder / "half.tif", 1 << 20);  // as Windows leaves it where its copying breaks off
    std::ofstream open(folder / "open.pdf");
    open << "half" << std::flush;
    EXPECT_EQ(takenAt(0s), "");
    drop("growing.pdf");
    // The rest must be longer than 9 s, so exactly 9 s isn't enough. This pass also sees that
    // growing.pdf has changed.
    EXPECT_EQ(takenAt(9s), "");
    EXPECT_EQ(takenAt(9001ms), "quiet;");
    EXPECT_EQ(last->source, "Posters DropFolder");
    EXPECT_EQ(fs::file_size(last->input_pages[0].received_files[0].path), 7u);
    // Its last change was seen at 9 s, so it is due after 18 s. The receive time runs from the
    // first sight to that change: 9 - 0 = 9.
    EXPECT_EQ(takenAt(18001ms), "growing;");
    EXPECT_EQ(last->receive_time, 9);
    EXPECT_EQ(takenAt(61s), "");
    EXPECT_EQ(lastError(), folder.string() + "/open.pdf isn't printed yet: A program has it open");
    open.close();
    // The try at 61 s has put the next one off to 70 s, so closing the file helps only after that.
    EXPECT_EQ(takenAt(62s), "") << "each refusal begins its rest again";
    EXPECT_EQ(takenAt(71s), "open;");
    EXPECT_EQ(takenAt(601s), "half;");
    EXPECT_EQ(KXGetDirList(folder).size(), 1u) << "the empty one stays";
}

TEST_F(DropFolderPasses, takeAFileThatIsSavedAgainMeanwhileOnceItHasRested)
{
    drop("poster.pdf");
    takenAt(0s);
    before_moving = [&] { drop("poster.pdf", ", and more of it"); };
    EXPECT_EQ(takenAt(10s), "") << "its writer may go on";
    // This pass is needed: it sees the new size and starts the rest at 20 s, which ends before the
    // one at 30 s.
    takenAt(20s);
    EXPECT_EQ(takenAt(30s), "poster;");
    EXPECT_EQ(fs::file_size(last->input_pages[0].received_files[0].path), 23u);

    std::fstream writer;
    before_moving = [&] { writer.open(folder / "flyer.pdf"); };
    drop("flyer.pdf");
    takenAt(40s);
    EXPECT_EQ(takenAt(50s), "") << "he is about to write";
    writer.close();
    // Nothing was written, so size and time are the same and no new rest is needed. The try at 50
    // s only put the next one off to 59 s.
    EXPECT_EQ(takenAt(60s), "flyer;");

    drop("plan.pdf");
    takenAt(70s);
    before_moving = [&] { drop("plan.pdf", ", and more of it"); };
    // The changed file can't be put back into the folder now, so it has to become a job instead of
    // waiting for its writer.
    nothing_goes_back = true;
    EXPECT_EQ(takenAt(80s), "plan;") << "it would be lost";
    nothing_goes_back = false;
}

TEST_F(DropFolderPasses, leaveTheOriginalOfAHardLinkToItsUser)
{
    drop("poster.pdf");
    // A file with a second link isn't moved, because the spool would then share its content with
    // original.pdf. It is copied, so what is appended below doesn't reach the job.
    fs::create_hard_link(folder / "poster.pdf", "original.pdf");
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "poster;");
    EXPECT_TRUE(fs::is_empty(folder));
    std::ofstream("original.pdf", std::ios::app) << " that changes";
    EXPECT_EQ(fs::file_size(last->input_pages[0].received_files[0].path), 7u);
}

// NFS refuses a lease for any file, as a local disk does for one that somebody has open. So an open file on a disk that
// says that it is NFS stands for every file there.
TEST_F(DropFolderPasses, takeFilesFromNetworkDrivesOnceTheyAreWhole)
{
    const struct NFS {
        NFS() { file_system = NFS_SUPER_MAGIC; }
        ~NFS() { file_system = 0; }
    } nfs;
    const std::ofstream in_use[] = {std::ofstream(folder / "plot.plt", std::ios::app),
                                    std::ofstream(folder / "half.pdf", std::ios::app),
                                    std::ofstream(folder / "whole.pdf", std::ios::app)};
    drop("plot.plt");
    drop("half.pdf", "%PDF-1.4 half");
    drop("whole.pdf", "%PDF-1.4 whole %%EOF\n");
    std::string taken;
    // Tries fall at 10 s, 20 s and so on. The one at 60 s still fails, since the rest must be
    // longer than a minute.
    for (auto time = 0s; time <= 60s; time += 10s) taken += takenAt(time);
    EXPECT_EQ(taken, "");
    EXPECT_EQ(takenAt(70s), "plot;whole;");
    EXPECT_EQ(takenAt(590s), "") << "its writer may only pause";
    // This one begins like a PDF but lacks %%EOF, so it needs more than 600 s. The try at 590 s
    // put the next one off to 599 s, so 601 s is late enough for both.
    EXPECT_EQ(takenAt(601s), "half;");
}

TEST_F(DropFolderPasses, trustNoLeaseInAFolderOfTheHost)
{
    auto start = 0s;
    for (const unsigned type : {0x786f4256 /* VirtualBox */, V9FS_MAGIC /* Windows */}) {
        file_system = type;
        drop("half.pdf", "%PDF-1.4 half");
        // In the second round half.pdf is still there from the first and grows, so its ten minutes
        // begin again, while whole.pdf is new.
        drop("whole.pdf", "%PDF-1.4 whole %%EOF\n");
        takenAt(start);
        EXPECT_EQ(takenAt(start + 10s) + takenAt(start + 60s), "") << "the host may still be copying";
        EXPECT_EQ(takenAt(start + 70s), "whole;");
        start += 100s;
    }
    file_system = 0;
}

TEST_F(DropFolderPasses, waitForTheWriterWhomTheWatchHasSeen)
{
    const auto watch = FolderWatch::open(folder);
    files = std::make_unique<DROPFOLDER>(input, folder, abort, watch.get());
    file_system = NFS_SUPER_MAGIC;  // so the lease tells nothing
    // `holds` keeps closed.plt open so that no lease is given for it either. The watch has to tell
    // the two files apart by the closing that it sees.
    std::ofstream pauses(folder / "pauses.plt"), holds(folder / "closed.plt");
    pauses << "half" << std::flush;
    drop("closed.plt");
    // The events must be read before the pass, which asks the watch about the writers. The loop
    // ends when 50 ms bring nothing more.
    while (watch->wait(50ms, nullptr)) {}
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "closed;");
    // Not even the ten minutes for a missing end apply here: a writer that the watch knows to be
    // writing is waited for without limit.
    EXPECT_EQ(takenAt(900s), "");
    pauses.close();
    while (watch->wait(50ms, nullptr)) {}
    EXPECT_EQ(takenAt(910s), "pauses;");
    file_system = 0;
}

TEST_F(DropFolderPasses, copyOnceWhatMustStay)
{
    drop("album/one.pdf");
    drop("album/two.pdf", "longer content");
    drop("card1.pdf");
    // Gives this file a time without a fraction of a second. Such a time is weak evidence that a
    // renamed file is the same one, which matters for card2.pdf below.
    fs::last_write_time(folder / "card1.pdf",
                        std::chrono::floor<std::chrono::seconds>(fs::file_time_type::clock::now()));
    const auto mountAgain = [&] {
        // Two calls are needed, because the first one, which binds the folder to itself, ignores
        // the read-only flag. The device stays the same, so it is the missing right to write that
        // forces a copy.
        return ::mount(folder.c_str(), folder.c_str(), nullptr, MS_BIND, nullptr) == 0 &&
               ::mount(nullptr, folder.c_str(), nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr) == 0;
    };
    if (!mountAgain()) GTEST_SKIP() << "no right to mount a disk";
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "one;two;card1;");
    EXPECT_EQ(fs::file_size(last->input_pages[0].received_files[0].path), 7u);
    EXPECT_EQ(takenAt(20s), "");
    // The memory of the first object is gone, so the files can be recognised only by what was
    // stored about them.
    files = std::make_unique<DROPFOLDER>(input, folder, abort);
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "") << "a restart prints nothing twice";
    ::umount(folder.c_str());

    fs::rename(folder / "album/one.pdf", folder / "third");
    fs::rename(folder / "album/two.pdf", folder / "album/one.pdf");
    fs::rename(folder / "third", folder / "album/two.pdf");
    // Had a file been mistaken for a new one, it would be first seen here and taken by the pass at
    // 21 s.
    takenAt(11s);
    EXPECT_EQ(takenAt(21s), "") << "they have only exchanged their names";

    fs::rename(folder / "album/one.pdf", folder / "one_old.pdf");
    drop("album/one.pdf", "corrected");
    fs::rename(folder / "card1.pdf", folder / "card2.pdf");
    takenAt(22s);
    EXPECT_EQ(takenAt(32s), "one;card2;") << "the older one has only got another name, card2 may be another card";

    drop("album/one.pdf", "changed");
    fs::remove(folder / "album/two.pdf");
    // This pass must come between the removal and the new drop: it finds two.pdf missing and
    // forgets that it was taken.
    takenAt(40s);
    drop("album/two.pdf");
    takenAt(41s);
    EXPECT_EQ(takenAt(51s), "one;two;") << "one is new, the other was dropped again";
}

TEST_F(DropFolderPasses, enterSubfoldersRemoveLitterAndFollowNoLink)
{
    fs::create_directory("outside");
    std::ofstream("outside/secret.pdf") << "not dropped";
    fs::create_symlink(root / "outside/secret.pdf", folder / "link.pdf");
    fs::create_directory_symlink(root / "outside", folder / "linked");
    ::mkfifo((folder / "pipe.pdf").c_str(), 0600);
    for (const char* name : {"a/b/deep.pdf", ".hidden.pdf", ".DS_Store", "._deep.pdf", "a/THUMBS.DB", "a/b/desktop.ini",
                             "a.pdf.crdownload", "b.pdf.part", "c.pdf.partial", "d.pdf.filepart",
                             "e.download/Info.plist", "~$deep.docx", ".AppleDouble/deep.pdf"})
        drop(name);
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "deep;");
    EXPECT_TRUE(fs::exists("outside/secret.pdf"));
    takenAt(11s);
    EXPECT_TRUE(fs::exists(folder / "a/b")) << "somebody may be about to fill it";
    // Moves the wall clock past the 20 seconds for which a subfolder stays after its files were
    // taken.
    later = 21;
    takenAt(12s);
    // Each pass removes one level: the one before took away a/b, and only now is `a` found empty.
    takenAt(13s);
    std::string left;
    for (const DIRENTRY& entry : KXGetDirList(folder)) left += entry.name + ' ';
    EXPECT_EQ(left, ".hidden.pdf a.pdf.crdownload b.pdf.part c.pdf.partial d.pdf.filepart e.download "
                    "link.pdf linked pipe.pdf ~$deep.docx ");
}

TEST_F(DropFolderPasses, leaveAFolderThatIsYetToBeFilled)
{
    const auto isLeft = [&] {
        // Setting the time also sets the status-change time to now, so the two differ and the
        // folder counts as yet to be filled. It then stays for a day, of which the 21 seconds use
        // up little.
        fs::last_write_time(folder / "album", fs::file_time_type::clock::now() - 24h);  // the original's
        later = 21;
        takenAt(20s);
        later = 0;
        return fs::exists(folder / "album");
    };
    fs::create_directory(folder / "album");
    EXPECT_TRUE(isLeft());
    drop("album/poster.pdf");
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "poster;");
    EXPECT_TRUE(isLeft()) << "it is sent again";
}

TEST_F(DropFolderPasses, nameAFolderOnceThatTheyPassOver)
{
    drop("#77 Meyer/poster.pdf");
    int times = 0;
    const KXLOGFILTER filter([&](const LOGMESSAGE& message) {
        times += message.text.find("/#77 Meyer ") != std::string::npos;
        // True lets the message go on to the log; the filter only counts here.
        return true;
    });
    EXPECT_EQ(takenAt(0s) + takenAt(10s), "");
    EXPECT_EQ(times, 1);
}

TEST_F(DropFolderPasses, takeNothingOnceALinkLeadsOutOfTheAllowedDirectories)
{
    input->drop_folder = "prints/hot";
    serve(root / input->drop_folder);
    drop("poster.pdf");
    takenAt(0s);
    fs::rename(folder, root / "outside");
    fs::create_directory_symlink(root / "outside", folder);
    // The pass ends before it scans, so poster.pdf remains tracked with its first sight at 0 s.
    // That is why it is taken at 11 s, as soon as the folder is back, without a new rest.
    EXPECT_EQ(takenAt(10s), "");
    fs::remove(folder);
    fs::rename(root / "outside", folder);
    EXPECT_EQ(takenAt(11s), "poster;");
}

TEST_F(DropFolderPasses, areRepeatedWhenTheFolderCannotBeListed)
{
    constexpr auto never = DROPFOLDER::CLOCK::time_point::max();
    EXPECT_EQ(files->pass({}), never) << "an empty one waits for an event";
    drop("poster.pdf");
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // Only the soft limit falls to 0. The hard one is kept, since a process without privileges
    // couldn't raise it again.
    const rlimit none{0, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    const auto next = files->pass({});
    ::setrlimit(RLIMIT_NOFILE, &usual);
    // Without descriptors the listing comes back empty, though the folder isn't. If that were
    // taken for an empty folder, the pass would wait for an event that may never come; it asks for
    // another look after 5 s instead.
    EXPECT_NE(next, never);
}

TEST_F(DropFolderPasses, keepTheirFilesWhileTooManyHaveFailed)
{
    const auto fail = [](unsigned first, const char* sender) {
        for (unsigned id = first; id < first + 200; ++id)
            KXJobAddToQueue({.id = id,
                             .status = JOBSTATUS_FAILED,
                             .queue = QUEUE_IMAGE,
                             .submit_time = std::time(nullptr) + 60,
                             .source = "Posters DropFolder",
                             .sender = sender});
    };
    // These jobs bear the folder's source but also a sender's address, so they must not count
    // against the folder.
    fail(2'000'001, "192.0.2.1");
    drop("banner.pdf");
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "banner;") << "a stranger may call himself what he likes";
    drop("poster.pdf");
    drop("flag.pdf");
    fail(1'000'001, "");
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "");
    // The refusal concerns the folder and is kept under an empty name, so the path ends in a slash
    // and two waiting files give one message.
    EXPECT_EQ(lastError(),
              folder.string() +
                  "/ isn't printed yet: Too many of its files have failed. The next ones are taken slowly");
    KXLOG(LOG_LEVEL_ERROR, "later");
    EXPECT_EQ(takenAt(20s), "");
    EXPECT_EQ(lastError(), "later") << "the reason is named once";
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_IMAGE).size(), 400u);
    KXJobCancel(1'000'001);
    // One failed job fewer is enough to open the folder again, and both files are taken in the
    // order of their names.
    EXPECT_EQ(takenAt(30s), "flag;poster;");
}

TEST_F(DropFolderPasses, readMediaAndJobTicketFromTheName)
{
    const KXKEY_ELEMENT media = KXPutNewDBFile<TYPE_MEDIASETUP>("Gloss 2.5", {})->key,
                        ticket = KXPutNewDBFile<TYPE_JOBTICKET>("Rush", {})->key;
    drop("Poster#jobticket=Rush#media=Gloss 2.5.pdf");
    drop("Banner#media=Canvas.pdf");
    drop("Flag#jobticket=Slow.pdf");
    takenAt(0s);
    // An assertion, because the next lines read the job behind `last`, which is null when none was
    // made. The name also shows that the point in 2.5 doesn't begin the extension.
    ASSERT_EQ(takenAt(10s), "Poster;");
    EXPECT_EQ(last->media_key, media);
    EXPECT_EQ(last->jobticket_key, ticket);
    std::string failed;
    for (const auto& job : KXJobGetGenericQueue(QUEUE_SPOOL))
        if (job->status == JOBSTATUS_FAILED) failed += job->name + ": " + job->log.at(0).text + ';';
    EXPECT_EQ(failed, "Banner#media=Canvas: Cannot find media Canvas;Flag#jobticket=Slow: Cannot find jobticket Slow;");
}

class DropFolderOnAnotherDisk : public DropFolderPasses {
protected:
    void SetUp() override
    {
        DropFolderPasses::SetUp();
        // This is normally a file system in memory, so files can't be renamed into the spool but
        // are copied, which needs room and reaches the copying hook. The root's name keeps tests
        // apart.
        serve("/dev/shm/" + root.filename().string());
    }
    std::string contentOfLast() const
    {
        std::string content;
        std::getline(std::ifstream(last->input_pages[0].received_files[0].path), content, '\0');
        return content;
    }
};

TEST_F(DropFolderOnAnotherDisk, eachFileWaitsForRoomByItself)
{
    drop("huge.pdf");
    fs::resize_file(folder / "huge.pdf", std::uintmax_t(1) << 50);  // a sparse one
    // Puts data behind the hole. Otherwise the file would count as half copied and rest for ten
    // minutes before anyone asked about room.
    drop("huge.pdf");
    drop("small.pdf");
    takenAt(0s);
    EXPECT_EQ(takenAt(10s), "small;");
    EXPECT_EQ(lastError(), folder.string() + "/huge.pdf isn't printed yet: There is no room for it on the disk");
    KXLOG(LOG_LEVEL_ERROR, "later");
    EXPECT_EQ(takenAt(20s), "");
    EXPECT_EQ(lastError(), "later") << "it is named once";
    // Another cause replaces the one remembered for this file, so the lack of room is logged again
    // at 80 s.
    std::ofstream open(folder / "huge.pdf", std::ios::app);
    takenAt(70s);
    EXPECT_EQ(lastError(), folder.string() + "/huge.pdf isn't printed yet: A program has it open");
    open.close();
    takenAt(80s);
    EXPECT_EQ(lastError(), folder.string() + "/huge.pdf isn't printed yet: There is no room for it on the disk");
    fs::resize_file(folder / "huge.pdf", 7);
    // The new size is seen here, which puts the next try at 99 s.
    takenAt(90s);
    EXPECT_EQ(takenAt(100s), "huge;");
}

TEST_F(DropFolderOnAnotherDisk, aRefusedFileHasFailedOnceAllOfItIsThere)
{
    const auto status = [] { return KXJobGetGenericQueue(QUEUE_SPOOL).at(0)->status; };
    drop("Flag#media=Silk.pdf");
    takenAt(0s);
    while_copying = [&] {
        EXPECT_EQ(status(), JOBSTATUS_ACTIVE) << "nobody can release it yet";
        return 0;
    };
    takenAt(10s);
    EXPECT_EQ(status(), JOBSTATUS_FAILED);
}

TEST_F(DropFolderOnAnotherDisk, aNewerFileUnderTheNameOfATakenOneStays)
{
    const struct {
        const char* what;
        int copy;
        std::string taken;
    } cases[] = {{"the older one is taken", 0, "poster;"}, {"the older one can't be copied", -1, ""}};
    for (const auto& c : cases) {
        files = std::make_unique<DROPFOLDER>(input, folder, abort);
        drop("poster.pdf", "older");
        takenAt(0s);
        while_copying = [&] {
            // Written under another name and then renamed, the newer one is a different file. A
            // plain drop would append to the one being copied.
            drop(".newer", "newer one");
            fs::rename(folder / ".newer", folder / "poster.pdf");
            return c.copy;
        };
        EXPECT_EQ(takenAt(10s), c.taken) << c.what;
        takenAt(20s);
        // After a failed copy the path is still tracked, but the size has gone from 5 to 9, so the
        // pass at 20 s begins a new rest in both cases.
        EXPECT_EQ(takenAt(30s), "poster;") << c.what;
        EXPECT_EQ(contentOfLast(), "newer one") << c.what;
        EXPECT_TRUE(fs::is_empty(folder)) << c.what;
    }
}

TEST_F(DropFolderOnAnotherDisk, aFileThatIsRenamedMeanwhileIsPrintedOnce)
{
    drop("draft.pdf");
    takenAt(0s);
    while_copying = [&] {
        fs::rename(folder / "draft.pdf", folder / "final.pdf");
        return 0;
    };
    EXPECT_EQ(takenAt(10s), "");
    EXPECT_TRUE(KXJobGetGenericQueue(QUEUE_SPOOL).empty());
    // The new name isn't known yet, so the file is first seen here and has to rest under it.
    takenAt(20s);
    EXPECT_EQ(takenAt(30s), "final;");
}

TEST_F(DropFolderOnAnotherDisk, aFileStaysWhoseNextVersionIsAboutToBeWritten)
{
    drop("poster.pdf");
    takenAt(0s);
    std::fstream writer;
    while_copying = [&] {
        writer.open(folder / "poster.pdf");
        return 0;
    };
    EXPECT_EQ(takenAt(10s), "");
    writer.close();
    // Opening it changed neither size nor time, so it needs no new rest, only the next try, due
    // after 19 s.
    EXPECT_EQ(takenAt(20s), "poster;");
}

TEST_F(DropFolderOnAnotherDisk, whatTheRecycleBinKeepsIsPrintedOnce)
{
    const fs::path drive = folder;
    for (const char* bin : {"#recycle", "@Recycle", "$RECYCLE.BIN"}) {
        // The hot folder's own name begins like those that are passed over, but the scan tests
        // only what lies below it.
        serve(drive / "#1");
        recycle_bin = folder / bin;
        drop("#7 poster.pdf");
        takenAt(0s);
        EXPECT_EQ(takenAt(10s), "#7 poster;") << "only folders below the hot folder are passed over";
        takenAt(20s);
        EXPECT_EQ(takenAt(30s), "") << bin;
        EXPECT_TRUE(fs::exists(recycle_bin / "#7 poster.pdf")) << bin;
        EXPECT_EQ(countFilesIn(folder), 0u) << "a new printer has nothing to put aside";
    }
    // Ends the diversion before the clean-up, and gives back the upper folder so that TearDown
    // removes everything.
    recycle_bin.clear();
    folder = drive;
}

TEST_F(DropFolderOnAnotherDisk, aKillLosesAndDoublesNothing)
{
    for (const bool copied : {false, true}) {
        drop("sub/poster.pdf");
        files = std::make_unique<DROPFOLDER>(input, folder, abort);
        takenAt(0s);
        struct KILL {};
        // The exception leaves the pass in the middle of the copy, with the job already in the
        // queue and the original still in its folder.
        while_copying = []() -> int { throw KILL(); };
        EXPECT_THROW(takenAt(10s), KILL);
        const auto job = KXJobGetGenericQueue(QUEUE_SPOOL).at(0);
        // The second round stands for a kill after the copy was complete but before the original
        // was removed.
        if (copied)
            fs::copy_file(folder / "sub/poster.pdf", job->input_pages[0].received_files[0].path,
                          fs::copy_options::overwrite_existing);
        KXShutdownJobQueue();
        ASSERT_EQ(KXInitialiseJobQueue({}), 0);
        files = std::make_unique<DROPFOLDER>(input, folder, abort);
        const fs::path share = folder.string() + " comes later than the server";
        fs::rename(folder, share);
        // The folder is missing in this first pass after the restart. That must not be read as a
        // sign that the original is gone and the interrupted take is settled.
        takenAt(0s);
        fs::rename(share, folder);
        takenAt(0s);
        takenAt(10s);
        // Either way a round adds one job: 1 after the first, 2 after the second. A third would
        // mean that a file was printed twice.
        EXPECT_EQ(KXJobGetGenericQueue(QUEUE_AUTODETECT).size(), copied ? 2u : 1u);
        EXPECT_EQ(contentOfLast(), "content");
        EXPECT_TRUE(fs::is_empty(folder / "sub"));
    }
}
