#pragma once

#include "kxlib/items/keys.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

unsigned    AllocateUniqueNumber();                    // etc/mktmp.seq
unsigned    AllocateJobNo();                           // etc/jobid.seq
std::string GetScratchFile(const std::string& base, const std::string& extension);   // new empty file, or empty text
std::string GetScratchDirectory(const std::string& base, const std::string& extension);   // the same for "ripjob.job"
std::string MakeValidFilename(const std::string& name);
bool        isPlainFileName(const std::string& name);
std::string KXResolveInside(const std::string& path, std::span<const std::string> directories);   // canonical path, or empty text
std::string StripTrailingFileExtensions(std::string name);
std::vector<DIRENTRY> KXGetDirList(const std::string& directory);  // by name, without "." and "..", links not followed
std::int64_t GetFreeDiskSpace(const std::string& path);            // bytes that this user may fill
std::int64_t GetTotalDiskSpace(const std::string& path);           // 0 when it can't be read
bool isPathOnNetworkDrive(const std::string& path);                // statfs: NFS, SMB, AFS, 9P, FUSE
int  kxopen_excl(const std::string& path);                         // descriptor; -1 while somebody has the file open
int  LockFileNonBlocking_KX(int descriptor);
int  KX_CopyFile(const std::string& source, const std::string& destination);   // whole or not at all
std::string getOSTempDirectory();                                  // TMPDIR, else "/tmp"
