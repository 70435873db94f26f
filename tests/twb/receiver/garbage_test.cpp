// No packet may crash the receiver, stall one of its threads, or harm a stream that it does not name.
#include <atomic>
#include <cstdlib>

#include "tests/twb/receiver/receiving.h"

namespace receiving {
namespace {

constexpr int BurstLength = 100;  // what the wire and the socket take without loss

// KX_GARBAGE_PACKETS makes a run longer.
int garbagePackets() {
  const char* count = std::getenv("KX_GARBAGE_PACKETS");
  return count != nullptr ? std::atoi(count) : 10000;
}

Bytes contentFor(const ScriptedSender& from, Garbage& garbage) {
  Bytes tag;
  switch (from.info.mode & mode::Name) {
    case mode::Label: tag = labelTag(garbage.below(2)); break;
    case mode::Bitmap: tag = bitmapTag(garbage.bytes(1 + garbage.below(254))); break;
    case mode::Name: tag = garbage.below(2) == 0 ? nameTag("flow") : nameInsideTag(4, 2); break;
  }
  const Bytes block = propertyBlock({{Property::Kind::int32, "a", u32(1)},
                                     {Property::Kind::real, "", u64(2)},
                                     {Property::Kind::bytes, "name", "value"}});
  return tag + (from.info.properties ? block : "") + "..flow" + garbage.bytes(garbage.below(40));
}

// The next packets of a stream: one of each type, with every option and both kinds of payload.
std::vector<Packet> samplesOf(ScriptedSender& from, Garbage& garbage, const Bytes& receiver) {
  std::vector<Packet> samples = from.pieces(contentFor(from, garbage) + garbage.bytes(100), 100);
  Packet batch = from.batch({contentFor(from, garbage), contentFor(from, garbage)});
  batch.optionsByte = OptionsPresent | OptionsCarryTimes;
  for (const Option& option : {fastAckOption(true), sourceAddressOption("10.77.0.1", 1),
                               timestampOption({1, 2}), Option{OptionType::authentication, "secret"}})
    batch.set(option);
  Packet spm = from.spm(garbage.below(20) == 0);
  spm.set(checkpointsOption({{from.lead, 3}, {from.lead - 1, 2}}));
  spm.set(receiverControlOption({from.spmSequence, 5, {{ReceiverControl::Action::suspendNaks, receiver}}}));
  Packet ack = from.foreignNak({from.lead, from.lead + 1});
  ack.type = Type::ack;
  ack.set(receiverReportOption({}));
  samples.insert(samples.end(),
                 {batch, spm, from.rdata(from.lead - 1), from.ncf({from.lead + 1, from.lead + 2}),
                  from.foreignNak({from.lead + 1, from.lead + 3}), ack});
  return samples;
}

void giveRandomTerms(ScriptedSender& from, Garbage& garbage) {
  constexpr std::uint8_t Modes[] = {mode::Unreliable, mode::Reliable, mode::Primary, mode::Backup,
                                    mode::BackupWithReplay};
  const std::uint8_t reliability = Modes[garbage.below(std::size(Modes))];
  StreamInfo& info = from.info;
  info.mode = reliability | garbage.below(4) * mode::Bitmap;
  info.feedback = static_cast<Feedback>(1 + garbage.below(3));
  info.properties = garbage.below(2) == 0;
  info.receiverRecords = garbage.below(2) == 0;
  info.heartbeatTimeoutMilli = 200;
  info.extensions = {{1, "x"}};
  if (garbage.below(4) == 0) info.destinationId = 1;
  if (garbage.below(4) == 0) from.join = 1;
  from.unicast = garbage.below(20) == 0;
  from.messageInfo = {1, 1, reliability};
  from.format = info.properties                 ? Format::withProperties
                : (info.mode & mode::Name) != 0 ? Format::tagged
                                                : Format::plain;
  from.gsi.replace(0, 4, garbage.bytes(4));
}

// A block of two gigabytes takes a sanitizer half a second.
bool asksForMuchMemory(const Bytes& bytes) try {
  Reader options(std::string_view(bytes).substr(26));
  Reader payload(std::string_view(bytes).substr(24 + options.u16()));
  payload.take(3);
  const bool isPiece = payload.u8() != 0;
  payload.u32();
  return isPiece && payload.u32() >= 16 << 20;
} catch (const std::exception&) {
  return false;
}

class GarbageRun : public Receiving {
 protected:
  // Each new sender has another source port, since one bad packet bans its sender.
  template <typename Spoil>
  void sendGarbage(const Texts& topics, Spoil spoil, const std::function<void()>& afterEachBurst) {
    const Bytes receiver = receiverId();
    for (int sent = 0, burst = 0; sent < garbagePackets();) {
      ScriptedSender from = sender(topics[garbage.below(topics.size())]);
      giveRandomTerms(from, garbage);
      for (int round = 0; round < 2; ++round) {
        for (const Packet& sample : samplesOf(from, garbage, receiver)) {
          const Bytes bytes = spoil(encode(sample));
          if (asksForMuchMemory(bytes)) continue;
          from.sendBytes(bytes);
          ++sent, ++burst;
        }
      }
      if (burst < BurstLength) continue;
      burst = 0;
      afterEachBurst();
      if (HasFailure()) return;
    }
  }

