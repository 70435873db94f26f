#include "platform/links/local_link.h"

#include <fcntl.h>
#include <limits.h>
#include <openssl/sha.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/common/host_services.h"

namespace kx {
namespace {

// A name comes from outside, so only its digest becomes part of a path.
std::string fileNameOf(const LinkAddress& address) {
  unsigned char digest[SHA256_DIGEST_LENGTH]{};
  SHA256(reinterpret_cast<const unsigned char*>(address.name.data()), address.name.size(), digest);
  constexpr char digits[] = "0123456789abcdef";
  std::string name = std::string(address.network) + '.';
  for (const unsigned char byte : digest) name += {digits[byte >> 4], digits[byte & 0xF]};
  return name;
}

Descriptor openFolder(const std::string& path) {
  return Descriptor(open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

// By way of the open folder, since its path may be longer than a socket address.
sockaddr_un socketAddressOf(const Descriptor& folder, const std::string& file) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  std::snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%.72s", folder.get(),
                file.c_str());
  return address;
}

}  // namespace

Descriptor::~Descriptor() {
  if (number_ >= 0) close(number_);
}

std::string linksFolder() {
  char directory[PATH_MAX];
  std::int32_t length = sizeof directory;
  if (xcsQueryValue(valueDataDirectory, directory, &length) != rcOk) return {};
  return std::string(directory) + "/links";
}

int newLinkSocket() {
  return socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
}

int bindLink(int socket, const LinkAddress& address, Descriptor* claim) {
  const auto path = linksFolder();
  if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) return errno;
  const auto folder = openFolder(path);
  if (!folder) return errno;

  const auto file = fileNameOf(address);
  Descriptor lock(
      openat(folder.get(), (file + ".lock").c_str(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666));
  if (!lock) return errno;
  if (flock(lock.get(), LOCK_EX | LOCK_NB) != 0) return errno == EWOULDBLOCK ? EADDRINUSE : errno;

  unlinkat(folder.get(), file.c_str(), 0);  // what a listener before us has left
  const auto place = socketAddressOf(folder, file);
  if (bind(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0) return errno;
  *claim = std::move(lock);
  return 0;
}

int connectLink(int socket, const LinkAddress& address) {
  const auto folder = openFolder(linksFolder());
  if (folder) {
    const auto place = socketAddressOf(folder, fileNameOf(address));
    if (TEMP_FAILURE_RETRY(connect(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place)) == 0)
      return 0;
  }
  return errno == ENOENT ? ECONNREFUSED : errno;
}

int listenOnLink(const LinkAddress& address, LinkListener* listener) {
  listener->Socket = Descriptor(newLinkSocket());
  if (!listener->Socket) return errno;
  if (const int error = bindLink(listener->Socket.get(), address, &listener->Claim); error != 0) return error;
  return listen(listener->Socket.get(), SOMAXCONN) == 0 ? 0 : errno;
}

}  // namespace kx
