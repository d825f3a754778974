#pragma once
// Users, groups and what they may do. With secure mode off everything is permitted and new items belong to nobody.
// A check that can't read what it needs refuses. Any thread may call.

#include "kxlib/items/client.h"
#include "kxlib/items/user.h"

#include <initializer_list>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

// Held around every read, change and write of the user list, so that no two changes meet.
std::mutex& userListMutex();

std::optional<USERACCOUNT> GetUserWithUID(int uid);
std::optional<USERACCOUNT> GetUserWithName(const std::string& name);
bool UserHasAccessOfType(const USERACCOUNT& user, int access_type);
int setUserPassword(const USERACCOUNT& user, const std::string& digest);  // 0, or -1

// wanted: PERMISSION_ bits. A missing ownership counts as the default one; uid and gid are -1 while nobody is logged
// in.
bool isOperationPermitted(const std::optional<OWNERSHIP>& owner, int uid, int gid, unsigned wanted);
bool haveSameReaders(const std::optional<OWNERSHIP>& a, const std::optional<OWNERSHIP>& b);

// What a client may know of. J4 clients see J4 items and jobs, the others see the rest; settings of the whole server
// are open to everybody, before a login too.
struct KXJOB;
struct LOGIN;
bool isAdmitted(const LOGIN& client);  // logged in, or secure mode is off
bool mayDoAll(const LOGIN& client);    // a superuser, or secure mode is off
bool isOpenClass(unsigned storage_class);
bool seesItem(const LOGIN& client, const DBASEFILEINFO& item);
bool mayReadItem(const LOGIN& client, const DBASEFILEINFO& item);
bool mayReadJob(const LOGIN& client, const std::optional<OWNERSHIP>& owner, unsigned job_flags);
// wanted: PERMISSION_ bits. False also for what the client doesn't see.
bool mayDoWithItem(const LOGIN& client, const DBASEFILEINFO& item, unsigned wanted);
bool mayDoWithJob(const LOGIN& client, const KXJOB& job, unsigned wanted);
// A job carries copies of the media set-up and job ticket that it is printed with: each must be readable, or unset.
bool mayUseKeys(const LOGIN& client, std::initializer_list<KXKEY_ELEMENT> keys);

// May this connection do what the command asks of the stored item? The class always comes from the item's id: it is
// entered into the request, and a request that names another class is refused.
bool isDatabaseOperationPermittedByConnectionid(unsigned command, DBREQUEST& request, int connection);

// connection 0: the server itself. 0, or -1: nobody is logged in
int setOwnerByConnectionid(OWNERSHIP& owner, int connection);
