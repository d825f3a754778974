#pragma once
// PDF documents of a test's own making.

#include <string>
#include <vector>

// A page for each text of drawing commands. The size is in points; without a height the pages are square.
std::string document(const std::vector<std::string>& pages, int width = 200, int height = 0);
