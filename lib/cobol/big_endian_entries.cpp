#include "lib/cobol/big_endian_entries.h"

#include <algorithm>

#include "lib/client/flows/structure_records.h"
#include "lib/cobol/byte_order.h"
#include "platform/common/trace.h"
#include "platform/utilities/message_headers.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

// What the caller's last arguments say: whether to turn integers, and where the verb answers.
struct Call {
  std::int32_t swap;
  std::int32_t* compCode;
  std::int32_t* reason;

  template <typename Integer>
  Integer value(const Integer* integer) const {
    return swap != 0 ? turned(*integer) : *integer;
  }
};

// Issues the verb while what it takes by address is in the library's order.
template <typename Verb, typename... Addresses>
void issue(const Call& call, const Verb& verb, Addresses... addresses) {
  if (call.swap == 0) return verb();
  (zsbSwap(addresses, toLibrary), ...);
  verb();
  const ByteTurn back{.back = true, .reason = *call.reason};
  (zsbSwap(addresses, back), ...);
  zsbSwap(call.compCode, back);
  zsbSwap(call.reason, back);
}

// The name of a property in the library's order. The caller's descriptor stays as it is.
class PropertyName {
 public:
  PropertyName(const Call& call, const KXCHARV* name) : given_(name != nullptr) {
    if (!given_) return;
    copy_ = *name;
    if (call.swap != 0) zsbSwap(&copy_, toLibrary);
    // An offset counts from the caller's descriptor.
    copy_.StringPtr = stringAddress(name, copy_);
    copy_.StringOffset = 0;
  }
  operator KXCHARV*() { return given_ ? &copy_ : nullptr; }

 private:
  bool given_;
  KXCHARV copy_{};
};

// ---- Attributes ----

// None when the verb refuses their number.
std::span<std::int32_t> attributeWords(std::int32_t* words, std::int32_t count) {
  constexpr std::int32_t mostAttributes = 256;
  if (words == nullptr || count < 0 || count > mostAttributes) return {};
  return {words, static_cast<std::size_t>(count)};
}

// How many of the selectors, still in the caller's order, ask for an integer.
std::size_t integerSelectors(const Call& call, std::span<const std::int32_t> selectors) {
  return static_cast<std::size_t>(
      std::count_if(selectors.begin(), selectors.end(),
                    [&](const std::int32_t& selector) { return call.value(&selector) <= KXIA_LAST; }));
}

// ---- Answers for the queues of a list ----

// Those that the object descriptor and the put options have in common, once both are in the library's order.
std::span<std::int32_t> commonResponses(const KXOD* od, const KXPMO* pmo) {
  if (od == nullptr || pmo == nullptr || od->Version < 2 || pmo->Version < 2) return {};
  KXResponseRecord* responses = recordsAt(od, od->ResponseRecOffset, od->ResponseRecPtr);
  if (responses == nullptr || responses != recordsAt(pmo, pmo->ResponseRecOffset, pmo->ResponseRecPtr))
    return {};
  const std::int32_t count = std::max(std::min(od->RecsPresent, pmo->RecsPresent), 0);
  return {&responses->CompCode, static_cast<std::size_t>(count) * 2};
}

// ---- Connects may be the first calls of a thread ----

// The verb itself refuses a forked process.
bool prepareThread() {
  return xihQueryThreadEntry2() != nullptr || inForkedProcess() ||
         xcsInitialize(initialiseBlockOnly, 0, 0, nullptr, nullptr) == rcOk;
}

void refuseThread(const Call& call) {
  const auto refuse = [&] {
    *call.compCode = KXCC_FAILED;
    *call.reason = KXRC_CONNECTION_BROKEN;
  };
  issue(call, refuse);
}

}  // namespace

void zsbKXBACK(const KXHCONN* hconn, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 577);
  const Call call{swap, compCode, reason};
  issue(call, [&] { reqKXInterface->KXBACK(call.value(hconn), compCode, reason); });
}

void zsbKXBEGIN(const KXHCONN* hconn, KXBO* options, std::int32_t swap, std::int32_t* compCode,
                std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 578);
  const Call call{swap, compCode, reason};
  issue(
      call, [&] { reqKXInterface->KXBEGIN(call.value(hconn), options, compCode, reason); }, options);
}

void zsbKXBUFMH(const KXHCONN* hconn, const KXHMSG* message, KXBMHO* options, KXMD* md,
                const std::int32_t* length, void* buffer, std::int32_t* dataLength, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 600);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXBUFMH(call.value(hconn), call.value(message), options, md, call.value(length), buffer,
                            dataLength, compCode, reason);
  };
  issue(call, verb, options, md, dataLength);
}

