#pragma once
// PDF documents of a test's own making.

#include <string>
#include <vector>

// A page for each text of drawing commands. The size is in points; without a height the pages are square. `resources`
// belong to all pages, and `objects` follow these: a document of one page has the first as "5 0 R".
std::string document(const std::vector<std::string>& pages, int width = 200, int height = 0,
                     const std::string& resources = "", const std::vector<std::string>& objects = {});
