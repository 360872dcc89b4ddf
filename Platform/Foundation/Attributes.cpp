/*
 * Reads, sets, removes and lists the extended attributes of an item itself, not of a link's
 * target. Each operation asks the file system first; where that can't hold the attribute, which
 * `isKeptAside` tells from the error and the item's kind, a `SideStore` does the work with one
 * small file per attribute. Reading, setting, removing and listing have to make this choice alike,
 * or a value would be looked for where it wasn't put. The flags are such an attribute too, a
 * hexadecimal number as text.
 */
#include "Platform/Foundation/Attributes.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <fcntl.h>
#include <sys/vfs.h>
#include <sys/xattr.h>

namespace platform::files {
namespace {

// Linux wants a namespace before each name, and this is the one for ordinary programs. Callers
// pass and get names without it.
constexpr std::string_view prefix = "user.";
constexpr const char* flagsName = "app.quillmere.flags";

// 16 digits hold any 64-bit number, so the conversion can't run out of space. It writes no null
// byte; the string ends at the returned pointer. 255 gives "ff".
std::string hexadecimal(std::uint64_t number)
{
    char digits[16];
    return {digits, std::to_chars(digits, digits + sizeof digits, number, 16).ptr};
}

/// Attributes that the file system refuses, each a file in a folder of their item's own.
class SideStore {
public:
    explicit SideStore(const std::string& item) : item_(item)
    {
        // O_PATH with O_NOFOLLOW gets hold of a link itself and of a device without opening its
        // driver. Asking for the volume by path would follow a link, perhaps to another volume.
        const Descriptor opened(::open(item.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct statfs system;
        const std::optional<std::uint64_t> number = identity(item);
        if (!opened || !number || ::fstatfs(opened.get(), &system) != 0)
            throw SystemError(errno, concat("cannot read ", item));
        // Unlike a device number, this one outlives a restart.
        const std::string volume =
            hexadecimal(fnv1a64({reinterpret_cast<char*>(&system.f_fsid), sizeof system.f_fsid}));
        folder_ = paths::append(
            folders::applicationSupport(), concat("Quillmere/Attributes/", volume, "/", hexadecimal(*number)));
    }

    std::optional<std::string> value(const std::string& name) const
    {
        const std::string path = file(name);
        // An empty value is an empty file, so it stays distinct from a missing attribute.
        return exists(path) ? std::optional(read(path)) : std::nullopt;
    }

    void set(const std::string& name, std::string_view value) const
    {
        // The folder comes into being with the item's first attribute; until then, `names` finds
        // none.
        createFolders(folder_, 0700);
        writeAtomically(file(name), value, 0600);
    }

    void remove(const std::string& name) const
    {
        // The same error that the file system gives for a missing attribute, so callers needn't
        // know where it is kept.
        if (!exists(file(name)))
            throw SystemError(ENODATA, concat("cannot remove attribute ", name, " of ", item_));
        files::remove(file(name));
    }

    std::vector<std::string> names() const
    {
        if (!exists(folder_))
            return {};
        std::vector<std::string> names;
        for (const std::string& encoded : contents(folder_)) {
            if (encoded.starts_with('='))
                names.push_back(decoded(encoded.substr(1)));
        }
        return names;
    }

private:
    /// A name may hold slashes; those of half-written files begin otherwise.
    std::string file(const std::string& name) const
    {
        // The name a/b% becomes =a%2b%5. Since the percent sign is encoded as well, the way back
        // is unambiguous: a name that is literally %2 becomes =%52.
        std::string encoded = "=";
        for (const char letter : name)
            encoded += letter == '/' ? "%2" : letter == '%' ? "%5" : std::string(1, letter);
        return paths::append(folder_, encoded);
    }

    static std::string decoded(const std::string& encoded)
    {
        std::string name;
        for (std::size_t index = 0; index < encoded.size(); ++index) {
            if (encoded[index] == '%' && index + 1 < encoded.size())
                name += encoded[++index] == '2' ? '/' : '%';
            else
                name += encoded[index];
        }
        return name;
    }

    std::string item_;
    std::string folder_;
};

std::string systemName(const std::string& name) { return concat(prefix, name); }

/// Linux answers for links and devices that they have no such attribute, but lets them have none either.
bool isKeptAside(const std::string& path, int error, const FileInfo* known = nullptr)
{
    if (error == ENOTSUP)
        return true;
    // For files and folders these are true answers: ENODATA, there is no such attribute, and
    // EPERM, it may not be changed. Only for other kinds of item do they lead to the side store:
    // reading gives the first, setting the second.
    if (error != ENODATA && error != EPERM)
        return false;
    // An item that can't be examined isn't kept aside, so the caller reports the original error.
    const std::optional<FileInfo> item = known ? *known : info(path);
    return item && item->kind != FileInfo::Kind::file && item->kind != FileInfo::Kind::folder;
}

/// Calls `get(buffer, size)` until its answer fits; negative: it failed.
template <class Get>
ssize_t readSized(std::string& value, const Get& get)
{
    // A value of 300 bytes fails with 256, is measured and then read with 301. It may have grown
    // again in between, hence the loop. The extra byte keeps the size above 0, which would ask for
    // the length alone and leave the value unread.
    value.resize(256);
    for (;;) {
        ssize_t size = get(value.data(), value.size());
        if (size < 0 && errno == ERANGE) {
            size = get(nullptr, 0);
            if (size >= 0) {
                value.resize(static_cast<std::size_t>(size) + 1);
                continue;
            }
        }
        value.resize(static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
        return size;
    }
}

std::optional<std::string> readAttribute(
    const std::string& path, const FileInfo* known, const std::string& name, int* error)
{
    std::string value;
    const ssize_t size = readSized(value, [&, key = systemName(name)](char* buffer, std::size_t space) {
        return ::lgetxattr(path.c_str(), key.c_str(), buffer, space);
    });
    if (size >= 0)
        return value;
    // Saved at once, since the calls below can overwrite errno.
    int number = errno;
    if (isKeptAside(path, number, known)) {
        try {
            if (std::optional<std::string> kept = SideStore(path).value(name))
                return kept;
            number = ENODATA;
        } catch (const SystemError& failure) {
            // A side store that can't be used ends as an error number too, so that a `SystemError`
            // doesn't leave this function.
            number = failure.number();
        }
    }
    if (error)
        *error = number;
    return std::nullopt;
}

// "1f" gives 31. Text without leading digits, or with a number beyond 32 bits, leaves the 0.
std::uint32_t flagsIn(const std::string& text)
{
    std::uint32_t flags = 0;
    std::from_chars(text.data(), text.data() + text.size(), flags, 16);
    return flags;
}

} // namespace

std::optional<std::string> attribute(const std::string& path, const std::string& name, int* error)
{
    return readAttribute(path, nullptr, name, error);
}

std::optional<std::string> attribute(const std::string& path, const FileInfo& item, const std::string& name)
{
    return readAttribute(path, &item, name, nullptr);
}

void setAttribute(const std::string& path, const std::string& name, std::string_view value)
{
    // The last argument, 0, lets the call both create and replace.
    if (::lsetxattr(path.c_str(), systemName(name).c_str(), value.data(), value.size(), 0) == 0)
        return;
    const int number = errno;
    if (!isKeptAside(path, number))
        throw SystemError(number, concat("cannot set attribute ", name, " of ", path));
    SideStore(path).set(name, value);
}

void removeAttribute(const std::string& path, const std::string& name)
{
    if (::lremovexattr(path.c_str(), systemName(name).c_str()) == 0)
        return;
    const int number = errno;
    if (!isKeptAside(path, number))
        throw SystemError(number, concat("cannot remove attribute ", name, " of ", path));
    SideStore(path).remove(name);
}

std::vector<std::string> attributeNames(const std::string& path)
{
    std::string list;
    const ssize_t size =
        readSized(list, [&](char* buffer, std::size_t space) { return ::llistxattr(path.c_str(), buffer, space); });
    // Has a meaning only if the size is negative. ENOTSUP isn't a failure here: the list is then
    // empty, and the side store supplies the names.
    const int number = errno;
    if (size < 0 && number != ENOTSUP)
        throw SystemError(number, concat("cannot list attributes of ", path));

    std::vector<std::string> names;
    // The list holds names that each end with a null byte, from all namespaces: user.a and
    // security.b give just "a".
    for (const std::string& name : split(list, '\0')) {
        if (name.starts_with(prefix))
            names.push_back(name.substr(prefix.size()));
    }
    // A successful listing is passed on as ENODATA, so links and devices get their names from the
    // side store, while files and folders keep those found above.
    if (isKeptAside(path, size < 0 ? number : ENODATA))
        names = SideStore(path).names();
    std::erase(names, flagsName);
    return names;
}

// An attribute that can't be read counts as no flags, whatever the error.
std::uint32_t flags(const std::string& path) { return flagsIn(attribute(path, flagsName).value_or("")); }

std::uint32_t flags(const std::string& path, const FileInfo& item)
{
    return flagsIn(attribute(path, item, flagsName).value_or(""));
}

void setFlags(const std::string& path, std::uint32_t flags)
{
    // No flags and no attribute mean the same, so 0 isn't stored. The attribute is looked for
    // first because removing a missing one throws.
    if (flags != 0)
        setAttribute(path, flagsName, hexadecimal(flags));
    else if (attribute(path, flagsName))
        removeAttribute(path, flagsName);
}

} // namespace platform::files
