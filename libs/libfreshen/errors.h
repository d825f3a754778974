#pragma once

namespace freshen {

// The results of the update object. Other programs see the numbers.
enum RESULT : int {
    OK = 0,
    NOT_STORED = -1,
    DAMAGED_ARCHIVE = -3,
    NOT_EXTRACTED = -4,
    UNKNOWN_PRODUCT = -5,
    NOT_WRITTEN = -6,
    NOT_DECOMPRESSED = -7,
    CANCELLED = -8,
    DOWNLOAD_FAILED = -9,
    NO_CATALOG = -10,
    NOT_SET_UP = -11,
    BAD_URL = -12,
    UPDATER_NOT_STARTED = -13,
    UPDATER_NOT_FOUND = -14,
    OTHER_PRODUCT = -15,
    OTHER_PLATFORM = -16,
    WRONG_DIGEST = -17,
    NO_DIRECTORY = -18,
    WRONG_SIGNATURE = -19,
    NO_LOCAL_CATALOG = -20,
};

}  // namespace freshen
