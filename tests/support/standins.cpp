#include "tests/support/standins.h"

#include <QFile>
#include <QJsonDocument>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// mkdtemp writes the final name over the six X in the string itself, which is why it gets the
// string's own buffer.
fs::path newDirectory()
{
    std::string path = fs::temp_directory_path() / "kit_data_XXXXXX";
    if (!::mkdtemp(path.data())) throw std::runtime_error("cannot make " + path);
    return path;
}

// False when the header has no end.
bool readHeader(std::istream& in, PAMIMAGE& image)
{
    std::string line;
    if (!std::getline(in, line) || line != "P7") return false;
    while (std::getline(in, line) && line != "ENDHDR") {
        const std::size_t colon = line.find(": ");
        // "#Ink: 3" has its colon at 4 and gives the comment "Ink" with the value "3".
        if (line.starts_with('#') && colon != line.npos)
            image.comments[line.substr(1, colon - 1)] = line.substr(colon + 2);
        std::istringstream words(line);
        std::string key;
        words >> key;
        if (key == "WIDTH") words >> image.width;
        if (key == "HEIGHT") words >> image.height;
        if (key == "DEPTH") words >> image.depth;
        if (key == "MAXVAL") words >> image.maxval;
        if (key == "TUPLTYPE") words >> image.channels;
    }
    // Also false when the data stops right after ENDHDR without a line end, as getline has then
    // met the end of the stream.
    return in.good();
}

bool readSamples(std::istream& in, PAMIMAGE& image)
{
    // The first factor is widened so that the product isn't computed in 32 bits.
    image.samples.resize(std::size_t{image.width} * image.height * image.depth);
    const bool wide = image.maxval > 255;
    std::vector<std::uint8_t> bytes(image.samples.size() * (wide ? 2 : 1));
    if (!in.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()))) return false;
    // Wide samples have their high byte first: 0x12 0x34 becomes 0x1234, which is 4660.
    for (std::size_t i = 0; i < image.samples.size(); ++i)
        image.samples[i] = static_cast<std::uint16_t>(wide ? bytes[2 * i] << 8 | bytes[2 * i + 1] : bytes[i]);
    return true;
}

}  // namespace

KITDATA::KITDATA() : directory(newDirectory()) { ::setenv("KX_KIT_DATA", directory.c_str(), 1); }

KITDATA::~KITDATA()
{
    ::unsetenv("KX_KIT_DATA");
    // With an error code remove_all reports a failure there and doesn't throw out of the
    // destructor.
    std::error_code error;
    fs::remove_all(directory, error);
}

void KITDATA::set(const std::string& kit, const std::string& json)
{
    QJsonParseError error;
    QJsonObject data = QJsonDocument::fromJson(json.c_str(), &error).object();
    // A failed ASSERT returns from here, so malformed JSON leaves the previous case and its
    // recording in place.
    ASSERT_EQ(error.error, QJsonParseError::NoError) << json;
    data["record"] = "record";
    // The number rises at each call, so two cases with the same JSON still differ in their files.
    data["case"] = ++cases_;
    // The old recording goes before the new data appears; afterwards, this could delete calls of
    // the new case.
    fs::remove(directory / "record" / (kit + ".jsonl"));
    // A running server never sees half a file.
    std::ofstream(directory / "new") << QJsonDocument(data).toJson().toStdString();
    // The stream above was a temporary, so the file is complete and closed by now.
    fs::rename(directory / "new", directory / (kit + ".json"));
}

std::vector<QJsonObject> KITDATA::lines(const std::string& kit) const
{
    std::vector<QJsonObject> found;
    // Without a recording the stream doesn't open and the result is empty. A line that is no valid
    // JSON gives an empty object, which calls() drops.
    std::ifstream in(directory / "record" / (kit + ".jsonl"));
    for (std::string line; std::getline(in, line);) found.push_back(QJsonDocument::fromJson(line.c_str()).object());
    return found;
}

std::vector<QJsonObject> KITDATA::calls(const std::string& kit, const std::string& name) const
{
    std::vector<QJsonObject> found = lines(kit);
    std::erase_if(found, [&](const QJsonObject& line) {
        return !line.contains("call") || (!name.empty() && line["call"].toString().toStdString() != name);
    });
    return found;
}

std::vector<std::string> KITDATA::callNames(const std::string& kit) const
{
    std::vector<std::string> names;
    for (const QJsonObject& call : calls(kit)) names.push_back(call["call"].toString().toStdString());
    return names;
}

// Looks once, so a test that expects a delay has to poll. The name must not be empty: a line
// without "waiting" reads as an empty string and would match.
bool KITDATA::waits(const std::string& kit, const std::string& name) const
{
    for (const QJsonObject& line : lines(kit))
        if (line["waiting"].toString().toStdString() == name) return true;
    return false;
}

// A file that can't be opened gives the same empty string as one without content.
std::string KITDATA::bytes(const QJsonValue& described) const
{
    QFile file((directory / "record" / described["file"].toString().toStdString()).c_str());
    return file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : std::string();
}

std::vector<PAMIMAGE> readPam(const std::string& content)
{
    std::vector<PAMIMAGE> images;
    std::istringstream in(content);
    while (in.peek() != EOF) {
        PAMIMAGE image;
        if (!readHeader(in, image) || !readSamples(in, image)) {
            ADD_FAILURE() << "image " << images.size() + 1 << " is no complete PAM";
            // Where the next image would begin is unknown after a broken one, so reading ends; the
            // complete images before it are still returned.
            break;
        }
        images.push_back(std::move(image));
    }
    return images;
}
