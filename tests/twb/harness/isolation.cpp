#include "tests/twb/harness/isolation.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <system_error>

#include "tests/twb/harness/host.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/harness/system.h"

namespace harness {
namespace {

// In the environment, so that the programs which this one starts know it too.
constexpr char OuterNetworkVariable[] = "KX_HARNESS_OUTER_NETWORK";

void enterNamespaces() {
  if (unshare(CLONE_NEWNET | CLONE_NEWNS) == 0) return;

  // Only user 0 of the namespace keeps its rights when it starts a program such as `ip`.
  const uid_t user = geteuid();
  const gid_t group = getegid();
  checked(unshare(CLONE_NEWUSER | CLONE_NEWNET | CLONE_NEWNS), "unshare");
  writeSetting("/proc/self/setgroups", "deny");
  writeSetting("/proc/self/uid_map", "0 " + std::to_string(user) + " 1");
  writeSetting("/proc/self/gid_map", "0 " + std::to_string(group) + " 1");
}

void makeSharedMemoryPrivate() {
  checked(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), "making the mounts private");
  checked(mount("tmpfs", "/dev/shm", "tmpfs", MS_NOSUID | MS_NODEV, "mode=1777"), "mounting /dev/shm");
}

// An ordinary user's path lacks the folders of the network tools.
void findNetworkTools() {
  const char* path = getenv("PATH");
  setenv("PATH", (std::string(path ? path : "/usr/bin:/bin") + ":/usr/sbin:/sbin").c_str(), 1);
}

}  // namespace

std::optional<std::string> isolate(int argc, char** argv) {
  if (const std::optional<int> status = playRole(argc, argv)) exit(*status);
  try {
    const ino_t outer = networkOfThread(gettid());
    enterNamespaces();
    makeSharedMemoryPrivate();
    bringUp("lo");
    findNetworkTools();
    setenv(OuterNetworkVariable, std::to_string(outer).c_str(), 1);
    return std::nullopt;
  } catch (const std::system_error& error) {
    return std::string("this system allows no private network (") + error.what() + ")";
  }
}

bool isIsolated() {
  return outerNetwork() != 0 && networkOfThread(gettid()) != outerNetwork();
}

ino_t outerNetwork() {
  const char* number = getenv(OuterNetworkVariable);
  return number ? strtoull(number, nullptr, 10) : 0;
}

ino_t networkOfThread(pid_t thread) {
  const std::string path = "/proc/self/task/" + std::to_string(thread) + "/ns/net";
  struct stat status {};
  checked(stat(path.c_str(), &status), path.c_str());
  return status.st_ino;
}

}  // namespace harness
