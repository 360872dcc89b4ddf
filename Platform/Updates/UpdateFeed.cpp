/*
 * Turns the bytes of a signed feed into releases. `readFeed` lets `verifiedDocument` split off the
 * signature and check it, then parses only the part that was signed. Problems in the XML, also
 * those raised here for content that doesn't fit, stay in the reader and become one `UpdateError`
 * at the end, so a feed that is partly bad yields no releases at all.
 */
#include "Platform/Updates/UpdateFeed.h"

#include "Platform/Foundation/Text.h"

#include <QXmlStreamReader>
#include <sodium.h>

namespace platform::updates {
namespace {

const unsigned char* unsignedBytes(std::string_view bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

std::optional<std::string> decodeExactly(std::string_view base64, std::size_t size)
{
    std::string bytes(size, '\0');
    std::size_t decoded = 0;
    // Input for more than `size` bytes makes the call fail, input for fewer is caught by comparing
    // `decoded`. A key of 32 bytes thus takes 44 characters, padding included. No characters are
    // ignored, so spaces around the text must be trimmed beforehand.
    const int result = ::sodium_base642bin(reinterpret_cast<unsigned char*>(bytes.data()), size, base64.data(),
        base64.size(), nullptr, &decoded, nullptr, sodium_base64_VARIANT_ORIGINAL);
    return result == 0 && decoded == size ? std::optional(bytes) : std::nullopt;
}

/// The part of the feed that its signature vouches for.
std::string_view verifiedDocument(std::string_view feed, const std::string& publicKey)
{
    constexpr std::string_view opening = "<!-- signature:";
    // The last marker counts; an earlier comment with the same words belongs to the document.
    // Without a marker `start` is `npos`, the search from there finds nothing either, and one
    // check covers both cases.
    const std::size_t start = feed.rfind(opening);
    const std::size_t end = feed.find("-->", start);
    if (end == std::string_view::npos)
        throw UpdateError(UpdateError::Kind::signature, "the feed is not signed");

    const std::string_view document = feed.substr(0, start);
    const std::string_view encoded = feed.substr(start + opening.size(), end - start - opening.size());
    const std::optional<std::string> signature = decodeExactly(trimmed(encoded), crypto_sign_BYTES);
    // The key's size is checked first because libsodium reads 32 bytes without being told a
    // length. Repeated calls of `sodium_init` give 1, so only a negative result is a failure.
    if (!signature || publicKey.size() != crypto_sign_PUBLICKEYBYTES || ::sodium_init() < 0 ||
        ::crypto_sign_verify_detached(
            unsignedBytes(*signature), unsignedBytes(document), document.size(), unsignedBytes(publicKey)) != 0)
        throw UpdateError(UpdateError::Kind::signature, "the feed's signature is not valid");
    return document;
}

Release readRelease(QXmlStreamReader& xml)
{
    const QXmlStreamAttributes attributes = xml.attributes();
    Release release{.version = attributes.value(QLatin1String("version")).toString().toStdString()};
    const std::string build = attributes.value(QLatin1String("build")).toString().toStdString();
    if (release.version.empty() || !parseNumber(build, release.build))
        xml.raiseError(QStringLiteral("a release lacks its version or its build"));
    // Also moves the reader to the release's end tag, where the loop in `readFeed` expects it.
    release.notes = trimmed(xml.readElementText(QXmlStreamReader::SkipChildElements).toStdString());
    return release;
}

} // namespace

std::optional<std::string> decodePublicKey(std::string_view base64)
{
    return decodeExactly(base64, crypto_sign_PUBLICKEYBYTES);
}

std::vector<Release> readFeed(std::string_view bytes, const std::string& publicKey)
{
    const std::string_view document = verifiedDocument(bytes, publicKey);
    QXmlStreamReader xml(QByteArray(document.data(), static_cast<qsizetype>(document.size())));
    if (xml.readNextStartElement() && xml.name() != QLatin1String("updates"))
        xml.raiseError(QStringLiteral("the document is no update feed"));
    std::vector<Release> releases;
    // The call returns false at the end of the enclosing element and after an error, so a raised
    // error ends the loop. Both branches must consume their element up to its end tag, else its
    // children would be taken for entries of the feed.
    while (xml.readNextStartElement()) {
        if (xml.name() == QLatin1String("release"))
            releases.push_back(readRelease(xml));
        else
            xml.skipCurrentElement();
    }
    if (xml.hasError())
        throw UpdateError(UpdateError::Kind::format, xml.errorString().toStdString());
    return releases;
}

} // namespace platform::updates
