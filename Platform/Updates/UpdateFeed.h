#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

/// The update feed: an XML document, followed by a comment with the Ed25519 signature of all bytes before that comment.
///
///     <updates>
///       <release version="1.1.0" build="12">What is new, as plain text.</release>
///     </updates>
///     <!-- signature: BASE64 -->
namespace platform::updates {

struct Release {
    std::string version;    // for people
    std::int64_t build = 0; // the greater, the newer
    std::string notes;

    friend bool operator==(const Release&, const Release&) = default;
};

/// Why a check has failed.
class UpdateError : public std::runtime_error {
public:
    enum class Kind { download, signature, format };
    UpdateError(Kind errorKind, const std::string& text) : std::runtime_error(text), kind(errorKind) {}

    Kind kind;
};

/// The 32 bytes of a public key that is written in base64; nothing for any other text.
std::optional<std::string> decodePublicKey(std::string_view base64);

/// The feed's releases. The signature is verified before anything is parsed. Throws `UpdateError`.
std::vector<Release> readFeed(std::string_view bytes, const std::string& publicKey);

} // namespace platform::updates
