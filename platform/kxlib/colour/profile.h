#pragma once
// lcms2 for this library's own files: opened profiles, and conversions of single colours that no table rounds.

#include "kxlib/colour/transform.h"

#include <cstdint>
#include <lcms2.h>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

cmsContext lcmsContext();  // logs what lcms2 complains of

struct PROFILE {
    explicit PROFILE(cmsHPROFILE opened) : handle(opened) {}
    PROFILE(const PROFILE&) = delete;
    ~PROFILE();
    const cmsHPROFILE handle;
    unsigned colourspace = 0, connection = 0, device_class = 0;  // ICC signatures
    std::string digest;                                          // of its bytes
};
using PROFILEPOINTER = std::shared_ptr<const PROFILE>;
PROFILEPOINTER openProfile(std::span<const std::uint8_t> bytes);  // null when it is none, or larger than 16 MiB
PROFILEPOINTER openProfile(const std::string& path);              // logs its failure
PROFILEPOINTER srgbProfile();
PROFILEPOINTER labProfile();  // L*a*b* itself, in the 16-bit codes of version 4

std::optional<cmsCIELab> paperOf(const PROFILE&);  // how it looks, measured; empty after logging

// What a request describes, colour by colour and with 16 bits, whatever its own depth. Any thread may use it.
class EXACTTRANSFORM {
public:
    // Null after logging. lcms2 links the profiles when the first colour is asked for.
    static std::unique_ptr<EXACTTRANSFORM> make(const CMSREQUEST&);
    static std::unique_ptr<EXACTTRANSFORM> make(const CMSREQUEST&, PROFILEPOINTER source, PROFILEPOINTER destination);
    ~EXACTTRANSFORM();
    // planes; -1: lcms2 can't link the profiles
    int convert(const std::uint16_t* from, std::uint16_t* to, unsigned pixels) const;

    unsigned inputs() const { return inputs_; }
    unsigned outputs() const { return outputs_; }
    const PROFILEPOINTER& source() const { return source_; }
    const PROFILEPOINTER& destination() const { return destination_; }
    bool isIdentity() const;     // the same profile on both sides, and no wish that changes colours
    unsigned ownPoints() const;  // of the source profile's table; 0: it has none
    std::string key() const;     // says all that the answers depend on

private:
    struct LINKS {
        ~LINKS();
        cmsHTRANSFORM whole = nullptr, to_lab = nullptr, from_lab = nullptr, black = nullptr;
        bool usable = false;
        std::vector<std::uint16_t> black_tones;  // of black ink alone for each of 256 tints, where `black` is null
        std::vector<std::uint16_t> white_from;   // set when white is mapped
        std::vector<std::uint16_t> white_to;     // empty for a device link
    };
    EXACTTRANSFORM() = default;
    void link() const;
    void linkBlack(cmsUInt32Number flags) const;
    bool isNearlyWhite(const std::uint16_t* answer) const;
    void convertBlack(std::uint16_t tint, std::uint16_t* answer) const;
    void run(const std::uint16_t* from, std::uint16_t* to, unsigned pixels) const;  // pixels, not planes

    CMSREQUEST request_;
    PROFILEPOINTER source_, destination_;  // a device link is the source alone
    unsigned inputs_ = 0, outputs_ = 0;
    bool tweaked_ = false, map_white_ = false;
    mutable std::once_flag once_;
    mutable LINKS links_;
};
