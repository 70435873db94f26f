// Eight threads at once. The sanitizers find what goes wrong between them; records that are never freed are
// leaks.
#include <array>
#include <atomic>
#include <random>
#include <thread>
#include <vector>

#include "lib/client/connection/exit_context.h"
#include "tests/client/connection/client_thread.h"

namespace kx {
namespace {

constexpr std::uint32_t boundToThread = KXCNO_HANDLE_SHARE_NONE;
constexpr std::uint32_t blocking = KXCNO_HANDLE_SHARE_BLOCK;
constexpr std::uint32_t notBlocking = KXCNO_HANDLE_SHARE_NO_BLOCK;

// Passes each thread its number, 0 to 7, and joins them all before it returns, so a job may
// capture its caller's locals by reference.
template <typename Job>
void runOnEightThreads(const Job& job) {
  std::vector<std::thread> threads;
  for (unsigned number = 0; number < 8; ++number) threads.emplace_back([&job, number] { job(number); });
  for (auto& thread : threads) thread.join();
}

TEST(ConnectionStress, OneThreadAtATimeHoldsASharedHandle) {
  constexpr int verbsOfAThread = 2000;
  Work* work = useClient();
  for (const std::uint32_t sharing : {blocking, notBlocking}) {
    RKXC* connection = connect(work, sharing);
    int verbs = 0;  // plain: the hold is what guards it
    runOnEightThreads([&](unsigned) {
      Work* own = useClient();
      // Counts down only when the lock succeeds. A refused attempt is repeated, so the total comes
      // to exactly 8 * 2000 = 16000 however often the threads collide.
      for (int left = verbsOfAThread; left > 0;) {
        const LockedConnection lock(own, connection->Hconn);
        if (lock.outcome == done) {
          ++verbs;
          --left;
        } else {
          // A blocking handle makes the thread wait for its turn, so only the handle that does not
          // block may lead here.
          EXPECT_EQ(sharing, notBlocking);
          EXPECT_EQ(lock.outcome, failed(KXRC_CALL_IN_PROGRESS));
        }
      }
    });
    EXPECT_EQ(verbs, 8 * verbsOfAThread);
    EXPECT_EQ(disconnect(work, connection->Hconn), done);
  }
}

// Handles that all threads use, disconnect and replace.
class SharedHandles {
 public:
  SharedHandles() {
    Work* work = useClient();
    for (std::size_t i = 0; i < handles_.size(); ++i) handles_[i] = connectAny(work, i);
  }
  ~SharedHandles() {
    for (const std::int32_t hconn : handles_) EXPECT_EQ(disconnect(useClient(), hconn), done);
  }

  // The handle may be replaced and disconnected as soon as it has been read, which is why
  // useHandle accepts an invalid one.
  std::int32_t any(std::size_t choice) const { return handles_[choice % handles_.size()]; }

  void replace(Work* work, std::size_t choice) {
    // The new connection exists before the exchange, so a slot never holds a handle that was
    // already disconnected. The exchange gives each old handle to one thread alone, which then
    // disconnects it once.
    const std::int32_t old = handles_[choice % handles_.size()].exchange(connectAny(work, choice));
    while (disconnect(work, old) == failed(KXRC_CALL_IN_PROGRESS)) std::this_thread::yield();
  }

 private:
  static std::int32_t connectAny(Work* work, std::size_t choice) {
    // The number of slots is even, so a replacement keeps the sharing of its slot: choice 7 goes
    // to slot 3, and both are odd, hence not blocking.
    const std::uint32_t sharing = choice % 2 == 0 ? blocking : notBlocking;
    return connect(work, sharing | KXCNO_ALL_CONVERSATIONS_SHARE)->Hconn;
  }

  std::array<std::atomic<std::int32_t>, 4> handles_;
};

void useHandle(Work* work, std::int32_t hconn) {
  const LockedConnection lock(work, hconn);
  if (lock.record == nullptr) {
    EXPECT_TRUE(lock.outcome == failed(KXRC_CONNECTION_HANDLE_INVALID) ||
                lock.outcome == failed(KXRC_CALL_IN_PROGRESS))
        << lock.outcome;
    return;
  }
  EXPECT_EQ(lock.outcome, done);
  const ExitContextScope context(work, lock.record);
  // Inside the exit context the same thread can lock the connection that it already holds, even
  // where the handle does not block.
  EXPECT_EQ(LockedConnection(work, hconn).outcome, done);
}

void shareSocket(Work* work) {
  const LockedConnection own(work, connect(work, boundToThread, "QM2")->Hconn);
  RKXC *toShare = nullptr, *toWaitFor = nullptr;
  rccFindShareableConnection(own.record, &toShare, &toWaitFor);
  if (toShare == nullptr) return;
  EXPECT_EQ(toShare->ConvClassNumber, 0);
  rccEndSharingConnect(toShare);
}

TEST(ConnectionStress, ConnectionsComeAndGoWhileOthersUseThem) {
  SharedHandles handles;
  runOnEightThreads([&](unsigned seed) {
    // A seed of 0 would count as 1 for this generator and give two threads the same sequence;
    // adding one yields the distinct seeds 1 to 8. The inner threads may use it by reference
    // because each is joined before the next starts.
    std::minstd_rand random(seed + 1);
    for (int life = 0; life < 10; ++life) {
      std::thread([&] {  // which leaves connections behind
        Work* work = useClient();
        connect(work, boundToThread, "QM1");
        shareSocket(work);
        for (int verb = 0; verb < 40; ++verb) {
          if (random() % 8 == 0)
            handles.replace(work, random());
          else
            useHandle(work, handles.any(random()));
        }
      })
          .join();
    }
  });
}

}  // namespace
}  // namespace kx
