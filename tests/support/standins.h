#pragma once
// For tests that meet the stand-ins of makers' kits: their data, their recording and their pictures.

#include <QJsonArray>
#include <QJsonObject>
#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

// A scratch directory that KX_KIT_DATA names while it exists, for this process and the servers that it starts later.
class KITDATA {
public:
    KITDATA();
    ~KITDATA();
    KITDATA(const KITDATA&) = delete;

    const std::filesystem::path directory;

    // Begins a new case: these keys replace those of the kit's own data, calls are recorded, and the recording and the
    // counts of played calls start anew. The stand-in sees it at the next call at which it reads its data.
    void set(const std::string& kit, const std::string& json = "{}");

    // The recorded calls, all or those of one name.
    std::vector<QJsonObject> calls(const std::string& kit, const std::string& name = {}) const;
    std::vector<std::string> callNames(const std::string& kit) const;
    // Whether a call of that name has begun a played delay.
    bool waits(const std::string& kit, const std::string& name) const;
    // The content of recorded bytes, from their description in a call.
    std::string bytes(const QJsonValue& described) const;

private:
    std::vector<QJsonObject> lines(const std::string& kit) const;

    int cases_ = 0;
};

struct PAMIMAGE {
    unsigned width = 0, height = 0, depth = 0, maxval = 0;
    std::string channels;
    std::map<std::string, std::string> comments;  // of a name that comes twice, the last
    std::vector<std::uint16_t> samples;           // pixel by pixel

    unsigned at(unsigned x, unsigned y, unsigned channel) const
    {
        return samples.at((std::size_t{y} * width + x) * depth + channel);
    }
};

// The pages of a stand-in's print data. What isn't a complete image fails the test.
std::vector<PAMIMAGE> readPam(const std::string& content);
