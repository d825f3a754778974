#pragma once

#include <cerrno>

// Whether a write has failed with this error number for want of room. A disk that has become read-only has none either.
inline bool isDiskFull(int error) { return error == ENOSPC || error == EDQUOT || error == EROFS; }
