/*
 * Makes signed update feeds in memory: a fresh Ed25519 key pair signs a document's exact bytes,
 * and the signature is appended as a trailing XML comment.
 */
#pragma once

#include <sodium.h>

#include <string>

/// A publisher with a key of its own.
class Publisher {
public:
    Publisher()
    {
        // sodium_init returns 1 once the library is set up, so a second publisher in the same
        // process still gets its keys.
        if (::sodium_init() >= 0)
            ::crypto_sign_keypair(publicKey_, secretKey_);
    }

    std::string publicKey() const { return {std::begin(publicKey_), std::end(publicKey_)}; }

    std::string sign(const std::string& document) const
    {
        unsigned char signature[crypto_sign_BYTES];
        ::crypto_sign_detached(
            signature, nullptr, reinterpret_cast<const unsigned char*>(document.data()), document.size(), secretKey_);
        // 64 signature bytes make 88 characters, and the length macro adds one for the terminating
        // zero.
        char base64[sodium_base64_ENCODED_LEN(sizeof signature, sodium_base64_VARIANT_ORIGINAL)];
        ::sodium_bin2base64(base64, sizeof base64, signature, sizeof signature, sodium_base64_VARIANT_ORIGINAL);
        return document + "<!-- signature: " + base64 + " -->\n";
    }

private:
    unsigned char publicKey_[crypto_sign_PUBLICKEYBYTES];
    unsigned char secretKey_[crypto_sign_SECRETKEYBYTES];
};

inline const std::string twoReleases = R"(<updates>
  <release version="9.1.0" build="900">Faster &amp; smaller.</release>
  <release version="0.9.0" build="0"/>
</updates>
)";