void zsbKXCB(const KXHCONN* hconn, const std::int32_t* operation, KXCBD* callback, const KXHOBJ* hobj,
             KXMD* md, KXGMO* gmo, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 589);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXCB(call.value(hconn), call.value(operation), callback, call.value(hobj), md, gmo,
                         compCode, reason);
  };
  issue(call, verb, callback, md, gmo);
}

void zsbKXCLOSE(const KXHCONN* hconn, KXHOBJ* hobj, const std::int32_t* options, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 579);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXCLOSE(call.value(hconn), hobj, call.value(options), compCode, reason);
  };
  issue(call, verb, hobj);
}

void zsbKXCMIT(const KXHCONN* hconn, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 580);
  const Call call{swap, compCode, reason};
  issue(call, [&] { reqKXInterface->KXCMIT(call.value(hconn), compCode, reason); });
}

void zsbKXCONN(const char* qmName, KXHCONN* hconn, std::int32_t swap, const void*, std::int32_t* compCode,
               std::int32_t* reason) {
  const Call call{swap, compCode, reason};
  if (!prepareThread()) return refuseThread(call);
  const FunctionTrace trace(componentEntry, 581);
  issue(
      call, [&] { reqKXInterface->KXCONN(qmName, hconn, compCode, reason); }, hconn);
}

void zsbKXCONNX(const char* qmName, KXCNO* options, KXHCONN* hconn, std::int32_t swap, const void*,
                std::int32_t* compCode, std::int32_t* reason) {
  const Call call{swap, compCode, reason};
  if (!prepareThread()) return refuseThread(call);
  const FunctionTrace trace(componentEntry, 582);
  issue(
      call, [&] { reqKXInterface->KXCONNX(qmName, options, hconn, compCode, reason); }, options, hconn);
}

void zsbKXCRTMH(const KXHCONN* hconn, KXCMHO* options, KXHMSG* message, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 595);
  const Call call{swap, compCode, reason};
  const auto verb = [&] { reqKXInterface->KXCRTMH(call.value(hconn), options, message, compCode, reason); };
  issue(call, verb, options, message);
}

void zsbKXCTL(const KXHCONN* hconn, const std::int32_t* operation, KXCTLO* options, std::int32_t swap,
              std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 590);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXCTL(call.value(hconn), call.value(operation), options, compCode, reason);
  };
  issue(call, verb, options);
}

void zsbKXDISC(KXHCONN* hconn, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 583);
  const Call call{swap, compCode, reason};
  issue(
      call, [&] { reqKXInterface->KXDISC(hconn, compCode, reason); }, hconn);
}

void zsbKXDLTMH(const KXHCONN* hconn, KXHMSG* message, KXDMHO* options, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 596);
  const Call call{swap, compCode, reason};
  const auto verb = [&] { reqKXInterface->KXDLTMH(call.value(hconn), message, options, compCode, reason); };
  issue(call, verb, message, options);
}

void zsbKXDLTMP(const KXHCONN* hconn, const KXHMSG* message, KXDMPO* options, const KXCHARV* name,
                std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 599);
  const Call call{swap, compCode, reason};
  PropertyName ownName(call, name);
  const auto verb = [&] {
    reqKXInterface->KXDLTMP(call.value(hconn), call.value(message), options, ownName, compCode, reason);
  };
  issue(call, verb, options);
}

void zsbKXGET(const KXHCONN* hconn, const KXHOBJ* hobj, KXMD* md, KXGMO* gmo, const std::int32_t* length,
              void* buffer, std::int32_t* dataLength, std::int32_t swap, std::int32_t* compCode,
              std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 584);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXGET(call.value(hconn), call.value(hobj), md, gmo, call.value(length), buffer,
                          dataLength, compCode, reason);
  };
  issue(call, verb, md, gmo, dataLength);
}

void zsbKXINQ(const KXHCONN* hconn, const KXHOBJ* hobj, const std::int32_t* selectorCount,
              std::int32_t* selectors, const std::int32_t* intAttrCount, std::int32_t* intAttrs,
              const std::int32_t* charAttrLength, char* charAttrs, std::int32_t swap, std::int32_t* compCode,
              std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 585);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXINQ(call.value(hconn), call.value(hobj), call.value(selectorCount), selectors,
                          call.value(intAttrCount), intAttrs, call.value(charAttrLength), charAttrs, compCode,
                          reason);
  };
  const auto asked = attributeWords(selectors, call.value(selectorCount));
  const auto room = attributeWords(intAttrs, call.value(intAttrCount));
  issue(call, verb, asked, room.first(std::min(room.size(), integerSelectors(call, asked))));
}

