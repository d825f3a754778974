#pragma once

#include <string>

// The name under which a user logs in; empty for an id without an account, and on a render node, which has none.
std::string userName(int uid);
