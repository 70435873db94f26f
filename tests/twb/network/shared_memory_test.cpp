// Segments, between attachments in this process and between processes.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <future>
#include <list>
#include <span>
#include <thread>

#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/network/shared_memory/region.h"
#include "lib/twb/src/network/sockets.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/harness/samples.h"

namespace kx::twb {
namespace {

using harness::Arguments;
using harness::Bytes;
using harness::numberedMessage;
using harness::Process;
using Region = std::shared_ptr<VyrShmRegion>;

// 17 pages of 4096 bytes, the size that a request for a tiny ring is raised to.
constexpr std::uint32_t smallestSegment = 69632;
// The ring begins behind a header of 408 bytes and ends 4 bytes before the segment does, which
// leaves 69632 - 412 = 69220.
constexpr std::uint32_t smallestRing = smallestSegment - 412;

// A ring of 1 byte is raised to the smallest one, so that a few packets are enough to go round it.
constexpr SegmentSettings multicast{.name = "segment", .ringSize = 1};
constexpr SegmentSettings unicast{.name = "segment", .ringSize = 1, .unicast = true};
constexpr SegmentSettings usual{.name = "segment"};

// Null when the segment is refused. The caller's error then tells why.
Region writerOf(const SegmentSettings& settings, int* error = nullptr) {
  return SHM_alloc(settings, nullptr, error);
}

// Takes the settings by value, so the shared constants stay those of a writer.
Region readerOf(SegmentSettings settings, int* error = nullptr) {
  settings.reader = true;
  return SHM_alloc(settings, nullptr, error);
}

// True only when the whole packet went in.
bool write(const Region& region, std::string_view packet) {
  return SHM_write(*region, packet.data(), packet.size()) == std::ssize(packet);
}

// Without wait it looks once and gives "" when there is no packet. With wait it goes on until
// harness::Patience has passed. A negative length, from a segment that can no longer be used,
// becomes "unusable". SHM_read reports a packet's full length even when the buffer is shorter, so
// a buffer passed as into must have room for the largest packet.
Bytes read(const Region& region, bool wait = false, std::span<char> into = {}) {
  // One buffer for each thread, since some tests read in several threads at once.
  static thread_local Bytes ownBuffer(smallestRing, '\0');
  const std::span<char> buffer = into.empty() ? ownBuffer : into;
  const VyrPollTimer poll;
  const StopCheck stop = [end = harness::Clock::now() + harness::Patience] {
    return harness::Clock::now() > end;
  };
  const SegmentWait how{poll, stop};
  const int length = SHM_read(*region, buffer.data(), buffer.size(), wait ? &how : nullptr);
  return length > 0 ? Bytes(buffer.data(), static_cast<std::size_t>(length)) : length == 0 ? "" : "unusable";
}

bool exists(const char* path) {
  return access(path, F_OK) == 0;
}

// A segment consists of two objects, the ring and its locks, and either one counts as left behind.
bool anyObjectIsLeft() {
  return exists("/dev/shm/kx.ring.segment") || exists("/dev/shm/kx.locks.segment");
}

// ---- Numbered packets of many sizes, and a reader that judges them ----

std::size_t sizeOf(std::uint64_t number) {
  // The size follows from the number alone, so a reader can check it without talking to the
  // writer: packet 25 has 25 % 11 = 3 and so 8 bytes. Some sizes are too short to hold the number,
  // others come close to the whole ring.
  constexpr std::size_t sizes[] = {1, 10000, 65000, 8, 17301, 3, 1400, 52000, 7, 10000, 300};
  return sizes[number % std::size(sizes)];
}

Bytes packetNumbered(std::uint64_t number) {
  return numberedMessage(number, sizeOf(number));
}

// Accepts a packet when its size fits its number and the number is higher than the last one. Gaps
// are allowed, since a slow reader may lose packets, but a repeated or altered one is not.
struct Judge {
  std::uint64_t last = 0;
  int packets = 0;

