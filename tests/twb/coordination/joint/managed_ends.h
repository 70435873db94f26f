// The ends of the joint runs, with a coordination manager.
#pragma once

#include "tests/temporary_directory.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/joint/series.h"
#include "tests/twb/manager/manager.h"

namespace coordinated {

using namespace joint;
using namespace manager;

// Neither is the instances' own port or group.
inline constexpr char MappedGroup[] = "239.9.8.7";
inline constexpr int MappedPort = 6000;

// The time-outs are reached only by a test that sets its own.
struct Link {
  std::vector<Endpoint> managers;
  int requestTimeoutMilli = 30000;
  int heartbeatTimeoutMilli = 120000;
  int heartbeatIntervalMilli = 50;
};

// The client's first monitoring run comes soon, and a connect is given up after a second.
void hurryClient();

class ClientParameters {
 protected:
  ClientParameters(const Link& link, const std::string& ownAddress);

  std::vector<twbCMServerAddress> addresses_;
  twbCMParameters parameters_;
};

// Each has had event 100 when its constructor returns. Ends with equal links share a client, whose threads
// are on the host of the first: in one process they belong on one host.

class ManagedTransmitter : ClientParameters, public Transmitter {
 public:
  ManagedTransmitter(const Host* onWhich, const Link& link, const Keys& keys = {});
};

// It has joined no group, and listens on one unicast port of the library's choice.
class ManagedReceiver : ClientParameters, public Receiver {
 public:
  ManagedReceiver(const Host* host, const std::string& ownAddress, const Link& link);
  ManagedReceiver(const Host* host, const Link& link);
};

// Topics that know only their name.
Change<vyrTxTopicParameters> mappedOutlet(const std::string& name, int transport = VYR_TRANSPORT_MULTICAST,
                                          int level = TWBCM_TMAP_BASIC);
Change<vyrRxTopicParameters> mappedInbox(const std::string& name, int level = TWBCM_TMAP_BASIC);
// The object name must outlive the creation.
Change<vyrRxTopicParameters> durableInbox(const std::string& name, const char* object);

// A process with a managed receiver and one mapped inbox.
class Subscriber : public Process {
 public:
  // The manager is told this address, else the host's own.
  Subscriber(const Host& host, const Manager& manager, const std::string& topic,
             const std::string& announced = "");

  // "all" when it got the series `mixed` of that length.
  std::string verdict(int messages);
};

// The error code with which a topic's creation fails; 0 when it does not.
int errorOfOutlet(Transmitter& transmitter, const Change<vyrTxTopicParameters>& change);
int errorOfInbox(Receiver& receiver, const Change<vyrRxTopicParameters>& change);

// An empty message store, which is all that a durable topic without a position needs.
class EmptyStore {
 public:
  EmptyStore();
  StoreLocation location(const std::string& topic) const { return {file_, "", topic}; }

 private:
  TemporaryDirectory directory_;
  std::string file_ = directory_.file("store");
};

// A manager on host 1, and on host 0 a transmitter and a receiver with the mapped topic "prices".
struct WatchedPair {
  explicit WatchedPair(Settings settings, const Link& link = {});

  void exchange(int messages);
  void monitorLatency(int level);

  Network network{3};
  Manager manager;
  ManagedTransmitter transmitter;
  ManagedReceiver receiver;
  Inbox inbox;
  Outlet outlet;
  const std::uint64_t txNode, rxNode;
};

}  // namespace coordinated
