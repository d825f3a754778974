#pragma once

#include <string>

namespace myiro9 {

// The text of a result code of the maker's library.
std::string Myiro9ErrorCodeToString(int code);

}  // namespace myiro9
