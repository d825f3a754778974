/*
 * Builds a whole PDF in one string. Objects are numbered by the order in which they are appended,
 * and their byte offsets are kept for the cross-reference table at the end, so the references stay
 * right only while the order of the calls stays as it is.
 */
#include "tests/support/documents.h"

#include <cstdio>

std::string document(const std::vector<std::string>& pages, int width, int height, const std::string& resources,
                     const std::vector<std::string>& objects)
{
    std::string text = "%PDF-1.4\n", kids;
    std::vector<std::size_t> offsets;
    const auto object = [&](const std::string& content) {
        offsets.push_back(text.size());
        text += std::to_string(offsets.size()) + " 0 obj\n" + content + "\nendobj\n";
    };
    // Page i is object 3 + 2i and its content stream 4 + 2i: two pages are 3 and 5, and `objects`
    // then start at 7.
    for (std::size_t i = 0; i < pages.size(); ++i) kids += std::to_string(3 + 2 * i) + " 0 R ";
    object("<</Type/Catalog/Pages 2 0 R>>");
    object("<</Type/Pages/Count " + std::to_string(pages.size()) + "/Kids[" + kids + "]>>");
    for (std::size_t i = 0; i < pages.size(); ++i) {
        object("<</Type/Page/Parent 2 0 R/MediaBox[0 0 " + std::to_string(width) + ' ' +
               std::to_string(height ? height : width) + "]/Resources<<" + resources + ">>/Contents " +
               std::to_string(4 + 2 * i) + " 0 R>>");
        object("<</Length " + std::to_string(pages[i].size()) + ">>stream\n" + pages[i] + "\nendstream");
    }
    for (const std::string& content : objects) object(content);
    const std::size_t table = text.size();
    text += "xref\n0 " + std::to_string(offsets.size() + 1) + "\n0000000000 65535 f \n";
    for (const std::size_t offset : offsets) {
        char line[24];
        // The format wants entries of exactly 20 bytes, hence the space before the line end.
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", offset);
        text += line;
    }
    return text + "trailer<</Size " + std::to_string(offsets.size() + 1) + "/Root 1 0 R>>\nstartxref\n" +
           std::to_string(table) + "\n%%EOF\n";
}
