#include "live/signatures.h"

#include <array>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/pem.h>
#include <openssl/sha.h>

#include "base/library.h"
#include "base/text.h"

namespace torvex {
namespace {

// libcrypto, loaded by the first signature.
class Libcrypto : Library {
public:
    Libcrypto() : Library("libcrypto.so.3") {}

    static const Libcrypto& get() {
        static const Libcrypto library;
        return library;
    }

    decltype(&EVP_sha256) sha256 = find("EVP_sha256");
    decltype(&EVP_sha512) sha512 = find("EVP_sha512");
    decltype(&SHA256) digest = find("SHA256");
    decltype(&HMAC) hmac = find("HMAC");

    decltype(&BIO_new_mem_buf) reader_of = find("BIO_new_mem_buf");
    decltype(&BIO_free) free_reader = find("BIO_free");
    decltype(&PEM_read_bio_PrivateKey) read_key = find("PEM_read_bio_PrivateKey");
    decltype(&EVP_PKEY_new_raw_private_key) key_of_seed = find("EVP_PKEY_new_raw_private_key");
    decltype(&EVP_PKEY_get_raw_public_key) public_part = find("EVP_PKEY_get_raw_public_key");
    decltype(&EVP_PKEY_get_id) kind_of = find("EVP_PKEY_get_id");
    decltype(&EVP_PKEY_get_group_name) curve_of = find("EVP_PKEY_get_group_name");
    decltype(&EVP_PKEY_free) free_key = find("EVP_PKEY_free");

    decltype(&EVP_MD_CTX_new) new_context = find("EVP_MD_CTX_new");
    decltype(&EVP_MD_CTX_free) free_context = find("EVP_MD_CTX_free");
    decltype(&EVP_DigestSignInit) start_signing = find("EVP_DigestSignInit");
    decltype(&EVP_DigestSign) sign = find("EVP_DigestSign");
    decltype(&ERR_clear_error) clear_errors = find("ERR_clear_error");
};

const unsigned char* bytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

std::string hmac(const EVP_MD* digest, std::string_view key, std::string_view text) {
    const LibraryCall call;
    std::array<unsigned char, EVP_MAX_MD_SIZE> code;
    unsigned size = 0;
    // An empty key must still have an address.
    const void* secret = key.empty() ? "" : key.data();
    ensure(Libcrypto::get().hmac(digest, secret, static_cast<int>(key.size()), bytes(text), text.size(),
                                 code.data(), &size),
           "a text can always be authenticated");
    return {reinterpret_cast<const char*>(code.data()), size};
}

constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// ECDSA signatures come as two numbers of ASN.1, without leading zeros or with one before a high bit.
std::string padded_number(std::string_view& der) {
    const auto size = static_cast<unsigned char>(der[1]);
    std::string_view number = der.substr(2, size);
    der.remove_prefix(2 + size);
    while (number.size() > 32) number.remove_prefix(1);
    return std::string(32 - number.size(), '\0') + std::string(number);
}

int no_password(char*, int, int, void*) { return -1; }

using Key = std::shared_ptr<EVP_PKEY>;

Key read_pem(std::string_view pem) {
    const Libcrypto& crypto = Libcrypto::get();
    BIO* reader = crypto.reader_of(pem.data(), static_cast<int>(pem.size()));
    Key key(crypto.read_key(reader, nullptr, no_password, nullptr), crypto.free_key);
    crypto.free_reader(reader);
    return key;
}

// An Ed25519 key is its seed. The public part behind it tells whether both were copied whole.
Key read_seed(std::string_view text) {
    constexpr std::size_t half = 32;
    const Result<std::string> both = decode_base64(text);
    if (!both || both->size() != 2 * half) return nullptr;
    const Libcrypto& crypto = Libcrypto::get();
    Key key(crypto.key_of_seed(EVP_PKEY_ED25519, nullptr, bytes(*both), half), crypto.free_key);
    std::string known(half, '\0');
    std::size_t size = half;
    crypto.public_part(key.get(), reinterpret_cast<unsigned char*>(known.data()), &size);
    return both->ends_with(known) ? key : nullptr;
}

}  // namespace

bool can_sign() { return Libcrypto::get().curve_of; }

std::string sha256(std::string_view text) {
    const LibraryCall call;
    std::array<unsigned char, SHA256_DIGEST_LENGTH> digest;
    Libcrypto::get().digest(bytes(text), text.size(), digest.data());
    return {digest.begin(), digest.end()};
}
std::string hmac_sha256(std::string_view key, std::string_view text) {
    return hmac(Libcrypto::get().sha256(), key, text);
}
std::string hmac_sha512(std::string_view key, std::string_view text) {
    return hmac(Libcrypto::get().sha512(), key, text);
}

std::string base64(std::string_view bytes) {
    std::string text;
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        std::uint32_t group = 0;
        for (std::size_t k = 0; k < 3; ++k) {
            group = group << 8 | (i + k < bytes.size() ? static_cast<unsigned char>(bytes[i + k]) : 0);
        }
        for (int shift = 18; shift >= 0; shift -= 6) text += kDigits[group >> shift & 63];
    }
    for (std::size_t k = 0; k < (3 - bytes.size() % 3) % 3; ++k) text[text.size() - 1 - k] = '=';
    return text;
}

