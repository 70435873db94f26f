// Turns a verb into request segments and the reply back into its results.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_xa.h>

#include <cstdint>

#include "lib/client/records/open_options.h"
#include "lib/wire/protocol.h"

namespace kx {

struct RKXC;
struct Work;

// The service-provider verbs that the client treats in their own way.
enum SpiVerb : std::int32_t {
  spiPut = 2,
  spiGet = 3,
  spiEndUnitOfWork = 5,
  spiReserveTags = 6,
  spiSubscribe = 7,
  spiCancelGet = 11,
  spiOpen = 12,
  spiProductIds = 13,
  spiSharing = 14,
};

// What one recovery call can ask for: the request tells the length of its reply in one word.
constexpr std::int32_t mostRecoveredXids = (INT32_MAX - 184) / 136;

struct PutBuffer {
  const void* Data;
  std::int32_t Length;
};

// The arguments of one verb. Each uses the members of its group and leaves the others alone. Pointers lead to
// the application's own structures, which change only when the whole reply is there.
struct VerbRequest {
  SegmentType Type;

  // The application's handle; open and subscribe return theirs here. A subscribe may have none.
  std::int32_t* ObjectHandle = nullptr;

  // connect
  const char* QMgrName = nullptr;
  KXCNO* Cno = nullptr;
  std::uint32_t ConnectOptions = 0;

  // open, put one
  KXOD* Od = nullptr;
  std::int32_t OpenOptions = 0;  // those that the verb was called with, whatever exits left in the block
  LPOO* OpenBlock = nullptr;

  std::int32_t CloseOptions = 0;
  std::uint32_t LastReceivedIndex = 0;  // of a close: the last message that has come ahead
  bool IsClosed = false;  // tells that the object is gone, which the multicast side of it may still fail

  // put, put one, get
  KXMD* Md = nullptr;
  KXPMO* Pmo = nullptr;
  const PutBuffer* PutBuffers = nullptr;
  std::int32_t PutBufferCount = 0;
  KXGMO* Gmo = nullptr;
  void* Buffer = nullptr;
  std::int32_t BufferLength = 0;
  std::int32_t* DataLength = nullptr;

  // inquire, set
  const std::int32_t* Selectors = nullptr;
  std::int32_t SelectorCount = 0;
  std::int32_t* IntAttrs = nullptr;
  std::int32_t IntAttrCount = 0;
  char* CharAttrs = nullptr;
  std::int32_t CharAttrLength = 0;

  // service provider; the structures are in the form that travels, each as long as it says itself
  std::int32_t SpiVerb = 0;
  void* SpiInOut = nullptr;
  const void* SpiIn = nullptr;
  void* SpiOut = nullptr;

  // status
  std::int32_t StatusType = 0;
  KXSTS* Sts = nullptr;

  // subscribe, subscription request
  KXSD* Sd = nullptr;
  std::int32_t* SubscriptionHandle = nullptr;
  std::int32_t Action = 0;
  KXSRO* Sro = nullptr;

  // transactions
  std::int32_t Rmid = 0;
  std::int32_t XaFlags = 0;
  const XID32* Xid = nullptr;
  const char* XaInfo = nullptr;
  XID32* RecoveredXids = nullptr;
  std::int32_t* RecoveredCount = nullptr;  // room in, number out
  std::int32_t* XaHandle = nullptr;
  std::int32_t* XaReturnValue = nullptr;
};

// Completion code and reason start at 0. The reason of a transaction call is its return value.
// `servedLocally`, where given, tells that the multicast layer did the work. The result is the internal code
// of the failure that ended the exchange, else 0.
std::int32_t rcafCallQMgr(Work* work, RKXC* connection, bool* servedLocally, VerbRequest& request,
                          std::int32_t* compCode, std::int32_t* reason);

// One service-provider verb while other verbs of the connection may wait for their replies: a single segment
// on a shared socket. The object handle is the queue manager's own.
std::int32_t rcafSPIFlow(Work* work, RKXC* connection, VerbRequest& request, std::int32_t* compCode,
                         std::int32_t* reason);

}  // namespace kx
