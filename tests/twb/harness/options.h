// The options of a packet: `...Option` makes one, `...Of` reads it from a packet.
#pragma once

#include "tests/twb/harness/packet.h"

namespace harness {

// The mode byte is one of these, with at most one kind of Brisklane tag.
namespace mode {
inline constexpr std::uint8_t Unreliable = 0, Reliable = 1, Failover = 4, Primary = 5, Backup = 6;
inline constexpr std::uint8_t BackupWithReplay = 7;
inline constexpr std::uint8_t Label = 0x80, Bitmap = 0x40, Name = 0xC0;
}  // namespace mode

enum class Feedback : std::uint8_t { ack = 1, nak = 2, waitForOneAck = 3 };
enum class Handshake : std::uint8_t { inProgress = 1, rejected = 2, accepted = 3 };

// What a transmitter tells of a stream. Multicast and unicast streams have an option each for it.
struct StreamInfo {
  std::string destination{};  // the group, or the receiver
  std::uint16_t dataPort = 0;
  std::uint16_t destinationRepairPort = 0;
  std::uint8_t mode = mode::Reliable;
  Feedback feedback = Feedback::nak;
  std::uint32_t heartbeatTimeoutMilli = 60000;
  std::uint8_t ackRequest = 0;
  std::uint16_t ackWindow = 0;
  std::uint32_t ackIntervalMilli = 0;
  bool receiverRecords = false;
  bool orderInformation = false;
  bool properties = false;

  // Not unicast
  struct Extension {
    std::uint8_t type;
    Bytes data;
  };
  std::vector<Extension> extensions{};
  std::optional<std::uint16_t> destinationId{};  // MBU
  bool probe = false;                            // MBU

  // Unicast
  Handshake status = Handshake::inProgress;
  std::uint16_t transmitterRepairPort = 0;
  Bytes p2pId{};
};
Option streamInfoOption(const StreamInfo& info);
Option unicastInfoOption(const StreamInfo& info);
StreamInfo streamInfoOf(const Packet& packet);  // from whichever of the two it has

// A receiver's answer to a unicast handshake.
struct Response {
  Handshake status = Handshake::accepted;
  std::string receiver{};
};
Option responseOption(const Response& response);
Response responseOf(const Packet& packet);

struct MessageInfo {
  std::uint64_t oldest = 1;
  std::uint64_t first = 1;
  std::uint8_t reliability = mode::Reliable;
};
Option messageInfoOption(const MessageInfo& info);
MessageInfo messageInfoOf(const Packet& packet);

struct Checkpoint {
  std::uint32_t sequence;
  std::uint64_t nextMessage;
};
Option checkpointsOption(const std::vector<Checkpoint>& checkpoints);
std::vector<Checkpoint> checkpointsOf(const Packet& packet);

struct Timestamp {
  double submitted = 0;
  double sent = 0;
};
Option timestampOption(const Timestamp& times);
Timestamp timestampOf(const Packet& packet);

struct ReceiverReport {
  Bytes receiver = "receiver";  // 8 bytes
  std::int8_t bufferUse = 0;
  bool mandatory = false;
};
Option receiverReportOption(const ReceiverReport& report);
ReceiverReport receiverReportOf(const Packet& packet);

struct ReceiverControl {
  enum class Action : std::uint8_t { suspendNaks = 1, expel = 2 };
  struct Entry {
    Action action;
    Bytes receiver;
  };
  std::uint32_t sequence = 1;
  std::uint32_t suspensionMilli = 0;
  std::vector<Entry> entries{};
};
Option receiverControlOption(const ReceiverControl& control);

Option nakListOption(const std::vector<std::uint32_t>& sequences);
std::vector<std::uint32_t> nakListOf(const Packet& packet);

Option joinOption(std::uint32_t sequence);
std::uint32_t joinOf(const Packet& packet);

Option sourceAddressOption(const std::string& address, std::uint16_t protocol);
std::string sourceAddressOf(const Packet& packet);

Option finOption();
Option fastAckOption(bool wanted);
Option topicNameOption(const std::string& name);
std::string topicNameOf(const Packet& packet);

}  // namespace harness
