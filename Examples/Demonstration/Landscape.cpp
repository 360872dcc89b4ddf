/*
 * Computes a small picture pixel by pixel and encodes it as a PNG without an image library.
 * `colourAt` gives each pixel's colour from formulas alone, so the same arguments give the same
 * picture. The rows go uncompressed into a zlib stream, whose checksum is kept along the way, and
 * `chunk` frames each part with its length and CRC.
 */
#include "Examples/Demonstration/Landscape.h"

#include <array>
#include <cmath>
#include <cstdint>

namespace demonstration {
namespace {

constexpr int width = 420;
constexpr int height = 280;

using Colour = std::array<double, 3>;

Colour mixed(const Colour& a, const Colour& b, double share)
{
    return {std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share), std::lerp(a[2], b[2], share)};
}

/// `x` and `y` run from 0 to 1.
Colour colourAt(double x, double y, int number, double dusk)
{
    const Colour horizon = mixed({222, 238, 248}, {252, 190, 120}, dusk);
    // From the nearest ridge to the farthest, since the first hit hides the others. Ridge 3 starts
    // around y = 0.86 in full ground colour; ridge 0, around 0.5, is 60% horizon.
    for (int ridge = 3; ridge >= 0; --ridge) {
        const double phase = number * 1.7 + ridge * 2.3;
        if (y > 0.5 + 0.12 * ridge + 0.07 * std::sin(5 * x + phase) + 0.02 * std::sin(14 * x + 2 * phase))
            return mixed(horizon, mixed({34, 96, 62}, {44, 40, 72}, dusk), 0.4 + 0.2 * ridge);
    }
    // The factor 1.5 is width over height (420 / 280), which keeps the disc round.
    if (std::hypot(1.5 * (x - 0.5 - 0.3 * std::sin(number)), y - 0.2 - 0.2 * dusk) < 0.07)
        return {255, 246, 214};
    return mixed(mixed({70, 140, 220}, {84, 70, 140}, dusk), horizon, std::min(1.0, 1.7 * y));
}

std::string bigEndian(std::uint32_t number)
{
    return {static_cast<char>(number >> 24), static_cast<char>(number >> 16), static_cast<char>(number >> 8),
        static_cast<char>(number)};
}

std::string chunk(const std::string& type, const std::string& data)
{
    // The CRC covers type and data, but not the length.
    std::uint32_t crc = ~0u;
    for (const unsigned char byte : type + data) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return bigEndian(static_cast<std::uint32_t>(data.size())) + type + data + bigEndian(~crc);
}

} // namespace

std::string landscape(int number, double dusk)
{
    // A zlib stream with one uncompressed block for each row, and its Adler-32 sum.
    std::string stream = "\x78\x01";
    std::uint32_t sum = 1;
    std::uint32_t sumOfSums = 0;
    for (int y = 0; y < height; ++y) {
        std::string row(1, '\0'); // no filter
        for (int x = 0; x < width; ++x) {
            for (const double part : colourAt(1.0 * x / width, 1.0 * y / height, number, dusk))
                row += static_cast<char>(static_cast<int>(part));
        }
        const std::size_t size = row.size();
        // The last-block flag, then the length and its complement, low byte first. A row has 1 + 3
        // * 420 = 1261 bytes, so these are ED 04 12 FB; a stored block holds at most 65535.
        for (const std::size_t byte : {std::size_t{y == height - 1}, size, size >> 8, ~size, ~size >> 8})
            stream += static_cast<char>(byte);
        stream += row;
        for (const unsigned char byte : row) {
            sum = (sum + byte) % 65521;
            sumOfSums = (sumOfSums + sum) % 65521;
        }
    }
    const std::string header = bigEndian(width) + bigEndian(height) + std::string{8, 2, 0, 0, 0}; // 8-bit RGB
    return "\x89PNG\r\n\x1a\n" + chunk("IHDR", header) + chunk("IDAT", stream + bigEndian(sumOfSums << 16 | sum)) +
           chunk("IEND", "");
}

} // namespace demonstration