std::string base64_for_addresses(std::string_view bytes) {
    std::string text = base64(bytes);
    text.erase(text.find_last_not_of('=') + 1);
    for (char& character : text) {
        if (character == '+') character = '-';
        if (character == '/') character = '_';
    }
    return text;
}

Result<std::string> decode_base64(std::string_view text) {
    const std::size_t padding = text.size() - (text.find_last_not_of('=') + 1);
    if (text.size() % 4 != 0 || padding > 2) return refuse("the padding is wrong");
    std::string bytes;
    std::uint32_t group = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::size_t digit = i < text.size() - padding ? kDigits.find(text[i]) : 0;
        if (digit == kDigits.npos) return refuse(fill("invalid character at position {}", i));
        group = group << 6 | static_cast<std::uint32_t>(digit);
        if (i % 4 != 3) continue;
        for (int shift = 16; shift >= 0; shift -= 8) bytes += static_cast<char>(group >> shift & 255);
    }
    const std::string_view filled(bytes.data() + bytes.size() - padding, padding);
    if (filled.find_first_not_of('\0') != filled.npos) return refuse("the last character has stray bits");
    bytes.resize(bytes.size() - padding);
    return bytes;
}

Result<SigningKey> SigningKey::read(std::string_view written) {
    std::string text(written);
    if (!text.contains('\n')) {
        for (std::size_t at; (at = text.find("\\n")) != text.npos;) text.replace(at, 2, "\n");
    }
    text = trimmed(text);

    const auto refusal = [](std::string_view reason) {
        return refuse(fill("invalid EC private key: {}", reason));
    };
    const LibraryCall call;
    if (!can_sign()) return refusal("this machine has no libcrypto.so.3");
    const Libcrypto& crypto = Libcrypto::get();
    const bool is_pem = text.starts_with("-----BEGIN ");
    const Key key = is_pem ? read_pem(text) : read_seed(text);
    crypto.clear_errors();
    if (!key) {
        return refusal(is_pem
                           ? "couldn't parse PEM: it holds no private key that can be read without a password"
                           : "couldn't parse PEM: the text begins with no label, and is no Ed25519 key either");
    }
    if (crypto.kind_of(key.get()) == EVP_PKEY_ED25519) return SigningKey(key, true);

    char curve[32] = "";
    std::size_t size = 0;
    const bool is_known = crypto.curve_of(key.get(), curve, sizeof curve, &size);
    crypto.clear_errors();
    if (!is_known || std::string_view(curve, size) != "prime256v1")
        return refusal("couldn't parse SEC1 key: it is not on the curve P-256");
    return SigningKey(key, false);
}

std::string SigningKey::sign(std::string_view text) const {
    const LibraryCall call;
    const Libcrypto& crypto = Libcrypto::get();
    const std::unique_ptr<EVP_MD_CTX, decltype(crypto.free_context)> context(crypto.new_context(),
                                                                             crypto.free_context);
    std::array<unsigned char, 80> signature;
    std::size_t size = signature.size();
    const EVP_MD* digest = is_ed25519_ ? nullptr : crypto.sha256();  // the other has one of its own
    const bool is_signed = crypto.start_signing(context.get(), nullptr, digest, nullptr,
                                                static_cast<EVP_PKEY*>(key_.get())) == 1 &&
                           crypto.sign(context.get(), signature.data(), &size, bytes(text), text.size()) == 1;
    ensure(is_signed, "a key that was read can sign");

    std::string_view der(reinterpret_cast<const char*>(signature.data()), size);
    if (is_ed25519_) return std::string(der);
    der.remove_prefix(2);
    std::string first = padded_number(der);
    return first + padded_number(der);
}

}  // namespace torvex
