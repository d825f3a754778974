#pragma once
// Users, groups, and the events that they are told of by mail.

#include "kxlib/items/keys.h"

#include <string>
#include <vector>

struct USERACCOUNT {
    int uid = 0, gid = 0;         // 0 = superuser, superuser group
    std::string name;             // login name, unique
    std::string password_digest;  // SHA-256 (64 hexadecimal digits) or MD5 (32), lower case; empty = the empty password
    std::vector<int> access_types;
    unsigned mask = 0;        // 0 = 0774
    std::string email;        // empty = no mail
    std::vector<int> events;  // NOTIFY_
    KX_FIELDS(USERACCOUNT, uid, gid, name, password_digest, access_types, mask, email, events)
};
struct USERGROUP {
    int gid = 0;
    std::string name;
    std::vector<int> access_types;
    std::vector<int> members;  // uids
    KX_FIELDS(USERGROUP, gid, name, access_types, members)
};
struct HOSTTOUSER {  // host-to-user map: clients of that host log in as that user
    std::string host;
    int uid = 0;
    KX_FIELDS(HOSTTOUSER, host, uid)
};
enum : int {             // access types 1 to 27; the server reads two
    ACCESS_DRAXEL = 10,  // also needed to create Draxel templates
    ACCESS_NEW_ITEMS = 24
};
struct ACCESSTYPE {
    int code = 0;
    std::string name, description;
    KX_FIELDS(ACCESSTYPE, code, name, description)
};
enum : int {  // events that users choose to be told of
    NOTIFY_SERVER_CRASH = 1,
    NOTIFY_JOB_AUTODETECT_FAILED = 2,
    NOTIFY_JOB_SPOOL_FAILED = 3,
    NOTIFY_JOB_IMAGE_FAILED = 4,
    NOTIFY_JOB_RENDER_FAILED = 5,
    NOTIFY_JOB_PRINT_FAILED = 6,
    NOTIFY_MEDIA_50 = 8,
    NOTIFY_MEDIA_25 = 9,
    NOTIFY_MEDIA_10 = 10,
    NOTIFY_MEDIA_5 = 11,
    NOTIFY_MEDIA_NONE = 12,
    NOTIFY_JOB_ASSET_FAILED = 13,
    NOTIFY_CALCHECK_FAILED = 14,
    NOTIFY_UPDATES_AVAILABLE = 15,
    NOTIFY_JOB_PRINTED = 16
};
struct NOTIFYEVENT {
    int code = 0;
    std::string name, description;
    KX_FIELDS(NOTIFYEVENT, code, name, description)
};
