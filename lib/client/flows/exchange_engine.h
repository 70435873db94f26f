// Turns a verb into request segments and the reply back into its results.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_xa.h>

#include <cstdint>

#include "lib/client/flows/open_options.h"
#include "lib/client/flows/protocol.h"

namespace kx {

struct RKXC;
struct Work;

struct PutBuffer {
  const void* Data;
  std::int32_t Length;
};

// The arguments of one verb. Each uses the members of its group and leaves the others alone.
struct VerbRequest {
  SegmentType Type;

  // The application's handle; open and subscribe return theirs here.
  std::int32_t* ObjectHandle = nullptr;

  // connect
  const char* QMgrName = nullptr;
  KXCNO* Cno = nullptr;
  std::uint32_t ConnectOptions = 0;

  // open, put one
  KXOD* Od = nullptr;
  LPOO* OpenOptions = nullptr;

  std::int32_t CloseOptions = 0;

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

  // service provider; the structures are in the form that travels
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
  const XID* Xid = nullptr;
  const char* XaInfo = nullptr;
  XID* RecoveredXids = nullptr;
  std::int32_t* RecoveredCount = nullptr;
  std::int32_t* XaHandle = nullptr;
  std::int32_t* XaReturnValue = nullptr;
};

// Completion code and reason start at 0. `servedLocally`, where given, tells that the multicast layer did the
// work. The result is the internal code of a broken or refused exchange, else 0.
std::int32_t rcafCallQMgr(Work* work, RKXC* connection, bool* servedLocally, VerbRequest& request,
                          std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
