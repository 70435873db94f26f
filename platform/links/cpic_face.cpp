#include "platform/links/cpic_face.h"

#include <cerrno>
#include <cstring>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <string>

#include "platform/common/stanza_file.h"
#include "platform/common/text.h"
#include "platform/links/link_records.h"

namespace kx::cpic {
namespace {

constexpr std::string_view network = "cpic";
constexpr std::string_view localLu = "LOCAL.LU";
constexpr std::int32_t longestTpName = 64;
constexpr std::uint32_t longestData = std::numeric_limits<std::int32_t>::max();

struct Opening {
  char Mode[8];
  char User[12];
  char Password[12];

  Opening() { std::memset(bytes().data(), ' ', bytes().size()); }
  ~Opening() { explicit_bzero(Password, sizeof Password); }
  std::span<char> bytes() { return {reinterpret_cast<char*>(this), sizeof *this}; }
};

enum class State { initialised, sending, receiving, ended };

struct Conversation {
  State Now = State::initialised;
  std::string PartnerLu;
  std::string TpName;
  Opening Values;
  std::int32_t SecurityType = XC_SECURITY_NONE;
  std::int32_t DeallocateType = CM_DEALLOCATE_FLUSH;
  RecordLink Link;
};

struct Process {
  std::mutex Lock;  // for all of it; never held over a wait on a link
  std::uint64_t LastId = 0;
  std::map<std::uint64_t, std::shared_ptr<Conversation>> Conversations;
  std::map<std::string, LinkListener, std::less<>> Listeners;  // none ever leaves
  const LinkListener* LastSpecified = nullptr;
};
static_assert(sizeof Process::LastId == cpicIdLength);

// Kept until the process ends, when threads may still wait in a call.
Process& theProcess() {
  static auto& process = *new Process;
  return process;
}

template <typename Step>
void answer(std::int32_t* code, const Step& step) {
  try {
    *code = step();
  } catch (const std::bad_alloc&) {
    errno = ENOMEM;
    *code = CM_PRODUCT_SPECIFIC_ERROR;
  }
}

// ---- Identifiers ----

std::int32_t enter(std::shared_ptr<Conversation> conversation, char* id) {
  auto& process = theProcess();
  const std::lock_guard hold(process.Lock);
  process.Conversations.emplace(++process.LastId, std::move(conversation));
  std::memcpy(id, &process.LastId, cpicIdLength);
  return CM_OK;
}

// Runs the step on the conversation. One that the step has ended loses its identifier, and with it its link.
template <typename Step>
void withConversation(const char* id, std::int32_t* code, const Step& step) {
  answer(code, [&]() -> std::int32_t {
    std::uint64_t number = 0;
    std::memcpy(&number, id, cpicIdLength);
    auto& process = theProcess();
    std::unique_lock hold(process.Lock);
    const auto found = process.Conversations.find(number);
    if (found == process.Conversations.end()) return CM_PROGRAM_PARAMETER_CHECK;
    const auto conversation = found->second;
    hold.unlock();

    const std::int32_t result = step(*conversation);
    if (conversation->Now != State::ended) return result;
    hold.lock();
    process.Conversations.erase(number);
    return result;
  });
}

std::int32_t endWith(Conversation& conversation, std::int32_t code) {
  conversation.Now = State::ended;
  return code;
}

std::int32_t endBy(Conversation& conversation, RecordKind record) {
  if (record == RecordKind::normalEnd) return endWith(conversation, CM_DEALLOCATED_NORMAL);
  return endWith(conversation,
                 record == RecordKind::abnormalEnd ? CM_DEALLOCATED_ABEND : CM_RESOURCE_FAILURE_RETRY);
}

// ---- Before the allocation ----

struct DestinationSearch {
  std::string_view name;
  Conversation* conversation;
  bool found = false;
};

std::string valueOf(const Stanza& stanza, std::string_view key) {
  for (const auto& line : stanza.lines)
    if (xcsCompareKeyStrings(line.key, key)) return line.value.value_or("");
  return {};
}

int takeDestination(void* context, void*, Stanza& stanza) {
  auto& search = *static_cast<DestinationSearch*>(context);
  if (valueOf(stanza, "Name") != search.name) return stanzaNext;
  search.conversation->PartnerLu = valueOf(stanza, "PartnerLU");
  search.conversation->TpName = valueOf(stanza, "TPName");
  setField(search.conversation->Values.Mode, valueOf(stanza, "Mode"));
  search.found = true;
  return stanzaDone;
}

bool findDestination(std::string_view name, Conversation* conversation) {
  DestinationSearch search{name, conversation};
  xcsBrowseIniCallback((linksFolder() + "/side-information").c_str(), 0, "Destination", takeDestination,
                       &search);
  return search.found;
}

template <typename Store>
void setText(const char* id, const char* text, std::int32_t length, std::size_t longest, std::int32_t* code,
             const Store& store) {
  withConversation(id, code, [&](Conversation& conversation) {
    if (conversation.Now != State::initialised) return CM_PROGRAM_STATE_CHECK;
    if (length < 0 || static_cast<std::size_t>(length) > longest) return CM_PROGRAM_PARAMETER_CHECK;
    store(conversation, fieldText(text, static_cast<std::size_t>(length)));
    return CM_OK;
  });
}

std::int32_t allocate(Conversation& conversation) {
  if (conversation.Now != State::initialised) return CM_PROGRAM_STATE_CHECK;
  if (conversation.PartnerLu != localLu) return endWith(conversation, CM_ALLOCATE_FAILURE_NO_RETRY);
  Opening& values = conversation.Values;
  if (conversation.SecurityType == XC_SECURITY_NONE) {
    setField(values.User, "");
    setField(values.Password, "");
  }
  const auto outcome = callOverLink({network, conversation.TpName}, values.bytes(), &conversation.Link);
  explicit_bzero(values.Password, sizeof values.Password);
  switch (outcome) {
    case CallOutcome::accepted: conversation.Now = State::sending; return CM_OK;
    case CallOutcome::userRefused: return endWith(conversation, CM_SECURITY_NOT_VALID);
    case CallOutcome::nobodyListens: return endWith(conversation, CM_TP_NOT_AVAILABLE_RETRY);
    default: return endWith(conversation, CM_PRODUCT_SPECIFIC_ERROR);
  }
}

// ---- Accepting ----

std::int32_t specifyLocalName(std::string_view name) {
  auto& process = theProcess();
  const std::lock_guard hold(process.Lock);
  auto found = process.Listeners.find(name);
  if (found == process.Listeners.end()) {
    LinkListener listener;
    if (const int error = listenOnLink({network, name}, &listener); error != 0) {
      errno = error;
      return error == EADDRINUSE ? CM_PROGRAM_PARAMETER_CHECK : CM_PRODUCT_SPECIFIC_ERROR;
    }
    found = process.Listeners.emplace(name, std::move(listener)).first;
  }
  process.LastSpecified = &found->second;
  return CM_OK;
}

const LinkListener* lastSpecified() {
  const std::lock_guard hold(theProcess().Lock);
  return theProcess().LastSpecified;
}

// ---- Data ----

struct Received {
  std::int32_t* data;
  std::int32_t* length;
  std::int32_t* status;
};

std::int32_t receive(Conversation& conversation, std::span<char> room, const Received& received) {
  if (conversation.Now == State::initialised) return CM_PROGRAM_STATE_CHECK;
  // If the turn cannot go, the next record tells why.
  if (conversation.Now == State::sending) sendRecord(conversation.Link, RecordKind::turn);
  conversation.Now = State::receiving;

  const auto record = nextRecord(&conversation.Link, longestData);
  if (record == RecordKind::turn) {
    conversation.Now = State::sending;
    *received.status = CM_SEND_RECEIVED;
    return CM_OK;
  }
  std::uint32_t count = 0;
  if (record != RecordKind::data || !takeData(&conversation.Link, room, &count))
    return endBy(conversation, record);
  *received.length = static_cast<std::int32_t>(count);
  *received.data = conversation.Link.DataLeft == 0 ? CM_COMPLETE_DATA_RECEIVED : CM_INCOMPLETE_DATA_RECEIVED;
  return CM_OK;
}

}  // namespace

int WinCPICStartup(std::uint16_t, void*) {
  return 0;
}

void cminit(char* id, const char* symbolicDestination, std::int32_t* code) {
  answer(code, [&]() -> std::int32_t {
    auto conversation = std::make_shared<Conversation>();
    const auto name = fieldText(symbolicDestination, symbolicDestinationLength);
    if (!name.empty() && !findDestination(name, conversation.get())) return CM_PROGRAM_PARAMETER_CHECK;
    return enter(std::move(conversation), id);
  });
}

void cmspln(const char* id, const char* partnerLu, const std::int32_t* length, std::int32_t* code) {
  setText(id, partnerLu, *length, longestData, code,
          [](Conversation& conversation, std::string_view text) { conversation.PartnerLu = text; });
}

void cmsmn(const char* id, const char* mode, const std::int32_t* length, std::int32_t* code) {
  setText(
      id, mode, *length, sizeof Opening::Mode, code,
      [](Conversation& conversation, std::string_view text) { setField(conversation.Values.Mode, text); });
}

void cmstpn(const char* id, const char* tpName, const std::int32_t* length, std::int32_t* code) {
  setText(id, tpName, *length, longestTpName, code,
          [](Conversation& conversation, std::string_view text) { conversation.TpName = text; });
}

void xcscst(const char* id, const std::int32_t* securityType, std::int32_t* code) {
  withConversation(id, code, [&](Conversation& conversation) {
    if (conversation.Now != State::initialised) return CM_PROGRAM_STATE_CHECK;
    conversation.SecurityType = *securityType;
    return CM_OK;
  });
}

void xcscsu(const char* id, const char* user, const std::int32_t* length, std::int32_t* code) {
  setText(
      id, user, *length, sizeof Opening::User, code,
      [](Conversation& conversation, std::string_view text) { setField(conversation.Values.User, text); });
}

void xcscsp(const char* id, const char* password, const std::int32_t* length, std::int32_t* code) {
  setText(id, password, *length, sizeof Opening::Password, code,
          [](Conversation& conversation, std::string_view text) {
            setField(conversation.Values.Password, text);
          });
}

void cmallc(const char* id, std::int32_t* code) {
  withConversation(id, code, allocate);
}

void cmsltp(const char* tpName, const std::int32_t* length, std::int32_t* code) {
  answer(code, [&]() -> std::int32_t {
    if (*length < 1 || *length > longestTpName) return CM_PROGRAM_PARAMETER_CHECK;
    return specifyLocalName(fieldText(tpName, static_cast<std::size_t>(*length)));
  });
}

void cmaccp(char* id, std::int32_t* code) {
  answer(code, [&]() -> std::int32_t {
    const auto* listener = lastSpecified();
    if (listener == nullptr) return CM_PROGRAM_STATE_CHECK;
    auto conversation = std::make_shared<Conversation>();
    conversation->Now = State::receiving;
    conversation->PartnerLu = localLu;
    Opening unchecked;
    if (!acceptOverLink(*listener, unchecked.bytes(), &conversation->Link)) return CM_PRODUCT_SPECIFIC_ERROR;
    return enter(std::move(conversation), id);
  });
}

void cmwait(char*, std::int32_t*, std::int32_t* code) {
  *code = CM_PROGRAM_STATE_CHECK;
}

void cmepln(const char* id, char* partnerLu, std::int32_t* length, std::int32_t* code) {
  constexpr std::size_t longestLuName = 17;
  withConversation(id, code, [&](const Conversation& conversation) {
    *length = static_cast<std::int32_t>(conversation.PartnerLu.copy(partnerLu, longestLuName));
    return CM_OK;
  });
}

void cmsend(const char* id, const char* data, const std::int32_t* length, std::int32_t* requestToSend,
            std::int32_t* code) {
  *requestToSend = 0;
  withConversation(id, code, [&](Conversation& conversation) -> std::int32_t {
    if (*length < 0) return CM_PROGRAM_PARAMETER_CHECK;
    if (conversation.Now != State::sending) return CM_PROGRAM_STATE_CHECK;
    if (sendRecord(conversation.Link, RecordKind::data, {data, static_cast<std::size_t>(*length)}))
      return CM_OK;
    return endBy(conversation, endThatWaits(conversation.Link));
  });
}

void cmrcv(const char* id, char* buffer, const std::int32_t* room, std::int32_t* dataReceived,
           std::int32_t* length, std::int32_t* status, std::int32_t* requestToSend, std::int32_t* code) {
  *dataReceived = CM_NO_DATA_RECEIVED;
  *status = CM_NO_STATUS_RECEIVED;
  *length = *requestToSend = 0;
  withConversation(id, code, [&](Conversation& conversation) -> std::int32_t {
    if (*room < 0) return CM_PROGRAM_PARAMETER_CHECK;
    return receive(conversation, {buffer, static_cast<std::size_t>(*room)}, {dataReceived, length, status});
  });
}

// A send holds nothing back.
void cmflus(const char* id, std::int32_t* code) {
  withConversation(id, code, [](const Conversation& conversation) {
    return conversation.Now == State::sending ? CM_OK : CM_PROGRAM_STATE_CHECK;
  });
}

void cmsdt(const char* id, const std::int32_t* deallocateType, std::int32_t* code) {
  withConversation(id, code, [&](Conversation& conversation) {
    conversation.DeallocateType = *deallocateType;
    return CM_OK;
  });
}

void cmdeal(const char* id, std::int32_t* code) {
  withConversation(id, code, [](Conversation& conversation) {
    const bool abends = conversation.DeallocateType == CM_DEALLOCATE_ABEND;
    if (conversation.Now != State::initialised)
      endLink(conversation.Link, abends ? RecordKind::abnormalEnd : RecordKind::normalEnd);
    return endWith(conversation, CM_OK);
  });
}

}  // namespace kx::cpic
