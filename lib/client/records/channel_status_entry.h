// What a channel instance is, where it goes, what it agreed and how much it has moved.
#pragma once

#include <atomic>
#include <cstdint>

namespace kx {

struct ChannelDefinition;
struct Work;

constexpr std::uint8_t channelAllocated = 1;
constexpr std::uint8_t channelStarted = 2;
constexpr std::uint8_t channelEnded = 3;

// Values of RSTE::Substate while an operation runs.
constexpr std::uint32_t substateSend = 200;
constexpr std::uint32_t substateReceive = 300;
constexpr std::uint32_t substateConnect = 1250;
constexpr std::uint32_t substateTlsHandshake = 1300;
constexpr std::uint32_t substateNameLookup = 1400;
constexpr std::uint32_t substateCompression = 1800;

// Traffic of one direction. Sessions that share a socket share the entry, so several threads count in it.
struct SegmentCounters {
  std::atomic<std::uint32_t> Segments{0};  // since the last session start
  std::atomic<std::uint32_t> Bytes{0};
  std::atomic<std::uint16_t> EverSegments{0};  // never cleared
};

// How long the channel's exits take, in microseconds. The last four only while statistics are on.
struct ExitTimes {
  std::int32_t ShortTerm = 0;
  std::int32_t LongTerm = 0;
  std::int64_t Minimum = 0;
  std::int64_t Maximum = 0;
  std::uint32_t Count = 0;
  double Sum = 0;
};

// An average over the last few sampled segments, and one over many.
struct SampledAverage {
  std::atomic<std::uint32_t> ShortTerm{0};
  std::atomic<std::uint32_t> LongTerm{0};
};

struct CompressionStatistics {
  std::atomic<std::uint32_t> HeaderCode{0};  // what the last segment was coded with
  std::atomic<std::uint32_t> MessageCode{0};
  SampledAverage Rate;  // saved, in percent
  SampledAverage Time;  // in microseconds

  void noteCodes(std::int32_t header, std::int32_t message) {
    HeaderCode.store(static_cast<std::uint32_t>(header), std::memory_order_relaxed);
    MessageCode.store(static_cast<std::uint32_t>(message), std::memory_order_relaxed);
  }
};

struct KeyResetCounters {
  std::atomic<std::uint32_t> Count{0};
  std::atomic<std::uint32_t> LastTime{0};  // seconds since 1970-01-01
};

struct RSTE {
  char EyeCatcher[4]{'R', 'S', 'T', 'E'};
  std::int32_t Version = 4;
  char ChannelName[20]{};
  std::uint16_t Attributes = 0;
  char ConnectionName[264]{};
  std::int32_t BatchSize = 0;
  std::int32_t HeartbeatInterval = 0;
  std::int32_t NonPersistentMsgSpeed = 0;
  char PartnerQMgrName[48]{};
  char LocalAddress[48]{};
  std::uint32_t ThreadNumber = 0;
  std::uint32_t TlsProtocol = 0;
  std::int32_t HdrCompression = 0;
  std::int32_t MsgCompression = 0;
  char PartnerSubjectName[256]{};  // of its certificate
  char PartnerIssuerName[256]{};
  KeyResetCounters KeyResets;
  char PartnerProductId[12]{};
  SegmentCounters Sent;
  SegmentCounters Received;
  std::int64_t CreationTime = 0;  // seconds since 1970-01-01
  std::uint8_t State = 0;
  std::uint32_t ProcessId = 0;
  std::uint32_t ThreadId = 0;
  std::atomic<std::uint32_t> Substate{0};
  std::uint32_t MonitoringLevel = 0;
  ExitTimes Exits;
  CompressionStatistics Compression;
};

constexpr std::uint16_t statusAttributeNotLu62 = 0x100;

}  // namespace kx
