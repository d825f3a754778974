/*
 * Builds small PDF files as strings and provides the fixture whose tests draw them. pdf() numbers
 * the objects, puts pages and contents behind the extra ones and writes a cross-reference table
 * with their offsets; stream() makes extra objects that carry data. The fixture can change limits
 * in the shared server variables, which its destructor sets back to their defaults.
 */
#pragma once
// Draws small PDF files whose values are known.

#include "filters/common/filter_test.h"

#include "kxlib/colour/lists.h"
#include "kxlib/system/start.h"

class PdfFilter : public FILTERTEST {
protected:
    PdfFilter() : FILTERTEST("pdf.so") { pagesetup.colourspace = CS_CMYK; }
    ~PdfFilter() override
    {
        limitGhostscript(usual.ghostscript_memory_limit, usual.ghostscript_time_limit);
        variables().temp_dir = usual.temp_dir;
    }

    static SERVERVARIABLES& variables() { return const_cast<SERVERVARIABLES&>(*KXGetVariables()); }
    static void limitGhostscript(unsigned megabytes, unsigned seconds)
    {
        variables().ghostscript_memory_limit = megabytes;
        variables().ghostscript_time_limit = seconds;
    }
    // Value-initialised, so it holds the type's defaults and not what the variables were before
    // the test.
    const SERVERVARIABLES usual{};
};

inline std::string stream(const std::string& dictionary, const std::string& data)
{
    return "<<" + dictionary + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

// Objects 1 and 2 are catalogue and page tree; `extra` begins with object 3, then come the pages and their contents.
struct PAGE {
    std::string attributes, content;
};
inline std::string pdf(const std::vector<PAGE>& pages, const std::vector<std::string>& extra = {})
{
    std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", ""};
    objects.insert(objects.end(), extra.begin(), extra.end());
    std::string kids;
    for (const PAGE& page : pages) {
        // Numbers count from 1. With one extra object, the first page is 4 and its contents 5, the
        // second page 6 and its contents 7.
        const std::string number = std::to_string(objects.size() + 1), content = std::to_string(objects.size() + 2);
        kids += number + " 0 R ";
        objects.push_back("<</Type/Page/Parent 2 0 R" + page.attributes + "/Contents " + content + " 0 R>>");
        objects.push_back("<</Length " + std::to_string(page.content.size()) + ">>\nstream\n" + page.content +
                          "\nendstream");
    }
    // The page tree had to wait for the numbers of the pages; its empty place kept number 2 for
    // it.
    objects[1] = "<</Type/Pages/Count " + std::to_string(pages.size()) + "/MediaBox[0 0 8 4]/Kids[" + kids + "]>>";
    std::string file = "%PDF-1.6\n", table;
    for (std::size_t i = 0; i < objects.size(); ++i) {
        char entry[32];
        // An entry must have exactly 20 bytes, hence the blank before the line feed.
        std::snprintf(entry, sizeof entry, "%010zu 00000 n \n", file.size());
        table += entry;
        file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const std::string count = std::to_string(objects.size() + 1), place = std::to_string(file.size());
    return file + "xref\n0 " + count + "\n0000000000 65535 f \n" + table + "trailer\n<</Size " + count +
           "/Root 1 0 R>>\nstartxref\n" + place + "\n%%EOF\n";
}
