#pragma once
// Files, directories and names. Every name from a peer, a printer or an item that becomes part of a path passes
// MakeValidFilename or isPlainFileName; every path that one of them names passes KXResolveInside or allowedPath
// (allowed.h).

#include "kxlib/files/unique_fd.h"
#include "kxlib/items/keys.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// Numbers from 1 to 2^31 - 1 that never repeat, also over restarts and between processes.
unsigned AllocateUniqueNumber();  // etc/mktmp.seq
unsigned AllocateJobNo();         // etc/jobid.seq

// "<base>_kxfile<number><extension>", made exclusively; a missing folder on the way is made. Empty text: it can't be
// made. The mark tells our files from those that others keep in the same directory.
constexpr const char* SCRATCH_MARK = "_kxfile";
std::string GetScratchFile(const std::string& base, const std::string& extension);
std::string GetScratchDirectory(const std::string& base, const std::string& extension);

// one harmless component, always the same for a name; never empty
std::string MakeValidFilename(const std::string& name);
// Without the characters that Windows refuses, and external disks as they come from the shop.
std::string nameForAnyDisk(std::string name);
bool isPlainFileName(const std::string& name);  // not empty, no slash, backslash or control character, not "." or ".."
// A printer's address as the name of a file or directory; empty when it holds more than letters, digits and ".:-_%".
std::string addressAsFileName(const std::string& address);
// canonical path below one of them, or empty text
std::string KXResolveInside(const std::string& path, std::span<const std::string> directories);
std::string StripTrailingFileExtensions(std::string name);  // the last one and a ".tar" before it, never the whole name
std::vector<DIRENTRY> KXGetDirList(const std::string& directory);  // by name, without "." and "..", links not followed
std::int64_t GetFreeDiskSpace(const std::string& path);  // bytes that this user may fill; 0 when it can't be read
// The same, but if it is less than `wanted`, files that were just removed don't count any more. Btrfs would show their
// room up to 30 seconds later.
std::int64_t KXFreeAfterRemovals(const std::string& path, std::uint64_t wanted);
std::int64_t GetTotalDiskSpace(const std::string& path);  // no more than his quota; 0 when it can't be read
std::int64_t KXLeftOfQuota(const std::string& path);  // bytes of this user's, as far as the disk tells; else very many
bool isPathOnNetworkDrive(const std::string& path);
// Whether others have a file open. Network file systems can't tell, nor can a user for files of others.
enum FILEUSE { FILE_FREE, FILE_IN_USE, FILE_USE_UNKNOWN, FILE_NOT_ALLOWED };
FILEUSE KXFileUse(const UniqueFd& file);                       // this descriptor doesn't count
FILEUSE kxopen_excl(const std::string& path, UniqueFd& file);  // `file` can be read if it is free or that is unknown
int LockFileNonBlocking_KX(int descriptor);  // the lock belongs to the open file, so no child keeps it
int KXCopyContent(int from, int to);         // of open files; -1: errno tells why
int KX_CopyFile(const std::string& source, const std::string& destination);  // whole or not at all
std::string getOSTempDirectory();                                            // TMPDIR, else "/tmp"