void zsbKXINQMP(const KXHCONN* hconn, const KXHMSG* message, KXIMPO* options, const KXCHARV* name,
                KXPD* descriptor, std::int32_t* type, const std::int32_t* length, void* value,
                std::int32_t* dataLength, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 598);
  const Call call{swap, compCode, reason};
  PropertyName ownName(call, name);
  const auto verb = [&] {
    reqKXInterface->KXINQMP(call.value(hconn), call.value(message), options, ownName, descriptor, type,
                            call.value(length), value, dataLength, compCode, reason);
    if (swap != 0 && *compCode != KXCC_FAILED && isNativeEncoding(options->ReturnedEncoding))
      zsbSwapPropertyValue(*type, value, call.value(length));
  };
  issue(call, verb, options, descriptor, type, dataLength);
}

void zsbKXMHBUF(const KXHCONN* hconn, const KXHMSG* message, KXMHBO* options, const KXCHARV* name, KXMD* md,
                const std::int32_t* length, void* buffer, std::int32_t* dataLength, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 601);
  const Call call{swap, compCode, reason};
  PropertyName ownName(call, name);
  const auto verb = [&] {
    reqKXInterface->KXMHBUF(call.value(hconn), call.value(message), options, ownName, md, call.value(length),
                            buffer, dataLength, compCode, reason);
  };
  issue(call, verb, options, md, dataLength);
}

void zsbKXOPEN(const KXHCONN* hconn, KXOD* od, const std::int32_t* options, KXHOBJ* hobj, std::int32_t swap,
               std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 586);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXOPEN(call.value(hconn), od, call.value(options), hobj, compCode, reason);
  };
  issue(call, verb, od, hobj);
}

void zsbKXPUT(const KXHCONN* hconn, const KXHOBJ* hobj, KXMD* md, KXPMO* pmo, const std::int32_t* length,
              const void* data, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 592);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXPUT(call.value(hconn), call.value(hobj), md, pmo, call.value(length), data, compCode,
                          reason);
  };
  issue(call, verb, md, pmo);
}

void zsbKXPUT1(const KXHCONN* hconn, KXOD* od, KXMD* md, KXPMO* pmo, const std::int32_t* length,
               const void* data, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 593);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXPUT1(call.value(hconn), od, md, pmo, call.value(length), data, compCode, reason);
    // Each structure turns its answers, which would leave common ones as they are.
    if (swap != 0 && *reason == KXRC_MULTIPLE_REASONS) zsbSwap(commonResponses(od, pmo), toLibrary);
  };
  issue(call, verb, od, md, pmo);
}

void zsbKXSET(const KXHCONN* hconn, const KXHOBJ* hobj, const std::int32_t* selectorCount,
              std::int32_t* selectors, const std::int32_t* intAttrCount, std::int32_t* intAttrs,
              const std::int32_t* charAttrLength, const char* charAttrs, std::int32_t swap,
              std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 594);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXSET(call.value(hconn), call.value(hobj), call.value(selectorCount), selectors,
                          call.value(intAttrCount), intAttrs, call.value(charAttrLength), charAttrs, compCode,
                          reason);
  };
  issue(call, verb, attributeWords(selectors, call.value(selectorCount)),
        attributeWords(intAttrs, call.value(intAttrCount)));
}

void zsbKXSETMP(const KXHCONN* hconn, const KXHMSG* message, KXSMPO* options, const KXCHARV* name,
                KXPD* descriptor, const std::int32_t* type, const std::int32_t* length, void* value,
                std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 597);
  const Call call{swap, compCode, reason};
  PropertyName ownName(call, name);
  // The verb turns a value that is said to be big-endian.
  const auto swapValue = [&] {
    if (swap != 0 && options != nullptr && isNativeEncoding(options->ValueEncoding))
      zsbSwapPropertyValue(call.value(type), value, call.value(length));
  };
  const auto verb = [&] {
    swapValue();
    reqKXInterface->KXSETMP(call.value(hconn), call.value(message), options, ownName, descriptor,
                            call.value(type), call.value(length), value, compCode, reason);
    swapValue();
  };
  issue(call, verb, options, descriptor);
}

void zsbKXSTAT(const KXHCONN* hconn, const std::int32_t* type, KXSTS* status, std::int32_t swap,
               std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 591);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXSTAT(call.value(hconn), call.value(type), status, compCode, reason);
  };
  issue(call, verb, status);
}

void zsbKXSUB(const KXHCONN* hconn, KXSD* sd, KXHOBJ* hobj, KXHOBJ* subscription, std::int32_t swap,
              std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 587);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXSUB(call.value(hconn), sd, hobj, subscription, compCode, reason);
  };
  issue(call, verb, sd, hobj, subscription);
}

void zsbKXSUBRQ(const KXHCONN* hconn, const KXHOBJ* subscription, const std::int32_t* action, KXSRO* options,
                std::int32_t swap, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, 588);
  const Call call{swap, compCode, reason};
  const auto verb = [&] {
    reqKXInterface->KXSUBRQ(call.value(hconn), call.value(subscription), call.value(action), options,
                            compCode, reason);
  };
  issue(call, verb, options);
}

}  // namespace kx
