/*
 * Opens ICC profiles from memory or disk with Little CMS and reports their colour space, channels,
 * inks, description and header. A path is read into memory first, so both ways end in the
 * openProfile that takes bytes, which checks them before lcms parses them and returns a shared
 * PROFILE. Names go through pathOf and iccPath, where an empty result means the name was refused.
 * Questions about a file's colour space alone go through ICCColourspaceFromFile, which shares a
 * map of earlier answers between threads under a mutex.
 */
#include "kxlib/colour/icc.h"

#include "kxlib/colour/profile.h"
#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/system/crypto.h"
#include "kxlib/system/start.h"

#include <QString>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <lcms2.h>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr std::size_t largestProfile = std::size_t{16} << 20;
// Matches no signature that numActualsChannelsFromIccColourspace knows, so an unreadable profile
// counts as 0 channels without a separate check.
constexpr unsigned unreadable = 0xFFFFFFFF;

// The text is passed as an argument and not as the format, so a percent sign in it is printed as
// it is.
void logLcms(cmsContext, cmsUInt32Number, const char* text) { KXLOG(LOG_LEVEL_WARNING, "%s", text); }

// A name lies below "lib/icc"; a path is absolute or begins with that folder.
std::string pathOf(const std::string& profile)
{
    // Absolute paths skip the checks of iccPath. After the prefix is cut they apply again:
    // "lib/icc//x" leaves "/x", which is refused.
    if (profile.starts_with('/')) return profile;
    return iccPath(profile.starts_with("lib/icc/") ? profile.substr(8) : profile);
}

std::string describe(const PROFILE& profile)
{
    wchar_t text[1024] = {};
    // The size is in bytes and one wchar_t short of the array, so the last element stays zero and
    // ends the text even when a description is cut.
    cmsGetProfileInfo(profile.handle, cmsInfoDescription, "en", "US", text, sizeof text - sizeof *text);
    return QString::fromWCharArray(text).toStdString();
}

// Takes over an open handle, which PROFILE closes. The handle must not be null, because its header
// fields are read at once.
PROFILEPOINTER describedProfile(cmsHPROFILE handle, std::string digest)
{
    const auto profile = std::make_shared<PROFILE>(handle);
    profile->colourspace = cmsGetColorSpace(handle);
    profile->connection = cmsGetPCS(handle);
    profile->device_class = cmsGetDeviceClass(handle);
    profile->digest = std::move(digest);
    return profile;
}

// True for the signatures that state their number of inks, in either spelling. Plain CMYK has four
// channels but gives false, while 4CLR gives true.
bool isNclr(unsigned signature)
{
    return numActualsChannelsFromIccColourspace(signature) &&
           ((signature & 0xFFFFFF) == 0x434C52 || signature >> 8 == 0x4D4348);
}

}  // namespace

cmsContext lcmsContext()
{
    // Made once, on first use, and kept until the process ends. The error handler belongs to this
    // context, so calls that use another context don't reach the log through it.
    static const cmsContext context = [] {
        const cmsContext made = cmsCreateContext(nullptr, nullptr);
        cmsSetLogErrorHandlerTHR(made, logLcms);
        return made;
    }();
    return context;
}

PROFILE::~PROFILE() { cmsCloseProfile(handle); }

