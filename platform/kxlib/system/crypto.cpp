/*
 * Wraps OpenSSL to hash bytes, check a signature against a PEM key, and carry a password in
 * encrypted form. The hashes and the password key come from one digest helper. Encoding and
 * decoding must be given the same broadcast id, because each derives the key from it again, and
 * they share one layout: nonce, text, tag.
 */
#include "kxlib/system/crypto.h"

#include <algorithm>
#include <memory>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <vector>

static std::vector<std::uint8_t> digest(const EVP_MD* kind, std::string_view bytes)
{
    // Sized for the longest digest OpenSSL has, then cut to what was written: 32 bytes for
    // SHA-256, 16 for MD5.
    std::vector<std::uint8_t> result(EVP_MAX_MD_SIZE);
    unsigned size = 0;
    EVP_Digest(bytes.data(), bytes.size(), result.data(), &size, kind, nullptr);
    result.resize(size);
    return result;
}

template <class Bytes> static std::string hex(const Bytes& bytes)
{
    std::string text;
    for (const std::uint8_t byte : bytes) {
        // The high half comes first, and a small byte keeps its leading zero: 10 becomes 0a.
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

std::array<std::uint8_t, 16> md5(std::string_view bytes)
{
    std::array<std::uint8_t, 16> result{};
    const auto made = digest(EVP_md5(), bytes);
    std::copy_n(made.begin(), std::min(made.size(), result.size()), result.begin());
    return result;
}

std::string md5Hex(std::string_view bytes) { return hex(md5(bytes)); }
std::string sha256Hex(std::string_view bytes) { return hex(digest(EVP_sha256(), bytes)); }

int verifySignaturePEM(const std::string& key, const std::string& signature, std::string_view bytes)
{
    if (key.empty() || signature.empty()) return -1;
    const std::unique_ptr<BIO, int (*)(BIO*)> text(BIO_new_mem_buf(key.data(), static_cast<int>(key.size())), BIO_free);
    const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> parsed(
        text ? PEM_read_bio_PUBKEY(text.get(), nullptr, nullptr, nullptr) : nullptr, EVP_PKEY_free);
    if (!parsed) return -1;
    // EVP_DecodeBlock accepts no line breaks within the text, so blanks and control characters are
    // dropped first.
    std::string base64;
    for (const char c : signature)
        if (static_cast<unsigned char>(c) > ' ') base64 += c;
    std::vector<std::uint8_t> raw(base64.size());
    int size = EVP_DecodeBlock(raw.data(), reinterpret_cast<const unsigned char*>(base64.data()),
                               static_cast<int>(base64.size()));
    if (size <= 0) return -1;
    // The decoder counts padding as zero bytes. A signature of 256 bytes has 344 characters, the
    // last two of them =: 258 bytes are reported and 2 are taken off.
    for (std::size_t i = base64.size(); i > 0 && base64[i - 1] == '='; --i) --size;
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return EVP_DigestVerifyInit(check.get(), nullptr, EVP_sha256(), nullptr, parsed.get()) == 1 &&
                   EVP_DigestVerify(check.get(), raw.data(), static_cast<std::size_t>(size),
                                    reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()) == 1
               ? 0
               : -1;
}

// 12 random bytes, the text under AES-256-GCM, its tag of 16 bytes.
constexpr std::size_t nonce_size = 12, tag_size = 16;

static std::vector<std::uint8_t> passwordKey(std::uint64_t broadcast_id)
{
    char bytes[8];
    // Highest byte first whatever the machine's own order, so both ends hash the same bytes: id
    // 258 gives six zeros, then 1 and 2.
    for (int i = 7; i >= 0; --i, broadcast_id >>= 8) bytes[i] = static_cast<char>(broadcast_id);
    return digest(EVP_sha256(), {bytes, sizeof bytes});
}

using CIPHER = std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)>;

std::string KXEncodePassword(const std::string& password, std::uint64_t broadcast_id)
{
    const auto key = passwordKey(broadcast_id);
    // GCM doesn't lengthen the text: a password of 8 characters gives 36 bytes, with the nonce at
    // 0, the text at 12 and the tag at 20.
    std::string result(nonce_size + password.size() + tag_size, '\0');
    auto* const out = reinterpret_cast<unsigned char*>(result.data());
    int size = 0;
    const CIPHER cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // The key is the same for each password under one id, so the nonce has to differ each time.
    RAND_bytes(out, nonce_size);
    EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), out);
    EVP_EncryptUpdate(cipher.get(), out + nonce_size, &size, reinterpret_cast<const unsigned char*>(password.data()),
                      static_cast<int>(password.size()));
    EVP_EncryptFinal_ex(cipher.get(), out + nonce_size + password.size(), &size);
    // The tag exists only after EVP_EncryptFinal_ex.
    EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tag_size, out + nonce_size + password.size());
    return result;
}

std::optional<std::string> KXDecodePassword(std::string_view bytes, std::uint64_t broadcast_id)
{
    // Exactly 28 bytes are valid and hold an empty password.
    if (bytes.size() < nonce_size + tag_size || bytes.size() > 65536) return std::nullopt;
    const auto key = passwordKey(broadcast_id);
    std::string password(bytes.size() - nonce_size - tag_size, '\0');
    std::string tag(bytes.substr(bytes.size() - tag_size));
    const auto* const in = reinterpret_cast<const unsigned char*>(bytes.data());
    unsigned char end[16];
    int size = 0;
    const CIPHER cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    // The text is written before the tag is compared in EVP_DecryptFinal_ex, so nothing of it may
    // be handed out until that last step has returned 1.
    const bool right = EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), in) == 1 &&
                       EVP_DecryptUpdate(cipher.get(), reinterpret_cast<unsigned char*>(password.data()), &size,
                                         in + nonce_size, static_cast<int>(password.size())) == 1 &&
                       EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tag_size, tag.data()) == 1 &&
                       EVP_DecryptFinal_ex(cipher.get(), end, &size) == 1;
    return right ? std::optional(std::move(password)) : std::nullopt;
}
