#pragma once
// For the tests of readers of colour files.

#include "kxapp/files.h"
#include "kxlib/items/job.h"
#include "kxlib/log/log.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <random>

// A test that works in an empty directory and hears the log.
class ColourFileTest : public testing::Test {
protected:
    ColourFileTest()
    {
        std::filesystem::create_directory(directory_);
        std::filesystem::current_path(directory_);
        LogErrorLogtofile("/dev/null");  // damaged files give thousands of messages
    }
    ~ColourFileTest() override
    {
        LogErrorRemoveClient(listener_);
        std::filesystem::current_path(before_);
        std::filesystem::remove_all(directory_);
    }

    // This returns the path.
    static const char* write(const char* path, std::string_view content)
    {
        std::filesystem::remove(path);  // overwriting would make the file system flush the old content
        std::ofstream(path, std::ios::binary) << content;
        return path;
    }
    static std::string contentOf(const char* path)
    {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::string log;  // a line for each message

private:
    const std::filesystem::path before_ = std::filesystem::current_path(), directory_ = KXFileInfo::scratchfile();
    const int listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) { log += message.text + '\n'; });
};

inline std::string replaced(std::string text, const std::string& old_part, const std::string& new_part)
{
    for (std::size_t at = text.find(old_part); at != text.npos; at = text.find(old_part, at + new_part.size()))
        text.replace(at, old_part.size(), new_part);
    return text;
}

// This hands `read` so many damaged copies of a file, always the same ones: cut short, or with a few bytes changed.
template <class Read> void forDamagedCopies(const std::string& file, int copies, const Read& read)
{
    constexpr std::string_view bytes = "0199-<>[]()/\\%#\"\t\n\xFF ";
    std::mt19937 random;
    for (int i = 0; i < copies; ++i) {
        std::string copy = file;
        for (int changes = 0; changes <= i % 4; ++changes)
            copy[random() % copy.size()] = bytes[random() % bytes.size()];
        read(i % 8 == 0 ? file.substr(0, random() % file.size()) : copy);
    }
}

// The result is a document type whose entity &e9; stands for ten thousand million letters.
inline std::string multiplyingEntities()
{
    std::string type = "<!DOCTYPE x [<!ENTITY e0 'aaaaaaaaaa'>";
    for (int level = 1; level <= 9; ++level)
        type += "<!ENTITY e" + std::to_string(level) + " '" +
                replaced("##########", "#", "&e" + std::to_string(level - 1) + ';') + "'>";
    return type + "<!ATTLIST x y CDATA '&e9;'>]>";
}
