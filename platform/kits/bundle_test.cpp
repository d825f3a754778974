/*
 * Checks which file bundleBinary takes for a bundle's code, with copies of the kits library as
 * real code and spoiled or absent files as counterexamples.
 */
#include "kits/bundle.h"

#include "tests/support/standins.h"

#include <fstream>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

TEST(Bundle, isItsCodeForThisMachine)
{
    const KITDATA scratch;
    const fs::path here = scratch.directory;
    const fs::path code = pathInInstallation("local/lib/libkx_kits.so");
    for (const char* bundle : {"a.plugin", "b.bundle", "c.folder", "foreign.plugin", "text.plugin", "empty.plugin"})
        fs::create_directory(here / bundle);
    for (const char* file : {"a.plugin/a.so", "b.bundle/b.so", "c.folder/c.so", "foreign.plugin/foreign.so"})
        fs::copy_file(code, here / file);
    // Offset 18 is e_machine in the ELF header; the rest of the copy stays as it was, so the
    // machine alone makes the difference.
    std::fstream(here / "foreign.plugin/foreign.so").seekp(18).put(2);  // the machine is SPARC
    // Longer than the 64 bytes of the header, so that reading succeeds and the magic number is
    // what fails.
    std::ofstream(here / "text.plugin/text.so") << std::string(100, 'x');

    const struct {
        const char *path, *binary;
    } cases[] = {
        {"a.plugin", "a.plugin/a.so"}, {"b.bundle/", "b.bundle/b.so"}, {"c.folder/c.so", "c.folder/c.so"},
        {"c.folder", nullptr},         {"foreign.plugin", nullptr},    {"text.plugin", nullptr},
        {"empty.plugin", nullptr},     {"missing.plugin", nullptr},
    };
    for (const auto& c : cases) EXPECT_EQ(bundleBinary(here / c.path), c.binary ? here / c.binary : "") << c.path;
}
