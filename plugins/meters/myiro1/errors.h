#pragma once

#include <string>

namespace myiro1 {

// The text of a result code of the maker's library.
std::string Myiro1ErrorCodeToString(int code);

}  // namespace myiro1