  // A packet too short to hold its number is taken for the earliest that it can be.
  bool accepts(const Bytes& packet) {
    std::uint64_t number = harness::numberOf(packet).value_or(0);
    // After packet 8 a packet of 3 bytes is compared with 16, the next number with 16 % 11 = 5 and
    // so that size. If nothing matches, the number stays 0, which is not above any last one, and
    // the packet is refused.
    for (std::uint64_t later = last + 1; packet.size() < 8 && number == 0 && later < last + 100000; ++later)
      if (sizeOf(later) == packet.size() && packetNumbered(later) == packet) number = later;
    ++packets;
    // The exchange stores the new number and compares the old one with it in one step.
    return sizeOf(number) == packet.size() && std::exchange(last, number) < number;
  }
};

// The first argument is the mode, where anything but "unicast" means multicast, and the second is
// the number of the fault policy.
SegmentSettings settingsFrom(const Arguments& arguments) {
  SegmentSettings settings = arguments.at(0) == "unicast" ? unicast : multicast;
  settings.faultPolicy = static_cast<FaultPolicy>(std::stoi(arguments.at(1)));
  return settings;
}

// Memory in which a copy comes to a halt half way, until the test says a word.
class Snare {
 public:
  // The handler runs inside the copy that touched the closed pages. When it returns, the same
  // instruction is repeated and the copy goes on as if nothing had happened.
  Snare() {
    struct sigaction action {};
    action.sa_handler = [](int) {
      // Has to come before the return, or the repeated instruction would fault again.
      mprotect(memory_, size, PROT_READ | PROT_WRITE);
      // A signal handler has no other way to say and hear a line.
      if (::write(STDOUT_FILENO, "in a copy\n", 10) < 0) _exit(1);
      // Reads byte by byte up to the end of the line, so nothing behind it is swallowed. A closed
      // input ends the wait too.
      for (char heard = 0; heard != '\n' && ::read(STDIN_FILENO, &heard, 1) == 1;) {
      }
    };
    sigaction(SIGSEGV, &action, nullptr);
  }
  // The first 4096 bytes stay open, so a copy gets that far before it stops. A shorter packet does
  // not touch the closed part, and the snare stays set for the next long one. Reading is closed as
  // well as writing, so it works on a packet's source and on its destination.
  void set() { mprotect(memory_ + firstPart, size - firstPart, PROT_NONE); }
  std::span<char> memory() const { return {memory_, size}; }

