#pragma once
// HP's library that asks a printer for its media and starts its calibration, over a connection of the caller's.

using UNILIBOPEN = int (*)(void** handle, const char* host, int port, int timeoutSeconds, int, int);  // 1, or -200
using UNILIBCLOSE = int (*)(void** handle);                                                           // 1
using UNILIBSEND = int (*)(void* handle, const void* data, int, unsigned length);           // 1 when all is sent
using UNILIBRECV = int (*)(void* handle, void* buffer, unsigned size, unsigned* received);  // 1; received 0: end

struct UnilibKit {  // exports the names as they are; 1 success
    int (*createContext)(const char* host, const char* model, const char* language /* "en-US" */, UNILIBOPEN,
                         UNILIBCLOSE, UNILIBSEND, UNILIBRECV, void** context);
    int (*getMediaInformationCounter)(void* context, void** buffer, unsigned* length);  // may hold NULs
    int (*getMediaInformation)(void* context, const char* mediaOrNull, void** buffer, unsigned* length);
    int (*triggerCalibration)(void* context, const char* type /* "COLOR" */, void** buffer, unsigned* length);
    int (*deleteBuffer)(void** buffer);    // frees and clears
    int (*deleteContext)(void** context);  // closes, frees and clears
};

const UnilibKit* unilib();  // null: not installed
