#include "live/signatures.h"

#include <algorithm>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

#include "live/venue/coinbase.h"
#include "live/venue/kraken.h"
#include "live/venue/okx.h"

namespace torvex {
namespace {

std::string written(std::string_view bytes) {
    std::string digits;
    for (const unsigned char byte : bytes)
        digits += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return digits;
}

TEST(Signatures, AreThoseOfTheStandards) {
    EXPECT_EQ(written(sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(written(hmac_sha256("Jefe", "what do ya want for nothing?")),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
    EXPECT_EQ(written(hmac_sha512("Jefe", "what do ya want for nothing?")).substr(0, 32),
              "164b7a7bfcf819e2e395fbe73b56e0a3");
    EXPECT_EQ(written(hmac_sha256("", "")).substr(0, 16), "b613679a0814d9ec");
}

TEST(Signatures, ReadTheTextsThatTheyWrite) {
    for (const char* text : {"", "f", "fo", "foo", "foob", "fooba", "foobar", "\xff\xfe\xfd"}) {
        EXPECT_EQ(*decode_base64(base64(text)), text);
    }
    EXPECT_EQ(base64("fooba"), "Zm9vYmE=");
    EXPECT_EQ(base64_for_addresses("\xff\xef"), "_-8");
    for (const char* text : {"Zm9vYmE", "Zm9v!A==", "Zm9vYmF=", "=", "Zg==Zg=="})
        EXPECT_FALSE(decode_base64(text)) << text;
}

constexpr std::string_view kSec1 =
    "-----BEGIN EC PRIVATE KEY-----\n"
    "MHcCAQEEINMDMeCIylNM1MI0IrEsJP9FCyqZdu2jCK6RhgJpeAE2oAoGCCqGSM49\n"
    "AwEHoUQDQgAEsJptC47U7k23ADVRGIGtwIzqUB8uiTOzSZ+P2ivydT5ocxaowV68\n"
    "3TaWYB4Rj4aGrP0daDrmqXgDpn3qXROTmQ==\n"
    "-----END EC PRIVATE KEY-----\n";
constexpr std::string_view kPkcs8 =
    "-----BEGIN PRIVATE KEY-----\n"
    "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg0wMx4IjKU0zUwjQi\n"
    "sSwk/0ULKpl27aMIrpGGAml4ATahRANCAASwmm0LjtTuTbcANVEYga3AjOpQHy6J\n"
    "M7NJn4/aK/J1PmhzFqjBXrzdNpZgHhGPhoas/R1oOuapeAOmfepdE5OZ\n"
    "-----END PRIVATE KEY-----\n";
constexpr std::string_view kP384 =
    "-----BEGIN EC PRIVATE KEY-----\n"
    "MIGkAgEBBDAJ7WaOQncLVp8MGYlFXp67t8u7ZYRJSosuw/7GN1aC6aSBHnCOKc8c\n"
    "Ec7sHh7JyVSgBwYFK4EEACKhZANiAASI2m8aAl71310oJRND/gFlHNRMrZNXQF15\n"
    "DSnNHnoBEUhOgOg5GRp8tW706XYpPh+yLEwvHGDawrNzr5NKlipwLAzCu3zx2Muz\n"
    "2wUd0+SjK+XW8mkaFOmOiTin163rKuE=\n"
    "-----END EC PRIVATE KEY-----\n";
constexpr std::string_view kEncrypted =
    "-----BEGIN EC PRIVATE KEY-----\n"
    "Proc-Type: 4,ENCRYPTED\n"
    "DEK-Info: AES-128-CBC,43AAE24B0DBE7ACC7F2EF7E8C730537D\n"
    "\n"
    "9sk0Kmh76oZtnulVkKfb6jnOcg5aKROMyoLuWSI/VU5HAvhW+VxykWWKI+HJ+LyD\n"
    "MN1OCIzojxwWygr7VjqBSnPFGK9sZOmHyAT7wDA6GvGVRrq2r9ICrEhuDRoLDyN8\n"
    "VOJft6JstDWWHInLIUyFYHDdftHOV8XMuxorubvQ9v8=\n"
    "-----END EC PRIVATE KEY-----\n";

// By the library's own check.
bool is_signed(std::string_view text, std::string_view signature) {
    void* library = dlopen("libcrypto.so.3", RTLD_NOW);
    const auto find = [&]<class Function>(std::type_identity<Function>, const char* name) {
        return reinterpret_cast<Function*>(dlsym(library, name));
    };
    const auto number = [](std::string_view bytes) {
        std::string digits(bytes.substr(std::min(bytes.find_first_not_of('\0'), bytes.size())));
        if (digits.empty() || digits[0] < 0) digits.insert(0, 1, '\0');
        return std::string{'\x02', static_cast<char>(digits.size())} + digits;
    };
    const std::string both = number(signature.substr(0, 32)) + number(signature.substr(32)),
                      der = std::string{'\x30', static_cast<char>(both.size())} + both;
    BIO* reader = find(std::type_identity<decltype(BIO_new_mem_buf)>(), "BIO_new_mem_buf")(
        kSec1.data(), static_cast<int>(kSec1.size()));
    EVP_PKEY* key = find(std::type_identity<decltype(PEM_read_bio_PrivateKey)>(), "PEM_read_bio_PrivateKey")(
        reader, nullptr, nullptr, nullptr);
    EVP_MD_CTX* context = find(std::type_identity<decltype(EVP_MD_CTX_new)>(), "EVP_MD_CTX_new")();
    find(std::type_identity<decltype(EVP_DigestVerifyInit)>(), "EVP_DigestVerifyInit")(
        context, nullptr, find(std::type_identity<decltype(EVP_sha256)>(), "EVP_sha256")(), nullptr, key);
    const auto bytes = [](std::string_view text) {
        return reinterpret_cast<const unsigned char*>(text.data());
    };
    const int answer = find(std::type_identity<decltype(EVP_DigestVerify)>(), "EVP_DigestVerify")(
        context, bytes(der), der.size(), bytes(text), text.size());
    find(std::type_identity<decltype(EVP_MD_CTX_free)>(), "EVP_MD_CTX_free")(context);
    find(std::type_identity<decltype(EVP_PKEY_free)>(), "EVP_PKEY_free")(key);
    find(std::type_identity<decltype(BIO_free)>(), "BIO_free")(reader);
    return answer == 1;
}

TEST(SigningKey, IsReadFromEitherFormAndSigns) {
    std::string on_one_line(kSec1);
    for (std::size_t at; (at = on_one_line.find('\n')) != on_one_line.npos;) on_one_line.replace(at, 1, "\\n");
    for (const std::string& pem : {std::string(kSec1), "  " + std::string(kPkcs8), on_one_line}) {
        const Result<SigningKey> key = SigningKey::read(pem);
        ASSERT_TRUE(key) << key.error().text();
        // Some numbers are short, and have to be filled up.
        for (int i = 0; i < 300; ++i) {
            const std::string text = std::to_string(i), signature = key->sign(text);
            ASSERT_EQ(signature.size(), 64);
            ASSERT_TRUE(is_signed(text, signature)) << i;
        }
        EXPECT_FALSE(is_signed("another text", key->sign("a text")));
    }
    for (const std::string_view pem : {std::string_view("garbage"), std::string_view(""), kP384, kEncrypted}) {
        const Result<SigningKey> key = SigningKey::read(pem);
        ASSERT_FALSE(key);
        EXPECT_TRUE(key.error().text().starts_with("invalid EC private key: couldn't parse "))
            << key.error().text();
    }
}

std::string bytes_of(std::string_view digits) {
    std::string bytes;
    for (std::size_t i = 0; i < digits.size(); i += 2)
        bytes += static_cast<char>(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16));
    return bytes;
}

// The published vectors of RFC 8032.
TEST(SigningKey, SignsByEd25519) {
    struct Case {
        const char *seed, *public_part, *text, *signature;
    };
    for (
        const auto& [seed, public_part, text, signature] :
        {Case{
             "9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
             "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
             "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595b"
             "be24655141438e7a100b"},
         Case{
             "4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb",
             "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c", "72",
             "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb430"
             "2aeeb00d291612bb0c00"},
         Case{
             "c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7",
             "fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "af82",
             "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc6594a7c15e9716e"
             "d28dc027beceea1ec40a"}}) {
        const std::string both = bytes_of(seed) + bytes_of(public_part);
        const Result<SigningKey> key = SigningKey::read(base64(both) + "\n");
        ASSERT_TRUE(key) << key.error().text();
        EXPECT_EQ(key->algorithm(), std::string("EdDSA"));
        EXPECT_EQ(written(key->sign(bytes_of(text))), signature);
        for (const std::string& half : {both.substr(0, 32), both.substr(32) + both.substr(0, 32)})
            EXPECT_FALSE(SigningKey::read(base64(half)));
    }
}

// What is signed must be what is sent: the digests are made here once more, from the request as it went out.
std::string value_of(const http::Request& request, std::string_view header) {
    return std::ranges::find(request.headers, header, &http::Header::name)->value;
}

struct Post {
    http::Request last;
    http::Response answer{.status = 200, .body = "{}"};
    Outside outside() {
        return {.send = [this](http::Request request, const auto&) { return last = request, answer; },
                .wait = [](auto, const auto&) {},
                .now = [] { return std::int64_t{1'616'492'376'594}; },
                .random = [] { return std::uint64_t{7}; }};
    }
};

TEST(OkxRequests, AreSignedAsTheyAreSent) {
    Post post;
    OkxBackend okx({"key", "secret", "phrase", "cross", true}, post.outside());
    (void)okx.fetch_leverage(Symbol("A B/ü"));
    const std::string path = "/api/v5/account/leverage-info?instId=A+B%2F%C3%BC&mgnMode=cross";
    EXPECT_TRUE(post.last.url().ends_with(path)) << post.last.url();
    EXPECT_EQ(value_of(post.last, "OK-ACCESS-SIGN"),
              base64(hmac_sha256("secret", "2021-03-23T09:39:36.594ZGET" + path)));
    EXPECT_EQ(value_of(post.last, "x-simulated-trading"), "1");
}

// Else a clock that is slow or fast would have orders dropped, or believed to be dropped.
TEST(OkxRequests, GoByTheClockOfTheVenue) {
    Post post;
    OkxBackend okx({"key", "secret", "phrase"}, post.outside());
    post.answer.headers = {{"Date", "Tue, 23 Mar 2021 10:00:00 GMT"}};
    post.answer.body = R"({"code": "0", "data": []})";
    for (const char* time : {"2021-03-23T09:39:36.594Z", "2021-03-23T10:00:00.000Z"}) {
        (void)okx.fetch_leverage(Symbol("A"));
        EXPECT_EQ(value_of(post.last, "OK-ACCESS-TIMESTAMP"), time);
    }
}

TEST(KrakenRequests, AreSignedAsTheyAreSent) {
    Post post;
    KrakenBackend kraken(*KrakenAccess::read("key", " c2VjcmV0\n"), "USD", post.outside());
    for (int i = 0; i < 3; ++i) {
        (void)kraken.cancel({.venue_id = "O/1"});
        const std::string nonce = std::to_string(1'616'492'376'594 + i),
                          body = "nonce=" + nonce + "&txid=O%2F1";
        EXPECT_EQ(post.last.body, body);
        EXPECT_EQ(value_of(post.last, "API-Sign"),
                  base64(hmac_sha512("secret", "/0/private/CancelOrder" + sha256(nonce + body))));
    }
}

TEST(CoinbaseRequests, CarryATokenThatTheirKeyHasSigned) {
    const std::string seed = bytes_of("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60"),
                      public_part =
                          bytes_of("d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    const CoinbaseAccess access = *CoinbaseAccess::read("name\n", base64(seed + public_part));
    Post post;
    (void)CoinbaseBackend(access, "USD", post.outside()).cancel({.venue_id = "1"});
    const std::string token = value_of(post.last, "Authorization");
    const std::size_t end = token.rfind('.'), begin = std::string_view("Bearer ").size();
    const std::string header = base64_for_addresses(R"({"alg":"EdDSA","kid":"name","nonce":"7","typ":"JWT"})");
    EXPECT_TRUE(token.starts_with("Bearer " + header + ".")) << token;
    EXPECT_EQ(token.substr(end + 1), base64_for_addresses(access.key.sign(token.substr(begin, end - begin))));
}

TEST(Grid, KeepsToLotsAndTicks) {
    EXPECT_EQ(decimals_of("0.00010000"), 4);
    EXPECT_EQ(decimals_of("1e-5"), 5);
    EXPECT_EQ(decimals_of("10.0"), 0);
    const InstrumentGrid grid{.lot_step = 0.1,
                              .min_size = 1,
                              .tick = 0.5,
                              .contract_value = 0.01,
                              .lot_decimals = 1,
                              .tick_decimals = 1};
    EXPECT_EQ(grid.size_text(grid.lots(0.3 * 0.01)), "0.3");  // 2.9999999999999996 lots
    EXPECT_EQ(grid.size_text(grid.lots(0.0255)), "2.5");
    EXPECT_EQ(grid.price_text(grid.on_tick(100.25)), "100.5");
    EXPECT_TRUE(grid.is_too_small(0.009, 100));
    EXPECT_FALSE(parse_num(Json("inf")));
    EXPECT_FALSE(parse_num(Json(" 1")));
    EXPECT_EQ(parse_num(Json("1e-3")), 0.001);
}

}  // namespace
}  // namespace torvex