 private:
  static constexpr std::size_t size = smallestSegment, firstPart = 4096;
  // Static, because a signal handler has no object to go with and can reach only what is static.
  static inline char* const memory_ =
      static_cast<char*>(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
};

// The third argument says how often it freezes.
const harness::Role judgingReader("judging reader", [](const Arguments& arguments) {
  const Region region = readerOf(settingsFrom(arguments));
  // Said once the region is open. A reader gets only what is written after it came, so the tests
  // wait for this line before they write.
  harness::say("attached");
  Snare snare;
  int freezes = arguments.size() > 2 ? std::stoi(arguments[2]) : 0;
  Judge judge;
  // Packets are read straight into the snare's memory, so that the copy out of the ring is what
  // gets caught. A read that times out gives an empty packet, which the judge refuses, so a lost
  // "end" leads to status 1 and not to a hang.
  for (Bytes packet; (packet = read(region, true, snare.memory())) != "end";) {
    if (!judge.accepts(packet)) return 1;
    // Only readers that do not freeze say this, since the tests read other lines from one that
    // does.
    if (judge.packets == 30 && arguments.size() == 2) harness::say("has read enough");
    // Sets the snare after each tenth packet until the freezes are used up.
    if (judge.packets % 10 == 0 && freezes-- > 0) snare.set();
  }
  return 0;
});

const harness::Role frozenWriter("frozen writer", [](const Arguments& arguments) {
  const Region region = writerOf(settingsFrom(arguments));
  Snare snare;
  // Set before the write, so that its 9000 bytes stop after 4096, in the middle of the copy into
  // the ring.
  snare.set();
  return write(region, {snare.memory().data(), 9000}) ? 0 : 1;
});

// Its packets are made beforehand, so that a kill most likely finds it inside a write.
const harness::Role endlessWriter("endless writer", [](const Arguments& arguments) {
  const Region region = writerOf(settingsFrom(arguments));
  // Together with their length words the three take 60012 of the ring's 69220 bytes, so the place
  // where a packet wraps shifts from round to round.
  const Bytes packets[] = {numberedMessage(1, 30000), numberedMessage(2, 9000), numberedMessage(3, 21000)};
  for (std::size_t count = 0; write(region, packets[count % 3]); ++count)
    if (count == 10) harness::say("writing");
  return 1;
});

// Has the lock nearly all the time.
const harness::Role hastyWriter("hasty writer", [](const Arguments&) {
  const Region region = writerOf(usual);
  // Four of these fill most of the usual ring, and copying a megabyte each time leaves others
  // little chance between two writes.
  const Bytes packets[] = {Bytes(1000000, '1'), Bytes(1000000, '2'), Bytes(1000000, '3')};
  for (std::size_t count = 0; write(region, packets[count % 3]); ++count)
    if (count == 10) harness::say("writing");
  return 1;
});

const harness::Role lockHolder("lock holder", [](const Arguments& arguments) {
  const Region region = writerOf(settingsFrom(arguments));
  if (arguments.at(2) == "writer") {
    // As far as a write gets before it publishes its packet.
    pthread_mutex_lock(&region->locks().writer.mutex);
    // Moves the write offset past a slot of 8 bytes and fills it with the length 4 and the text
    // "half". The rest of the header is left alone, so the ring is inconsistent until somebody
    // repairs it.
    std::memcpy(region->at(region->header().writeOffset.fetch_add(8)), "\4\0\0\0half", 8);
    // As far as it gets with room for one, when the first reader is frozen.
    if (arguments.size() > 3) pthread_mutex_lock(&region->locks().readers[1].mutex);
  } else {
    pthread_mutex_lock(&region->locks().readers[0].mutex);
  }
  harness::say("holding");
  // Keeps the process alive with its locks until the test kills it.
  harness::hear();
  return 1;
});

// ---- The format ----

TEST(SharedMemory, HeaderAndRingHaveTheirBytes) {
  // The name holds a slash and a percent sign, which have to appear as %2F and %25 in the file's
  // name.
  const SegmentSettings settings{.name = "a/b%c", .ringSize = 1000, .faultPolicy = FaultPolicy::recover};
  const Region writer = writerOf(settings), reader = readerOf(settings);
  ASSERT_TRUE(write(writer, "hello"));

  // 408 bytes of header, 4 for the packet's length and 5 for "hello".
  Bytes expected(417, '\0');
  const auto put = [&](std::size_t offset, std::uint32_t word) { std::memcpy(&expected[offset], &word, 4); };
  Bytes name = "ga/b%c";
  // The hash covers all 260 bytes, so the zeros behind the name count too.
  name.resize(260);
  // Some values can be worked out: the ring starts at 408, and a slot of 4 + 5 = 9 bytes moves the
  // write offset to 417. That leaves 69628 - 417 = 69211 bytes to the ring's end, and a quarter of
  // the ring is 69220 / 4 = 17305.
  const std::pair<std::size_t, std::uint32_t> words[] = {
      {0, 0x040000A0}, {4, 69632},  {8, fnv1a_hash(name.data(), 260)},
      {24, 1},         {32, 408},   {36, 417},
      {40, 69211},     {64, 17305}, {72, 1},
      {80, 417},       {84, 9},     {136, 1},
      {140, 1},        {148, 2},    {408, 5}};
  for (const auto& [offset, word] : words) put(offset, word);
  expected.replace(412, 5, "hello");

  const Descriptor file(open("/dev/shm/kx.ring.a%2Fb%25c", O_RDONLY));
  Bytes found(expected.size(), '?');
  ASSERT_EQ(::read(file.get(), found.data(), found.size()), std::ssize(found));
  EXPECT_EQ(found, expected);
  struct stat status;
  fstat(file.get(), &status);
  EXPECT_EQ(status.st_size, smallestSegment);
  // Only the owner may read or write the object.
  EXPECT_EQ(status.st_mode & 0777, 0600);
  // Without a wish the segment has 4 MiB and one page more.
  EXPECT_EQ(SHM_size(*writerOf({.name = "usual"})), 4198400);
}

// ---- Passing packets ----

TEST(SharedMemory, AReaderThatKeepsUpGetsEveryPacketWhereverItLies) {
  for (const SegmentSettings& settings : {multicast, unicast}) {
    const Region writer = writerOf(settings);
    ASSERT_TRUE(write(writer, "before the reader came"));
    const Region reader = readerOf(settings);
    // A reader starts at the place where the writer stands, so earlier packets are not for it.
    EXPECT_EQ(read(reader), "");

    // The second packet's length word lies at each place round the ring's end.
    for (std::uint32_t gap = 0; gap < 12; ++gap) {
      // The bytes from the write offset to the ring's end. A packet of left - 4 - gap bytes and
      // its length word leave just gap bytes there, so with a gap of 2 the next length word starts
      // 2 bytes before the end.
      const std::uint32_t left = smallestSegment - 4 - writer->header().writeOffset;
      for (const Bytes& packet :
           {numberedMessage(gap, left - 4 - gap), numberedMessage(gap, 2), numberedMessage(gap, 50)}) {
        ASSERT_TRUE(write(writer, packet));
        ASSERT_TRUE(read(reader) == packet) << gap;
      }
    }
    // 69216 bytes and their length word fill the whole ring, so one byte more has to be refused.
    EXPECT_TRUE(write(writer, Bytes(smallestRing - 4, 'x')));
    EXPECT_FALSE(write(writer, Bytes(smallestRing - 3, 'x')));

    char small[10];
    // The result is the packet's full length although only 10 bytes fit. The packet counts as
    // read, and the next read finds nothing.
    EXPECT_EQ(SHM_read(*reader, small, sizeof small), smallestRing - 4);
    EXPECT_EQ(read(reader), "");
  }
}

TEST(SharedMemory, AReaderThatFallsBehindLosesPacketsButGetsNoneAltered) {
  harness::Garbage random(5);
  // The numbers need 8 bytes, so no size is smaller. In the second case 4 * (17301 + 4) is exactly
  // 69220. In the third about one packet in eight may be long.
  const std::function<std::size_t(std::uint64_t)> sizes[] = {
      [](std::uint64_t number) { return number % 2 == 0 ? 10000 : 65000; },
      [](std::uint64_t) { return smallestRing / 4 - 4; },  // four slots fill the ring exactly
      [&](std::uint64_t) { return 8 + random.below(random.below(8) == 0 ? 65000 : 9000); },
  };
  for (const SegmentSettings& settings : {multicast, unicast}) {
    for (const auto& size : sizes) {
      const Region writer = writerOf(settings), reader = readerOf(settings);
      std::vector<Bytes> written;
      std::int64_t last = -1;
      // The reader looks only after a burst. Short bursts fit the ring, longer ones run over
      // packets that it has not read.
      for (std::uint64_t burst = 1; burst <= 12; ++burst) {
        for (std::uint64_t count = 0; count < burst; ++count)
          ASSERT_TRUE(
              write(writer, written.emplace_back(numberedMessage(written.size(), size(written.size())))));
        for (Bytes packet; !(packet = read(reader)).empty();) {
          // Searches for the whole packet, so an altered one is not found and gets the index
          // behind the last, which the next line refuses.
          const auto number = std::ranges::find(written, packet) - written.begin();
          ASSERT_TRUE(number > last && number < std::ssize(written));
          last = number;
        }
        // Whatever was lost, the newest packet must have come through.
        ASSERT_EQ(last, std::ssize(written) - 1);
      }
    }
  }
}

TEST(SharedMemory, ARingThatItsSlotsFillExactlyGivesUpOneSlotAtATime) {
  const Region writer = writerOf(multicast), reader = readerOf(multicast);
  for (std::uint64_t number = 1; number <= 7; ++number)
    ASSERT_TRUE(write(writer, numberedMessage(number, smallestRing / 4 - 4)));
  // Four slots fit, so 4 to 7 could all still lie in the ring. The reader is expected to go on
  // with 5, so just three of them are left to it.
  for (std::uint64_t number = 5; number <= 7; ++number) EXPECT_EQ(harness::numberOf(read(reader)), number);
}

TEST(SharedMemory, NineReadersInProcessesOfTheirOwnGetARisingSelection) {
  std::list<Process> readers;
  for (int count = 0; count < 9; ++count) readers.emplace_back(judgingReader({"multicast", "0"}));
  for (Process& reader : readers) ASSERT_EQ(reader.readLine(), "attached");

  Region writer = writerOf(multicast);
  // Goes on until the readers have had enough, but at least to packet 299. The last thing written
  // is "end", which nothing can then overwrite.
  std::jthread writing([&](std::stop_token stop) {
    for (std::uint64_t number = 1; !stop.stop_requested() || number < 300; ++number)
      ASSERT_TRUE(write(writer, packetNumbered(number)));
    write(writer, "end");
  });
  for (Process& reader : readers) EXPECT_EQ(reader.readLine(), "has read enough");
  writing.request_stop();
  // A status of 0 means that the judge accepted each packet up to "end".
  for (Process& reader : readers) EXPECT_EQ(reader.wait(), 0);
  // The thread uses the region by reference, so it has to be over before the region is let go.
  writing.join();

  EXPECT_TRUE(anyObjectIsLeft());
  // The last participant to leave takes both objects with it.
  writer = nullptr;
  EXPECT_FALSE(anyObjectIsLeft());
}

TEST(SharedMemory, ASocketCarriesPacketsAndItsCloseEndsAWait) {
  VyrSocket receiver, sender;
  NetworkError error;
  ASSERT_TRUE(vyrCreateRecvSocket(receiver, unicast, nullptr, error));
  const Region writer = writerOf(unicast);
  SocketAddress source;
  char bytes[4];
  const auto waitingReceive = [&] {
    // The count of waits is taken first. Once it has risen the receive is really waiting, and what
    // the test does next must wake it.
    const std::uint32_t waits = SHM_waits(*receiver.region);
    auto result = std::async(std::launch::async,
                             [&] { return vyrRecvPacket(receiver, source, bytes, sizeof bytes, {}, error); });
    EXPECT_TRUE(harness::eventually([&] { return SHM_waits(*receiver.region) > waits; }));
    return result;
  };

  // The receiving thread writes to the first error, so this thread needs one of its own.
  NetworkError other;
  auto result = waitingReceive();
  EXPECT_EQ(vyrSendPacket(sender, SocketAddress(*writer), "packet", 6, other), 6);
  // The socket reports the 4 bytes that fit its buffer, not the packet's 6.
  EXPECT_EQ(result.get(), 4);
  EXPECT_EQ(vyrInetNtop(source).address, "segment");

  result = waitingReceive();
  vyrCloseSocket(receiver, other);
  // Closing ends the waiting receive with 0, as for no packet.
  EXPECT_EQ(result.get(), 0);
}

// ---- Refusals ----

TEST(SharedMemory, ParticipantsMustAgreeAndAUnicastSegmentHasOneReader) {
  const Region writer = writerOf(unicast);
  Region reader = readerOf(unicast);
  const struct {
    SegmentSettings settings;
    int error;
    const char* logged;
  } cases[] = {
      {{}, VYR_ERR_BAD_PARAMETER, "Vyr.13801"},
      {{.name = "segment", .unicast = true},
       VYR_ERR_BAD_PARAMETER,
       "mismatched (4198400 versus 69632) for segment."},
      {multicast, VYR_ERR_BAD_PARAMETER, "parameters are: IS_UNICAST(0) \n"},
      {{"segment", 1, true, FaultPolicy::recover},
       VYR_ERR_INTERNAL,
       "parameters are: fault_detection(2!=0) \n"},
      {unicast, -1, "Vyr.13805"},
  };
  for (const auto& [settings, expected, logged] : cases) {
    CapturedLog log;
    int error = -1;
    EXPECT_EQ(readerOf(settings, &error), nullptr);
    EXPECT_EQ(error, expected);
    EXPECT_EQ(log.count(logged), 1) << log.text();
  }
  // The refused attempts must have left the segment and its reader working.
  ASSERT_TRUE(write(writer, "unharmed"));
  EXPECT_EQ(read(reader), "unharmed");
  // The place is free again once the reader is gone.
  reader = nullptr;
  EXPECT_NE(readerOf(unicast), nullptr);
}

TEST(SharedMemory, AFullFileSystemFailsTheCreationAndNotALaterWrite) {
  // Covers /dev/shm with 1 MB, too little for a usual segment of 4198400 bytes. Memory that cannot
  // be backed would otherwise show only when it is touched, as a signal that ends the process.
  ASSERT_EQ(mount("small", "/dev/shm", "tmpfs", 0, "size=1m"), 0);
  int error = 0;
  EXPECT_EQ(writerOf({.name = "segment"}, &error), nullptr);
  EXPECT_EQ(error, VYR_ERR_SHARED_MEMORY);
  EXPECT_FALSE(anyObjectIsLeft());
  umount("/dev/shm");
}

TEST(SharedMemory, AnotherUsersObjectIsRefusedAndLeftAlone) {
  for (const char* path : {"/dev/shm/kx.ring.segment", "/dev/shm/kx.locks.segment"}) {
    const Descriptor planted(open(path, O_CREAT | O_RDWR, 0666));
    // Fails where the user 4711 does not exist in the user namespace or may not be used. Without a
    // foreign owner there is nothing to test.
    if (fchown(planted.get(), 4711, 4711) != 0) {
      unlink(path);
      GTEST_SKIP() << "there is no other user in this namespace";
    }
    int error = 0;
    EXPECT_EQ(writerOf(multicast, &error), nullptr);
    EXPECT_EQ(error, VYR_ERR_SHARED_MEMORY);
    // That the unlink succeeds shows that the planted object was still there. The check after it
    // shows that the refused writer left no object of its own.
    EXPECT_EQ(unlink(path), 0);
    EXPECT_FALSE(anyObjectIsLeft());
  }
}

// ---- Deaths and garbage ----

TEST(SharedMemory, ALockThatItsHolderDiedWithGivesEachPolicysResult) {
  for (const char* lock : {"writer", "reader"}) {
    for (const char* policy : {"0", "1", "2", "3"}) {
      SCOPED_TRACE(testing::Message() << lock << " lock, policy " << policy);
      const Arguments arguments{"multicast", policy, lock};
      const SegmentSettings settings = settingsFrom(arguments);
      const Region writer = writerOf(settings), reader = readerOf(settings);
      Process holder(lockHolder(arguments));
      ASSERT_EQ(holder.readLine(), "holding");
      // A stop that holds from the start, for a write that must not wait for a lock.
      const StopCheck atOnce = [] { return true; };
      // With the writer's lock held the write fails. With a reader's lock held it succeeds, since
      // a multicast writer does not depend on its readers.
      EXPECT_EQ(SHM_write(*writer, "x", 1, atOnce), *lock == 'w' ? -1 : 1)
          << "a living holder is not waited for beyond a stop";
      holder.kill();
      // Only gives the reader the chance to meet the dead holder's lock. What it returns does not
      // matter here.
      read(reader);

      // Of the four policies just one gives the segment up. Then writes fail, reads say "unusable"
      // and newcomers are refused. Under the others all of these work.
      const bool goesOn = settings.faultPolicy != FaultPolicy::makeUnusable;
      EXPECT_EQ(write(writer, "after"), goesOn);
      EXPECT_EQ(read(reader), goesOn ? "after" : "unusable");
      int error = 0;
      EXPECT_EQ(readerOf(settings, &error) != nullptr, goesOn);
      EXPECT_EQ(error, goesOn ? 0 : VYR_ERR_INTERNAL);
    }
  }
}

TEST(SharedMemory, WhoInheritsTheWritersLockRepairsTheRingEvenWhenItMustStop) {
  for (const bool reads : {true, false}) {
    SCOPED_TRACE(reads ? "a read" : "a write");
    const Region writer = writerOf(multicast), first = readerOf(multicast), second = readerOf(multicast);
    ASSERT_TRUE(write(writer, "before"));
    Process frozen(lockHolder({"multicast", "0", "reader"}));
    ASSERT_EQ(frozen.readLine(), "holding");
    // The fourth argument makes it take a reader's lock besides the writer's. The first reader's
    // lock stays with the frozen process, which is alive, so the two cases meet in one repair.
    Process dying(lockHolder({"multicast", "0", "writer", "and the second reader's"}));
    ASSERT_EQ(dying.readLine(), "holding");
    dying.kill();

    char buffer[10];
    const VyrPollTimer poll;
    const StopCheck atOnce = [] { return true; };
    const SegmentWait wait{poll, atOnce};
    // Whoever gets the lock first after the death is told to stop at once. It must still put the
    // ring in order, or the write below would find the half-made slot.
    reads ? SHM_read(*second, buffer, sizeof buffer, &wait) : SHM_write(*writer, "x", 1, atOnce);
    EXPECT_TRUE(write(writer, "after"));
  }
}

TEST(SharedMemory, AWriterThatIsKilledInMidWriteLeavesNoAlteredPacket) {
  for (const char* mode : {"multicast", "unicast"}) {
    const Arguments arguments{mode, "2"};
    const Region writer = writerOf(settingsFrom(arguments)), reader = readerOf(settingsFrom(arguments));
    for (int life = 0; life < 4; ++life) {
      Process doomed(endlessWriter(arguments));
      ASSERT_EQ(doomed.readLine(), "writing");
      doomed.kill();
      // Reads what the dead writer left. Packets may be missing, but each that comes must hold a
      // proper number.
      for (Bytes packet; !(packet = read(reader)).empty();) ASSERT_TRUE(harness::numberOf(packet));
      // Ten packets of 12004 bytes with their length words make 120040, more than the ring's
      // 69220. They pass over each place in it, including the one where the write was cut off.
      for (std::uint64_t number = 10; number < 20; ++number) {
        ASSERT_TRUE(write(writer, numberedMessage(number, 12000)));
        ASSERT_EQ(harness::numberOf(read(reader)), number);
      }
    }
  }
}

TEST(SharedMemory, WhenAllWereKilledTheNextOpenerStartsAfresh) {
  Process holder(lockHolder({"unicast", "1", "writer"}));
  ASSERT_EQ(holder.readLine(), "holding");
  // Nobody else has the segment open, so nobody can clear it away, and both objects stay.
  holder.kill();
  ASSERT_TRUE(anyObjectIsLeft());
  {
    // Another size and mode than the abandoned segment's. It would be refused if the old one still
    // counted.
    const SegmentSettings other{.name = "segment", .ringSize = 200000};
    const Region writer = writerOf(other), reader = readerOf(other);
    ASSERT_TRUE(write(writer, "anew"));
    EXPECT_EQ(read(reader), "anew");
  }
  EXPECT_FALSE(anyObjectIsLeft());
}

TEST(SharedMemory, ParticipantsThatComeAndGoAtOnceAlwaysMeetInOneSegment) {
  std::vector<std::jthread> visitors;
  for (int count = 0; count < 4; ++count) {
    visitors.emplace_back([] {
      for (int round = 0; round < 50; ++round) {
        // The reader comes before the writer, so the packet written in this round is there for it.
        // Other visitors may share the segment, which is why they all write the same word.
        const Region reader = readerOf(multicast), writer = writerOf(multicast);
        ASSERT_TRUE(reader != nullptr && writer != nullptr && write(writer, "here"));
        ASSERT_EQ(read(reader), "here");
      }
    });
  }
  // Joins the threads. Only then may the objects be looked for.
  visitors.clear();
  EXPECT_FALSE(anyObjectIsLeft());
}

TEST(SharedMemory, ReadersThatComeAtOnceAllGetInBesideAWriterWithoutAPause) {
  Process writer(hastyWriter());
  ASSERT_EQ(writer.readLine(), "writing");
  std::vector<std::future<Region>> readers;
  // All come at once while the writer takes the lock again and again. Their settings must equal
  // the writer's, and each has to get its turn.
  for (int count = 0; count < 12; ++count)
    readers.push_back(std::async(std::launch::async, [] { return readerOf(usual); }));
  for (auto& reader : readers) EXPECT_NE(reader.get(), nullptr);
}

// ---- Frozen participants ----

// Writes numbered packets until its end, and then the last one for the judging readers.
class Flow {
 public:
  explicit Flow(const SegmentSettings& settings) : region(writerOf(settings)) {}
  // The thread is stopped and joined first, so that "end" is the last packet of all. A test has to
  // end the flow before it waits for its judging readers, since "end" is what lets them finish.
  ~Flow() {
    thread_.request_stop();
    thread_.join();
    EXPECT_TRUE(write(region, "end"));
  }

