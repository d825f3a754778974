/*
 * Tests reading archives and gzip files against harmful, partly wanted and cut input. Python
 * builds the archives, so that entries can have names and links that a normal tree wouldn't give.
 */
#include "kxapp/files.h"

#include "tests/support/peers.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

class Archive : public testing::Test {
protected:
    // This makes `root` too, which scratchfile() has only named.
    Archive() { fs::create_directories(target); }
    ~Archive() override { fs::remove_all(root); }

    // Python writes the archive; `entries` are calls of add(name, kind, link's target).
    void write(const std::string& entries) const
    {
        const std::string script = R"(
import io, sys, tarfile
from tarfile import REGTYPE as FILE, SYMTYPE as LINK, LNKTYPE as HARD, FIFOTYPE as PIPE
def add(name, kind=FILE, to=""):
    entry = tarfile.TarInfo(name)
    entry.type, entry.linkname, entry.mode, entry.size = kind, to, 0o4755, 4 * (kind == FILE)
    out.addfile(entry, io.BytesIO(b"data"))
with tarfile.open(sys.argv[1], "w") as out: )";
        ASSERT_EQ(shell("/usr/bin/python3 -c " + KXShellWord(script + entries) + ' ' + KXShellWord(file)).output, "");
    }

    // `root` must stay first: members are initialised in the order of declaration, and the other
    // two are built from it.
    const fs::path root = KXFileInfo::scratchfile(), target = root / "target", file = root / "archive";
};

}  // namespace

TEST_F(Archive, withOneHarmfulEntryNothingIsWritten)
{
    // Some entries do harm only together. With 'a' a link to '.', 'a/..' leads above the target.
    // The link '../c' stays inside as 'a/b', but as 'd', one level higher, it leads out.
    for (const std::string entries :
         {"add('../out')", "add('/tmp/out')", "add('a/../../out')", "add('a', LINK, '/etc')",
          "add('a/b', LINK, '../../out')", "add('a', LINK, '.'); add('b', LINK, 'a/..')",
          "add('a', LINK, 'b'); add('a/c')", "add('a', HARD, '../archive')",
          "add('a/b', LINK, '../c'); add('d', HARD, 'a/b')", "add('a', PIPE)"}) {
        // The good entry comes first, so extracting while still checking would leave it behind.
        write("add('first'); " + entries);
        EXPECT_EQ(paxFile::extract(file, target), -1) << entries;
        EXPECT_TRUE(fs::is_empty(target)) << entries;
    }
}

TEST_F(Archive, givesWhatIsAskedForAndNoSetUserId)
{
    // 'library' begins with the letters of "lib" but isn't below it.
    write(
        "add('./lib/Größe'); add('lib/a/link', LINK, '../Größe'); add('lib/hard', HARD, './lib/Größe'); add('library')");
    ASSERT_EQ(paxFile::extract(file, target, {"lib"}), 0);
    for (const char* name : {"lib/Größe", "lib/a/link", "lib/hard"})
        EXPECT_EQ(fs::file_size(target / name), 4u) << name;
    EXPECT_EQ(fs::status(target / "lib/Größe").permissions(), fs::perms(0755));
    EXPECT_FALSE(fs::exists(target / "library"));
    EXPECT_EQ(paxFile::extract(file, target, {"etc"}), -1) << "it holds nothing that was asked for";
    // From 'lib/link', '../bin' stays in the target but leaves "lib", the only path asked for.
    write("add('lib/link', LINK, '../bin')");
    EXPECT_EQ(paxFile::extract(file, target, {"lib"}), -1);
}

TEST_F(Archive, aCutOneIsRefusedWhereverItEnds)
{
    write("add('a'); add('b')");
    const fs::path zipped = root / "zipped", unzipped = root / "unzipped";
    ASSERT_EQ(gzipFile::zipFile(zipped, file), 0);
    ASSERT_EQ(gzipFile::unzipFile(unzipped, zipped), 0);
    EXPECT_EQ(Calc::sha256sumFile(unzipped), shell("sha256sum " + KXShellWord(file)).output.substr(0, 64));
    // The last byte belongs to the gzip trailer, so all the data is there and only the ending is
    // cut.
    fs::resize_file(zipped, fs::file_size(zipped) - 1);
    EXPECT_EQ(gzipFile::unzipFile(unzipped, zipped), -1);
    EXPECT_FALSE(fs::exists(unzipped));

    EXPECT_EQ(paxFile::verify(file), 0);
    // Each entry takes a header and a data block of 512 bytes. So 2048 lacks only the end mark,
    // 1538 cuts the data of 'b', 1200 its header, and 1024 leaves 'a' alone.
    for (const unsigned length : {2048, 1538, 1200, 1024, 0}) {
        fs::resize_file(file, length);
        EXPECT_EQ(paxFile::verify(file), -1) << length;
    }
}
