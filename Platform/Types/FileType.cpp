/*
 * Decides whether a file is user content by a binary search for its extension in a fixed, sorted
 * table.
 */
#include "Platform/Types/FileType.h"

#include <algorithm>

namespace platform {
namespace {

// In byte order, digits before letters: m2ts and m4a come before markdown. A new entry goes to its
// sorted place, in lower case and without the dot. The entries epub, key, numbers, pages and
// playground also stand in the table of FolderType, which covers folders.
constexpr std::string_view contentExtensions[] = {"3g2", "3gp", "3mf", "aac", "adoc", "afdesign", "afphoto", "afpub",
    "ai", "aif", "aifc", "aiff", "amr", "applescript", "arw", "au", "avi", "avif", "bash", "bib", "blend", "bmp", "c",
    "caf", "cc", "command", "cpp", "cr2", "cr3", "cs", "css", "csv", "cxx", "dae", "djvu", "dng", "doc", "docm", "docx",
    "dot", "dotx", "drawio", "dwg", "dxf", "eml", "eps", "epub", "exr", "fdx", "fig", "flac", "flv", "fountain", "gif",
    "go", "gpx", "graffle", "h", "hdr", "heic", "heif", "hh", "hpp", "hs", "htm", "html", "icns", "ico", "ics", "idml",
    "indd", "ipynb", "java", "jl", "jp2", "jpeg", "jpg", "js", "json", "jsx", "key", "kml", "kt", "less", "lua", "m",
    "m2ts", "m4a", "m4b", "m4r", "m4v", "markdown", "md", "mid", "midi", "mindnode", "mjs", "mkv", "mm", "mobi", "mov",
    "mp3", "mp4", "mpeg", "mpg", "mts", "musicxml", "nef", "numbers", "obj", "odf", "odg", "odp", "ods", "odt", "oga",
    "ogg", "ogv", "opus", "orf", "org", "ott", "pages", "pdf", "pef", "php", "pl", "playground", "png", "pot", "potx",
    "pps", "ppsx", "ppt", "pptm", "pptx", "ps", "psb", "psd", "py", "r", "raf", "rb", "rs", "rst", "rtf", "rw2",
    "scala", "scss", "sh", "sib", "sketch", "skp", "sql", "srt", "srw", "step", "stl", "storyboard", "stp", "svg",
    "swift", "tex", "text", "tga", "tif", "tiff", "ts", "tsv", "tsx", "txt", "usd", "usdz", "vcf", "vob", "vtt", "vue",
    "wav", "webm", "webp", "wma", "wmv", "xcf", "xhtml", "xib", "xls", "xlsm", "xlsx", "xlt", "xltx", "xml", "xps",
    "yaml", "yml", "zsh"};
// Stops the build when an entry is out of order, as the search could then miss entries that are
// there.
static_assert(std::ranges::is_sorted(contentExtensions));

} // namespace

bool FileType::isContent(std::string_view extension)
{
    // Compares bytes exactly: pdf is found, PDF and .pdf are not.
    return std::ranges::binary_search(contentExtensions, extension);
}

} // namespace platform
