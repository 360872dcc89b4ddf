/*
 * Decides from the extension alone whether a file may be text, by a binary search in a sorted list
 * of extensions that stand for other formats.
 */
#include "Platform/Types/TextFiles.h"

#include <algorithm>
#include <iterator>

namespace platform {

namespace {

/// In order. Extensions that also name texts (".ps", ".pot") are left out.
constexpr std::string_view otherKinds[] = {"3gp", "7z", "a", "aac", "accdb", "ai", "aif", "aiff", "alac", "ape", "apk",
    "arj", "arw", "avi", "avif", "bin", "blend", "bmp", "bz2", "cab", "caf", "class", "cr2", "cr3", "crx", "cur", "dcm",
    "deb", "dll", "dmg", "dng", "doc", "docm", "docx", "dotx", "dwg", "dylib", "elf", "emf", "eot", "epub", "exe",
    "fla", "flac", "flv", "gif", "gz", "heic", "heif", "icns", "ico", "idml", "indd", "iso", "jar", "jp2", "jpe",
    "jpeg", "jpg", "ko", "lz", "lz4", "lzma", "m4a", "m4b", "m4p", "m4v", "mdb", "mid", "midi", "mkv", "mobi", "mov",
    "mp2", "mp3", "mp4", "mpeg", "mpg", "mpga", "msi", "nef", "numbers", "o", "odb", "odf", "odg", "odp", "ods", "odt",
    "oga", "ogg", "ogv", "opus", "orf", "otf", "ott", "pages", "pbm", "pdf", "pfb", "pkg", "png", "potx", "ppm", "pps",
    "ppsx", "ppt", "pptm", "pptx", "psb", "psd", "pst", "pyc", "qt", "ra", "rar", "rm", "rpm", "rtf", "rtfd", "rw2",
    "sit", "sitx", "sketch", "skp", "so", "sqlite", "sqlite3", "swf", "tar", "tbz", "tbz2", "tga", "tgz", "tif", "tiff",
    "ttc", "ttf", "txz", "vob", "wasm", "wav", "webm", "webp", "wma", "wmf", "wmv", "woff", "woff2", "xcf", "xls",
    "xlsb", "xlsm", "xlsx", "xz", "z", "zip", "zst"};

} // namespace

bool mayHoldText(std::string_view extension)
{
    // The search needs the list in ascending byte order, digits before letters and a prefix before
    // its longer forms: "mp4", "mpeg", "mpg". An entry out of place could be missed, and its files
    // would count as text. An empty or unlisted extension gives true, and so would "PNG", as the
    // comparison heeds case.
    return !std::binary_search(std::begin(otherKinds), std::end(otherKinds), extension);
}

} // namespace platform
