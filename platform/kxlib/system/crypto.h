#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

std::array<std::uint8_t, 16> md5(std::string_view bytes);  // compares job tickets and old passwords only
std::string md5Hex(std::string_view bytes);
std::string sha256Hex(std::string_view bytes);

// Key: PEM (RSA or EC). Signature: Base64 of a SHA-256 signature. 0 only when it holds; never for an empty key or
// signature.
int verifySignaturePEM(const std::string& key, const std::string& signature, std::string_view bytes);

// How a login's password travels. The key is published by discovery: this keeps passwords out of captures read by
// chance, no more.
std::string KXEncodePassword(const std::string& password, std::uint64_t broadcast_id);
std::optional<std::string> KXDecodePassword(std::string_view bytes, std::uint64_t broadcast_id);
