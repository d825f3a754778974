#pragma once

#include <string>

namespace myiro9 {

inline constexpr int calibration_due = 1901;  // a mere warning
inline bool succeeded(int result) { return result == 0 || result == calibration_due; }

// The text of a result code of the maker's library.
std::string Myiro9ErrorCodeToString(int code);

}  // namespace myiro9