  Garbage garbage{15};
};

void expectNumbered(const Texts& messages, std::size_t count) {
  ASSERT_EQ(messages.size(), count);
  for (std::size_t index = 0; index < count; ++index) ASSERT_EQ(numberOf(messages[index]), index);
}

TEST_F(GarbageRun, OfOtherStreamsLeavesARunningOneWhole) {
  start({"REJECTEDSTREAMTIMEOUT=100"});
  Inbox& inbox = subscribe("the running stream");
  ScriptedSender running = sender("the running stream");
  std::size_t count = 0;
  const auto goOn = [&] {
    running.send(running.batch({numberedMessage(count++, 50)}));
    running.send(running.pieces(numberedMessage(count++, 300), 100));
    settle();
  };
  goOn();
  sendGarbage(
      {"other"},
      [&](const Bytes& bytes) {
        return garbage.below(4) == 0 ? garbage.bytes(garbage.below(200)) : garbage.mutated(bytes);
      },
      goOn);
  expectNumbered(inbox.messages(count), count);
  EXPECT_EQ(inbox.lost(), 0);
  EXPECT_GE(statistics().total_packets_received, garbagePackets() * 0.99);
}

TEST_F(GarbageRun, OnASecondConnectionLeavesATcpStreamWhole) {
  listenForUnicast(VYR_TCP);
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender running = sender("t", ownAddress(), Carrier::tcp);
  constexpr std::size_t Rounds = 20;
  for (std::size_t round = 0; round < Rounds; ++round) {
    running.send(running.pieces(numberedMessage(round, 3000), 1000));
    ScriptedSender other = sender("other", ownAddress(), Carrier::tcp);
    // With true lengths, so that the connection lasts; then without.
    for (const Packet& sample : samplesOf(other, garbage, "receiver")) {
      Bytes bytes = garbage.mutated(encode(sample, Carrier::tcp), 8);
      other.sendBytes(bytes.replace(6, 2, u16(bytes.size())));
    }
    other.sendBytes(garbage.bytes(500));
  }
  expectNumbered(inbox.messages(Rounds), Rounds);
  EXPECT_EQ(inbox.events(VYR_NEW_SOURCE).size(), 1u);
}

// Reads all that a delivered message points to.
void readWhole(const vyrMessage* message, void* user) {
  vyrMessageProperty properties[4];
  std::int32_t count = 0;
  ASSERT_EQ(vyrRxGetMessageProperties(message, &count, properties, 4, nullptr), 0);
  Bytes read(static_cast<const char*>(message->data), message->length);
  read += message->stream_info->topic_name;
  ++*static_cast<std::atomic<int>*>(user);
}

TEST_F(GarbageRun, ForOurOwnTopicsSpoilsOnlyItsStreams) {
  start({"NACKRETRIESNCF=1", "NACKTIMEOUTNCF=20", "REJECTEDSTREAMTIMEOUT=100", "LATENCYMONSAMPLERATE=1000"});
  const Texts names{"unreliable", "unordered", "ordered", "failover"};
  constexpr int Levels[] = {VYR_UNRELIABLE, VYR_RELIABLE_NOT_ORDERED, VYR_RELIABLE_ORDERED,
                            VYR_RELIABLE_FAILOVER};
  static std::atomic<int> delivered;
  auto latency = defaults<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  latency.monitor_level = 3;
  std::vector<Inbox*> topics;
  for (std::size_t index = 0; index < names.size(); ++index) {
    Inbox& inbox = *topics.emplace_back(&subscribe(names[index], [&](auto& topic) {
      topic.reliability_level = Levels[index];
      topic.filter_by_stream_mode = VYR_FILTER_BY_STREAM_ALL;
      topic.app_level_ack = topic.msg_sqn_policy = index % 2;
      topic.on_message = readWhole;
      topic.user = &delivered;
    }));
    rx_topic_add_label(&inbox.handle, 1, nullptr);
    rx_topic_add_bitmap_test(&inbox.handle, 100, 0x0F, nullptr);
    rx_topic_add_flow_pattern(&inbox.handle, "f%", nullptr);
    vyrRxSetLatencyMonitoringParams(&inbox.handle, &latency, nullptr);
  }
  // Most packets stay in their stream, and some whole, so that streams live long enough to go wrong.
  sendGarbage(
      names, [&](const Bytes& bytes) { return garbage.below(3) == 0 ? bytes : garbage.mutated(bytes, 14); },
      [&] { settle(); });
  EXPECT_GT(delivered, 100);

  for (Inbox* inbox : topics) close(*inbox);
  for (std::size_t index = 0; index < names.size(); ++index) {
    Inbox& inbox = subscribe(names[index], [&](auto& topic) { topic.reliability_level = Levels[index]; });
    ScriptedSender from = sender(names[index]);
    from.info.mode = mode::Primary;
    from.messageInfo = {1, 1, mode::Primary};
    from.send(from.pieces(numberedMessage(0, 300), 100));
    expectNumbered(inbox.messages(1), 1);
  }
  // But for the one into which the port receives.
  EXPECT_TRUE(eventually([&] { return statistics().buffers_in_use == 1; }));
}

}  // namespace
}  // namespace receiving
