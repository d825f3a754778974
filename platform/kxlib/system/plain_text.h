#pragma once

#include <string>

// Text from outside with blanks in place of its control characters, which a terminal would obey. These are also the
// bytes 80 to 9F where they don't belong to a character of UTF-8.
std::string KXPlainText(std::string text);

// In quotes, as one word of a command for a shell.
std::string KXShellWord(const std::string& text);