PROFILEPOINTER openProfile(std::span<const std::uint8_t> bytes)
{
    // 132 bytes are the 128 of the header and the 4 of the tag count. The size is tested first, so
    // the comparison at offset 36 stays inside the bytes.
    if (bytes.size() < 132 || bytes.size() > largestProfile || std::memcmp(bytes.data() + 36, "acsp", 4) != 0)
        return nullptr;
    // lcms copies the block when it opens it for reading, so the caller's bytes need not outlive
    // the profile.
    const cmsHPROFILE handle =
        cmsOpenProfileFromMemTHR(lcmsContext(), bytes.data(), static_cast<cmsUInt32Number>(bytes.size()));
    if (!handle) return nullptr;
    return describedProfile(handle, sha256Hex({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

PROFILEPOINTER openProfile(const std::string& path)
{
    // With O_NONBLOCK the open returns at once even for a FIFO that nobody writes to; the S_ISREG
    // test below then turns it away.
    const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open ICC profile %s: %s", path.c_str(), std::strerror(errno));
        return nullptr;
    }
    struct stat status {};
    std::vector<std::uint8_t> bytes;
    if (fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) &&
        status.st_size <= static_cast<off_t>(largestProfile)) {
        bytes.resize(static_cast<std::size_t>(status.st_size));
        std::size_t have = 0;
        // A read may return less than asked, so it goes on until the size from fstat is reached,
        // or until end of file or an error. The vector is then cut to what arrived, so no zero
        // padding is parsed as profile data.
        for (ssize_t got;
             have < bytes.size() && (got = read(file.get(), bytes.data() + have, bytes.size() - have)) > 0;)
            have += static_cast<std::size_t>(got);
        bytes.resize(have);
    }
    // A file that is too large or not regular leaves the vector empty, which fails the length
    // test, so such files and malformed ones share one message.
    auto profile = openProfile(bytes);
    if (!profile) KXLOG(LOG_LEVEL_ERROR, "%s is no ICC profile of up to 16 MiB", path.c_str());
    return profile;
}

std::string defaultMatchProfile()
{
    const SERVERVARIABLES& all = *KXGetVariables();
    // The / of std::filesystem drops what stands before an absolute part, so an absolute
    // match_profile is used as it is.
    return std::filesystem::path(all.root) / all.icc_match_dir / all.match_profile;
}

PROFILEPOINTER srgbProfile()
{
    // The digest is a fixed text, as there are no file bytes to hash; no hexadecimal digest can
    // equal it.
    static const PROFILEPOINTER profile = describedProfile(cmsCreate_sRGBProfileTHR(lcmsContext()), "sRGB");
    return profile;
}

PROFILEPOINTER labProfile()
{
    static const PROFILEPOINTER profile = describedProfile(cmsCreateLab4ProfileTHR(lcmsContext(), nullptr), "L*a*b*");
    return profile;
}

std::string iccPath(const std::string& name)
{
    if (name.empty() || name.front() == '/') return {};
    // The cast keeps the bytes of UTF-8 letters, which are negative where char is signed, from
    // counting as control characters. Refusing zero bytes also means that c_str() later shows the
    // whole name.
    for (const char c : name)
        if (static_cast<unsigned char>(c) < 32 || c == 127) return {};
    // Looks at whole segments between slashes, so "a..b/c.icc" passes and "a/.." does not. After
    // the last segment begin is size + 1, which ends the loop.
    for (std::size_t begin = 0; begin <= name.size();) {
        const std::size_t end = std::min(name.find('/', begin), name.size());
        if (name.compare(begin, end - begin, "..") == 0) return {};
        begin = end + 1;
    }
    const std::string& root = KXGetVariables()->root;
    return (root.empty() ? root : root + '/') + "lib/icc/" + name;
}

std::optional<ICCPROFILEINFO> GetICCProfileInfoFromFile(const std::string& name)
{
    const std::string path = pathOf(name);
    const auto profile = path.empty() ? nullptr : openProfile(path);
    if (!profile) return std::nullopt;
    ICCPROFILEINFO info{.name = name,
                        .description = describe(*profile),
                        .device_class = profile->device_class,
                        .colourspace = profile->colourspace,
                        .output_colourspace = profile->connection};
    // The list belongs to the profile and must not be freed here. A profile without the tag gives
    // null, and the loop then adds no inks.
    const auto* inks = static_cast<const cmsNAMEDCOLORLIST*>(cmsReadTag(profile->handle, cmsSigColorantTableTag));
    for (cmsUInt32Number i = 0; inks && i < cmsNamedColorCount(inks); ++i) {
        // lcms copies the name without asking for the buffer's size; its names hold at most 256
        // characters with the final zero.
        char text[256] = {};
        cmsUInt16Number encoded[3] = {};
        cmsNamedColorInfo(inks, i, text, nullptr, nullptr, encoded, nullptr);
        cmsCIELab lab{};
        if (profile->connection == cmsSigXYZData) {
            cmsCIEXYZ xyz{};
            cmsXYZEncoded2Float(&xyz, encoded);
            // The null white point stands for D50, the white of the ICC connection space.
            cmsXYZ2Lab(nullptr, &lab, &xyz);
        } else {
            cmsLabEncoded2FloatV2(&lab, encoded);  // the tag keeps the older encoding in every version
        }
        info.colorants.push_back({.name = text, .flags = COLOUR_LAB, .L = lab.L, .a = lab.a, .b = lab.b});
    }
    return info;
}

// What a file said when its size and time were those.
unsigned ICCColourspaceFromFile(const std::string& path)
{
    struct KNOWN {
        off_t size;
        timespec time;
        unsigned colourspace;
    };
    static std::mutex mutex;
    static std::map<std::string, KNOWN> files;
    struct stat now {};
    // The size and time are taken before the file is read. If it changes in between, the stored
    // stamp is the older one and the next call reads again. A file that stat cannot find is not
    // remembered.
    if (path.empty() || stat(path.c_str(), &now) != 0) return unreadable;
    {
        const std::lock_guard lock(mutex);
        const auto found = files.find(path);
        if (found != files.end() && found->second.size == now.st_size &&
            found->second.time.tv_sec == now.st_mtim.tv_sec && found->second.time.tv_nsec == now.st_mtim.tv_nsec)
            return found->second.colourspace;
    }
    // Read without the lock, so a slow file doesn't hold up other threads. Two threads may read
    // the same file at once; the later one just stores its answer again.
    const auto profile = openProfile(path);
    const unsigned colourspace = profile ? profile->colourspace : unreadable;
    const std::lock_guard lock(mutex);
    // Scratch files bring new paths all the time, so the map is emptied at 1000 entries to bound
    // its size. Failures to open are stored too, until size or time changes.
    if (files.size() >= 1000) files.clear();
    files[path] = {now.st_size, now.st_mtim, colourspace};
    return colourspace;
}

unsigned ICCColourspaceMembased(std::span<const std::uint8_t> bytes)
{
    const auto profile = openProfile(bytes);
    return profile ? profile->colourspace : unreadable;
}

unsigned numChannelsICCProfile(const std::string& profile)
{
    return numActualsChannelsFromIccColourspace(ICCColourspaceFromFile(pathOf(profile)));
}

bool isMulticolourICCProfile(const std::string& profile)
{
    const unsigned signature = ICCColourspaceFromFile(pathOf(profile));
    return numActualsChannelsFromIccColourspace(signature) > 4 || isNclr(signature);
}

unsigned numActualsChannelsFromIccColourspace(unsigned signature)
{
    switch (signature) {
    case cmsSigGrayData: return 1;
    case cmsSigRgbData:
    case cmsSigLabData: return 3;
    case cmsSigCmykData: return 4;
    }
    // MCHn, nCLR
    const unsigned digit = signature >> 8 == 0x4D4348           ? signature & 255
                           : (signature & 0xFFFFFF) == 0x434C52 ? signature >> 24
                                                                : 0;
    if (digit >= '1' && digit <= '9') return digit - '0';
    return digit >= 'A' && digit <= 'G' ? digit - 'A' + 10 : 0;
}

unsigned nclrSignature(unsigned channels)
{
    if (channels < 1 || channels > 16) return 0xFFFFFFFF;
    // For 12 channels the character is 'A' + 2, so the result spells "CCLR".
    return (channels < 10 ? '0' + channels : 'A' + channels - 10) << 24 | 0x434C52;
}

bool ICCProfileCompatibleWithColourspaceMembased(std::span<const std::uint8_t> bytes, SERVER_COLOURSPACE space)
{
    const auto profile = openProfile(bytes);
    if (!profile) return false;
    const unsigned signature = profile->colourspace, channels = numActualsChannelsFromIccColourspace(signature);
    switch (space) {
    case CS_BLACK:
    case CS_GREY: return signature == cmsSigGrayData;
    case CS_RGB:
    case CS_RGB_SEPARATIONS: return signature == cmsSigRgbData;
    case CS_CMYK:
    case CS_SIX_COLOUR:
    case CS_CMYK_AND_CMYK: return signature == cmsSigCmykData;
    // Both spellings fit: MCH6 and 6CLR each have six channels.
    case CS_HEXACHROME: return isNclr(signature) && channels == 6;
    case CS_CMYKRGB: return isNclr(signature) && channels == 7;
    case CS_LAB: return signature == cmsSigLabData;
    case CS_SEPARATIONS: return signature == cmsSigCmykData || isNclr(signature);
    case CS_NCOLOUR:
    case CS_CMYKNCOLOUR: return isNclr(signature);
    default: return false;
    }
}

std::optional<std::array<std::uint8_t, 128>> ICCReadHeaderFromProfileMembased(std::span<const std::uint8_t> profile)
{
    if (!openProfile(profile)) return std::nullopt;
    std::array<std::uint8_t, 128> header;
    // An opened profile has at least 132 bytes, so the 128 copied here exist.
    std::memcpy(header.data(), profile.data(), header.size());
    return header;
}

std::string iccDescription(std::span<const std::uint8_t> bytes)
{
    const auto profile = openProfile(bytes);
    return profile ? describe(*profile) : std::string();
}

std::string ICCSaveScractchFileProfileMembased(std::span<const std::uint8_t> profile)
{
    if (!openProfile(profile)) return {};
    // An absolute path: relative ones count from the directory of profiles.
    const auto base = std::filesystem::absolute(KXGetVariables()->print_dir) / "profile";
    const std::string path = GetScratchFile(base, ".icc");
    if (path.empty()) return {};
    KXFILE file = KX_fopen(path, "wb");
    if (file) std::fwrite(profile.data(), 1, profile.size(), file.get());
    if (KX_fclose(file) == 0) return path;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write ICC profile %s: %s", path.c_str(), std::strerror(errno));
    // A file that failed to close properly is removed, so no partial profile stays behind.
    unlink(path.c_str());
    return {};
}

SCRATCHPROFILE::~SCRATCHPROFILE()
{
    // Copying is deleted, so one object alone removes the file. A reader that already has it open
    // can go on reading.
    if (!path.empty()) unlink(path.c_str());
}
