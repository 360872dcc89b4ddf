#include "Platform/Disks/MountNamespace.h"

#include "Platform/Foundation/Launcher.h"
#include "Platform/Foundation/Text.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform::disks {
namespace {

constexpr unsigned mounting = 1u << CAP_SYS_ADMIN;

bool write(const char* file, const std::string& text)
{
    const int opened = ::open(file, O_WRONLY | O_CLOEXEC);
    const bool isWritten =
        opened >= 0 && ::write(opened, text.data(), text.size()) == static_cast<ssize_t>(text.size());
    if (opened >= 0)
        ::close(opened);
    return isWritten;
}

/// A new user namespace grants every capability. All but CAP_SYS_ADMIN are dropped: with CAP_DAC_OVERRIDE the process
/// would read and write the user's files against their permissions. CAP_SYS_ADMIN survives execve, as mount_apfs and
/// umount need it to, only as an ambient capability.
bool keepOnlyRightToMount()
{
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3] = {{mounting, mounting, mounting}};
    return ::syscall(SYS_capset, &header, rights) == 0 &&
           ::prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_RAISE, CAP_SYS_ADMIN, 0, 0) == 0;
}

bool enter()
{
    const uid_t user = ::geteuid();
    const gid_t group = ::getegid();
    return ::unshare(CLONE_NEWUSER | CLONE_NEWNS) == 0 && write("/proc/self/setgroups", "deny") &&
           write("/proc/self/uid_map", concat(user, " ", user, " 1")) &&
           write("/proc/self/gid_map", concat(group, " ", group, " 1")) && keepOnlyRightToMount();
}

/// Entering can't be undone if it fails half-way, so a child tries first. Some systems allow entering but not mounting.
bool canEnter()
{
    const pid_t child = ::fork();
    if (child == 0)
        ::_exit(enter() && ::mount("none", "/proc", "tmpfs", MS_RDONLY, nullptr) == 0 ? 0 : 1);
    int status = 1;
    return child > 0 && ::waitpid(child, &status, 0) == child && status == 0;
}

} // namespace

bool enterMountNamespace() { return ::geteuid() == 0 || (canEnter() && launcher::start() && enter()); }

bool mayMount()
{
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3] = {};
    return ::syscall(SYS_capget, &header, rights) == 0 && (rights[0].effective & mounting) != 0;
}

} // namespace platform::disks