  bool goesOn() const {
    // The goal is fixed on entry, so it takes more than 300 further packets and not just any that
    // went before.
    return harness::eventually([this, enough = written + 300] { return written > enough; });
  }

  // Declared ahead of the thread, as the counters are, because members are initialised in this
  // order and the thread uses them from its first moment.
  const Region region;
  std::atomic<std::uint64_t> written{0}, failed{0};

 private:
  std::jthread thread_{[this](const std::stop_token& stop) {
    // The number rises after a failed write too, so readers see a gap but still rising numbers.
    for (std::uint64_t number = 1; !stop.stop_requested(); ++number)
      ++(write(region, packetNumbered(number)) ? written : failed);
  }};
};

TEST(SharedMemory, AReaderThatIsFrozenInACopyHoldsUpNobodyAndGetsNoneAltered) {
  constexpr int freezes = 3;
  std::list<Process> readers;
  // Only the first reader gets a third argument and so freezes. It is also the first to attach.
  readers.emplace_back(judgingReader({"multicast", "0", std::to_string(freezes)}));
  while (readers.size() < 9) readers.emplace_back(judgingReader({"multicast", "0"}));
  for (Process& reader : readers) ASSERT_EQ(reader.readLine(), "attached");
  {
    const Flow flow(multicast);
    for (int count = 0; count < freezes; ++count) {
      ASSERT_EQ(readers.front().readLine(), "in a copy");
      EXPECT_TRUE(flow.goesOn());
      // The last one has the same lock, and must be able to read without it.
      if (count == 0) {
        EXPECT_EQ(readers.back().readLine(), "has read enough");
        // A newcomer must be able to open the segment while a reader is frozen.
        EXPECT_NE(writerOf(multicast), nullptr);
      }
      // The line that the snare's handler is waiting for.
      readers.front().writeLine("go on");
    }
  }
  for (Process& reader : readers) EXPECT_EQ(reader.wait(), 0);
}

TEST(SharedMemory, OnlyWritesFailWhileTheOneReaderIsFrozenInACopy) {
  Process reader(judgingReader({"unicast", "0", "1"}));
  ASSERT_EQ(reader.readLine(), "attached");
  {
    const Flow flow(unicast);
    ASSERT_EQ(reader.readLine(), "in a copy");
    // In unicast the one reader holds up the writer, so writes have to fail. More than 100
    // failures show that each gives up soon instead of waiting for the reader.
    EXPECT_TRUE(harness::eventually([&] { return flow.failed > 100; }));
    reader.writeLine("go on");
    EXPECT_TRUE(flow.goesOn());
  }
  EXPECT_EQ(reader.wait(), 0);
}

TEST(SharedMemory, AFrozenWriterOrNewcomerLetsNobodyWaitForLong) {
  const Region writer = writerOf(multicast);
  // A newcomer must get an answer, and the right one, while somebody else is stuck.
  const auto isRefused = [] {
    int error = 0;
    return readerOf(multicast, &error) == nullptr && error == VYR_ERR_SHARED_MEMORY;
  };
  Process frozen(frozenWriter({"multicast", "0"}));
  ASSERT_EQ(frozen.readLine(), "in a copy");
  // The frozen writer is alive and has the lock, so this write gives up and reports failure. After
  // the word to go on, the same write works.
  EXPECT_FALSE(write(writer, "another's"));
  EXPECT_TRUE(isRefused());
  frozen.writeLine("go on");
  EXPECT_EQ(frozen.wait(), 0);
  EXPECT_TRUE(write(writer, "another's"));

  const Descriptor newcomer(open("/dev/shm/kx.locks.segment", O_RDWR));
  // Stands for a participant that is frozen while it opens the segment. The lock belongs to this
  // open file and not to the process, so it also stops an opening from within this process, which
  // an ordinary record lock would not do.
  struct flock gate {
    .l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 1, .l_pid = 0
  };
  ASSERT_EQ(fcntl(newcomer.get(), F_OFD_SETLK, &gate), 0);
  EXPECT_TRUE(isRefused());
}

TEST(SharedMemory, GarbageInTheSegmentCrashesAndHangsNobody) {
  // The random words below stay in front of the flag, so a segment becomes unusable only when the
  // library finds it damaged.
  constexpr std::size_t usedHeaderBytes = offsetof(SegmentHeader, unusable);
  harness::Garbage random(11);
  const Bytes packet(9000, 'p'), noise = random.bytes(smallestSegment);
  int foundUnusable = 0;
  for (int round = 0; round < 400; ++round) {
    const SegmentSettings& settings = round % 2 == 0 ? multicast : unicast;
    const Region writer = writerOf(settings), reader = readerOf(settings);
    for (auto count = random.below(12); count > 0; --count) write(writer, packet);

    // All of it, with and without the flag that ends everything at once; the ring alone; a few words.
    if (round < 4) std::memcpy(writer->at(0), noise.data(), smallestSegment);
    // Rounds 0 and 1 go on with a header full of noise, while 2 and 3 keep whatever the noise put
    // into the flag.
    if (round < 2) writer->header().unusable = 0;
    if (round % 5 == 0) std::memcpy(writer->at(ringStart), noise.data(), smallestRing);
    for (auto count = random.below(4); count > 0; --count) {
      // The number of bits is drawn first, so small values come up as often as huge ones: a draw
      // of 3 gives a word below 16.
      const auto word = static_cast<std::uint32_t>(random.below(std::uint64_t{1} << (1 + random.below(32))));
      std::memcpy(writer->at(static_cast<std::uint32_t>(random.below(usedHeaderBytes / 4) * 4)), &word, 4);
    }

    // 20 writes with 7 reads between them, so that the damaged ring is used from both ends. The
    // results do not matter, only that each call returns.
    for (int count = 0; count < 20; ++count) {
      write(writer, packet);
      if (count % 3 == 0) read(reader);
    }
    // A newcomer may be refused, and in the unicast rounds its mode does not even match.
    if (const Region late = readerOf(multicast)) read(late);
    if (!SHM_is_unusable(*writer)) continue;
    ++foundUnusable;
    EXPECT_FALSE(write(writer, packet));
    // Told to wait, yet it must report the state at once and not sit out its patience.
    EXPECT_EQ(read(reader, true), "unusable");
  }
  // Makes sure that the noise did enough damage for the two checks above to have run often.
  EXPECT_GT(foundUnusable, 50);
}

}  // namespace
}  // namespace kx::twb
