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

// A private key on the curve P-256.
class SigningKey {
public:
    // Reads a PEM text, in which line breaks may be written as \n. An encrypted key is refused: nobody is asked
    // for its password.
    static Result<SigningKey> read(std::string_view pem);

    // The signature by ECDSA over SHA-256: two numbers of 32 bytes each.
    std::string sign(std::string_view text) const;

private:
    explicit SigningKey(std::shared_ptr<void> key) : key_(std::move(key)) {}
    std::shared_ptr<void> key_;
};

}  // namespace torvex
