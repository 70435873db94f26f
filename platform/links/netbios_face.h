// The NetBIOS call over local links. All adapter numbers mean the same adapter, and no command has a
// time-out.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

constexpr std::size_t netbiosNameLength = 16;
constexpr std::uint32_t longestNetbiosMessage = 65535;

enum class NetbiosCommand : std::uint8_t {
  call = 0x10,
  listen = 0x11,
  hangUp = 0x12,
  send = 0x14,
  receive = 0x15,
  addName = 0x30,
  reset = 0x32,
};

constexpr std::uint8_t netbiosOk = 0x00;
constexpr std::uint8_t netbiosIllegalCommand = 0x03;
constexpr std::uint8_t netbiosIncomplete = 0x06;  // the rest of the message waits for the next receive
constexpr std::uint8_t netbiosNoSuchSession = 0x08;
constexpr std::uint8_t netbiosNoResources = 0x09;
constexpr std::uint8_t netbiosSessionClosed = 0x0A;
constexpr std::uint8_t netbiosCancelled = 0x0B;
constexpr std::uint8_t netbiosNameThereAlready = 0x0D;
constexpr std::uint8_t netbiosNameTableFull = 0x0E;
constexpr std::uint8_t netbiosSessionTableFull = 0x11;
constexpr std::uint8_t netbiosNobodyListens = 0x14;
constexpr std::uint8_t netbiosNameNotAdded = 0x15;
constexpr std::uint8_t netbiosNameTaken = 0x16;
constexpr std::uint8_t netbiosSessionAborted = 0x18;
constexpr std::uint8_t netbiosNameOfOtherEnvironment = 0x30;
constexpr std::uint8_t netbiosNotInstalled = 0xFB;

// Where a reset finds its limits in the call name; 0 asks for the most.
constexpr std::size_t resetSessionsByte = 0;
constexpr std::size_t resetNamesByte = 2;

// The network control block: one command and its outcome.
struct NCB {
  NetbiosCommand Command{};
  std::uint8_t ReturnCode = 0;
  std::uint8_t SessionNumber = 0;
  char* Buffer = nullptr;
  std::uint16_t Length = 0;            // of a receive: room in, bytes out
  char CallName[netbiosNameLength]{};  // the partner's
  char Name[netbiosNameLength]{};
  std::uint8_t ReceiveTimeout = 0;  // in half seconds
  std::uint8_t SendTimeout = 0;
  std::uint8_t AdapterNumber = 0;
};

// Returns when the command is complete, with its return code.
std::uint8_t Netbios(NCB* ncb);

}  // namespace kx
