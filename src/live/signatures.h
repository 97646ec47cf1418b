// What venues want to see before they trust a request: digests, signatures, and the texts that carry them.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"

namespace torvex {

// Whether the machine has the library that signs. Nothing here works without it.
bool can_sign();

// Bytes, as strings.
std::string sha256(std::string_view text);
std::string hmac_sha256(std::string_view key, std::string_view text);
std::string hmac_sha512(std::string_view key, std::string_view text);

std::string base64(std::string_view bytes);
std::string base64_for_addresses(std::string_view bytes);  // without padding
Result<std::string> decode_base64(std::string_view text);  // refuses missing padding and stray bits

// A private key that signs tokens: one of Ed25519, or one on the curve P-256.
class SigningKey {
public:
    // Reads a PEM text, in which line breaks may be written as \n, or the base64 of an Ed25519 key's seed and public part.
    // An encrypted key is refused: nobody is asked for its password.
    static Result<SigningKey> read(std::string_view text);

    // What tokens call its signatures.
    const char* algorithm() const { return is_ed25519_ ? "EdDSA" : "ES256"; }

    // 64 bytes. On the curve P-256 they are the two numbers of ECDSA over SHA-256.
    std::string sign(std::string_view text) const;

private:
    SigningKey(std::shared_ptr<void> key, bool is_ed25519) : key_(std::move(key)), is_ed25519_(is_ed25519) {}
    std::shared_ptr<void> key_;
    bool is_ed25519_;
};

}  // namespace torvex
