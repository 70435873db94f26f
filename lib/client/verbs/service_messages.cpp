// Put and get through the service programming interface.
#include <algorithm>
#include <cstring>
#include <vector>

#include "lib/client/records/flow_structure_lengths.h"
#include "lib/client/verbs/get_call.h"
#include "lib/client/verbs/service_request.h"
#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/wait_interval.h"
#include "lib/wire/structure_wire_forms.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// A copy of the in/out structure, which holds the message descriptor and the options. Hooks and repeated gets
// change them, so the copy goes out, and the caller's structure takes over what came of it.
struct MessageStructure {
  std::vector<char> bytes;
  KXMD* descriptor = nullptr;
  char* options = nullptr;  // as they travel
  std::size_t optionsLength = 0;

  void giveTo(void* inOut) const { std::ranges::copy(bytes, static_cast<char*>(inOut)); }
};

// False when the structure does not hold them; the verb has failed then.
bool copyMessageStructure(VerbFrame& verb, const ServiceRequest& request,
                          decltype(GetPMOLength)* lengthOfOptions, MessageStructure* copy) {
  constexpr std::size_t versionPlace = 4;
  const SpiBlock block = spiBlockAt(request.inOut);
  const RSES& session = *verb.work->pSess;
  const std::size_t descriptorLength =
      GetMDLength(session, block.number(spiMessageDescriptor + versionPlace), verb.compCode, verb.reason);
  if (descriptorLength == 0) return false;
  const std::size_t optionsPlace = spiMessageDescriptor + descriptorLength;
  copy->optionsLength =
      lengthOfOptions(session, block.number(optionsPlace + versionPlace), verb.compCode, verb.reason);
  if (copy->optionsLength == 0) return false;
  if (block.lengthFrom(optionsPlace) < copy->optionsLength) {
    verb.fail(KXRC_BUFFER_LENGTH_INVALID);
    return false;
  }
  copy->bytes.assign(block.data, block.data + block.length);
  copy->descriptor = reinterpret_cast<KXMD*>(copy->bytes.data() + spiMessageDescriptor);
  copy->options = copy->bytes.data() + optionsPlace;
  return true;
}

// ---- Put ----

// The in structure with other data than the caller's.
std::vector<char> withData(const SpiBlock& in, const void* data, std::int32_t dataLength) {
  constexpr std::int32_t roomOfHeader = 36;
  const std::size_t headerLength = in.version == 1 ? 24 : in.version == 2 ? 28 : spiPutData;
  const std::int32_t length = roomOfHeader + dataLength;
  std::vector<char> changed(static_cast<std::size_t>(length));
  std::memcpy(changed.data(), in.data, std::min(headerLength, in.lengthFrom(0)));
  std::memcpy(changed.data() + offsetof(SpiHeader, length), &length, sizeof length);
  std::memcpy(changed.data() + spiPutDataLength, &dataLength, sizeof dataLength);
  std::memcpy(changed.data() + spiPutData, data, static_cast<std::size_t>(dataLength));
  return changed;
}

// The message as the hooks of message protection see it.
struct MessageToProtect {
  KXHCONN* hconn;
  KXHOBJ* hobj;
  KXMD* descriptor;
  KXPMO* options;
  std::int32_t length;
  void* data;

  auto addresses() { return std::tuple(hconn, hobj, &descriptor, &options, &length, &data); }
};

// Takes what the hook made of the message into the request. The caller's data stay as they are.
void takeProtected(const MessageToProtect& put, const SpiBlock& in, MessageStructure* message,
                   std::vector<char>* changedIn) {
  if (put.descriptor != message->descriptor) {
    const std::int32_t version = message->descriptor->Version;
    std::memcpy(message->descriptor, put.descriptor,
                nativeLength<KXMD>(std::min(version, put.descriptor->Version)));
    message->descriptor->Version = version;
  }
  toWire(*put.options, message->options, message->optionsLength);
  if (put.data != in.data + spiPutData || put.length != in.number(spiPutDataLength))
    *changedIn = withData(in, put.data, put.length);
}

}  // namespace

void servePut(VerbFrame& verb, ServiceRequest& request) {
  MessageStructure message;
  if (!copyMessageStructure(verb, request, GetPMOLength, &message)) return;
  KXPMO options = readWire<KXPMO>(message.options, message.optionsLength);
  const bool inSyncpoint = isInSyncpoint(verb, options);
  if (inSyncpoint && !joinUnitOfWork(verb)) return;

  VerbRequest flow = request.flow();
  flow.SpiInOut = message.bytes.data();
  const SpiBlock in = spiBlockAt(request.in);
  std::vector<char> changedIn;
  MessageToProtect put{&request.hconn,
                       request.hobj,
                       message.descriptor,
                       &options,
                       in.number(spiPutDataLength),
                       const_cast<char*>(in.data) + spiPutData};
  if (areHooksDue(verb)) {
    if (!serviceHookBefore(verb, messageProtectionHooks.skxxPutBefore, put.addresses())) return;
    takeProtected(put, in, &message, &changedIn);
    if (!changedIn.empty()) flow.SpiIn = changedIn.data();
  }
  exchange(verb, flow);
  KXPMO withoutRecords = options;  // their offset does not count from a copy
  withoutRecords.RecsPresent = 0;
  concludePut(verb, inSyncpoint, withoutRecords, message.descriptor, request.hobj);

  hookAfter(verb, messageProtectionHooks.skxxPutAfter, put.addresses());
  if (!verb.failed()) message.giveTo(request.inOut);
}

// ---- Get ----

void serveGet(VerbFrame& verb, ServiceRequest& request) {
  MessageStructure message;
  if (!copyMessageStructure(verb, request, GetGMOLength, &message)) return;
  auto* options = reinterpret_cast<KXGMO*>(message.options);
  VerbRequest flow = request.flow();
  flow.SpiInOut = message.bytes.data();

  std::int32_t dataLength = 0;
  GetCall get{request.hconn,
              *request.hobj,
              message.descriptor,
              options,
              spiBlockAt(request.in).number(spiGetBufferLength),
              static_cast<char*>(request.out) + spiGetData,
              &dataLength,
              nullptr};
  const auto mayTake = [&] { return !isInSyncpoint(verb, *options) || checkUnitOfWork(verb); };
  if (!mayTake() || !serviceHookBefore(verb, messageProtectionHooks.skxxGetBefore, get.addresses())) return;

  WaitInterval wait(*verb.connection, *options);
  exchange(verb, flow);
  while (isReconnected(verb) && mayTake()) {
    wait.shorten();
    options->WaitInterval = wait.left();
    exchange(verb, flow);
  }
  options->WaitInterval = wait.whole();

  const std::int32_t received = spiBlockAt(request.out).number(spiGetDataLength);
  dataLength = received;
  unprotect(verb, get);
  if (verb.failed()) return;
  if (dataLength != received)
    std::memcpy(static_cast<char*>(request.out) + spiGetDataLength, &dataLength, sizeof dataLength);
  noteMessageTaken(verb, *options, *message.descriptor);
  message.giveTo(request.inOut);
}

}  // namespace kx
