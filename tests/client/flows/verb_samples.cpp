/*
 * Provides a table of calls that exercise the verbs through a FlowSession. Each sample sets up a
 * request, passes it to session.call, and strings together the fields and buffers that the call
 * may have filled. verbSamples pairs these functions with a name and a Step, and makes the
 * simplest ones from two small factories. The areas a sample reads back come from own or
 * make_unique, so they have definite contents before the call and can be read whole, whether or
 * not the call wrote them.
 */
#include "tests/client/flows/verb_samples.h"

#include <memory>

using kx::VerbRequest;
using standin::Step;

namespace {

// Copies the value into a heap block of exactly its size, so a write past its end leaves the
// allocation instead of landing in a neighbouring local. Calls that pass a plain {} must name the
// type, because it cannot be deduced from braces.
template <typename Value>
std::unique_ptr<Value> own(const Value& value) {
  return std::make_unique<Value>(value);
}

// Takes a length instead of looking for a terminator, so zeros and padding inside a structure stay
// in the result.
std::string text(const void* bytes, std::size_t length) {
  return {static_cast<const char*>(bytes), length};
}

KXOD objectDescriptor(const char* name, std::int32_t type) {
  KXOD descriptor = KXOD_DEFAULT;
  descriptor.Version = 4;
  descriptor.ObjectType = type;
  // The name and its terminating zero must fit in ObjectName; the bytes behind them keep what the
  // default put there.
  std::strcpy(descriptor.ObjectName, name);
  return descriptor;
}

std::string connectTo(FlowSession& session, SampleHandles) {
  KXCNO options = KXCNO_DEFAULT;
  options.Version = 5;
  const auto cno = own(options);
  session.call({.Type = kx::requestConnect,
                .QMgrName = "STANDIN                                         ",
                .Cno = cno.get()});
  return text(cno->ConnectionId, sizeof cno->ConnectionId);
}

std::string openTopic(FlowSession& session, SampleHandles) {
  const auto object = own(objectDescriptor("NEWS", KXOT_TOPIC));
  // Both areas are shorter than the 7 characters of the topic string: 6 bytes for the resolved
  // string and 5 for the returned one. The same sizes must appear as the third value of their
  // descriptors and in the text calls below.
  const auto resolved = std::make_unique<char[]>(6), returned = std::make_unique<char[]>(5);
  char topic[] = "tonight";
  object->ObjectString = {topic, 0, 0, 7, KXCCSID_DEFAULT};
  object->ResolvedObjectString = {resolved.get(), 0, 6, 0, KXCCSID_DEFAULT};
  const auto block = own(kx::LPOO{});
  block->Flags = kx::openReturnsNames;
  block->ReturnedString = {returned.get(), 0, 5, 0, KXCCSID_DEFAULT};
  const auto handle = own<std::int32_t>(-1);
  session.call({.Type = kx::requestOpen,
                .ObjectHandle = handle.get(),
                .Od = object.get(),
                .OpenOptions = KXOO_OUTPUT,
                .OpenBlock = block.get()});
  return std::to_string(object->ResolvedObjectString.StringLength) + text(resolved.get(), 6) +
         text(returned.get(), 5) + text(block->ReturnedName, 48);
}

std::string openList(FlowSession& session, SampleHandles) {
  const auto object = own(objectDescriptor("", KXOT_QUEUE));
  const auto queues = std::make_unique<KXObjectRecord[]>(2);
  const auto responses = std::make_unique<KXResponseRecord[]>(2);
  // Only the first record gets a name; the second stays zeroed. The response records of both are
  // returned, and RecsPresent must match the length of the two arrays.
  std::strcpy(queues[0].ObjectName, "Q");
  object->RecsPresent = 2;
  object->ObjectRecPtr = queues.get();
  object->ResponseRecPtr = responses.get();
  const auto handle = own<std::int32_t>(-1);
  session.call({.Type = kx::requestOpen,
                .ObjectHandle = handle.get(),
                .Od = object.get(),
                .OpenOptions = KXOO_OUTPUT});
  return text(responses.get(), 2 * sizeof(KXResponseRecord));
}

// Fills in what both kinds of put share; the caller sets the type and either an object handle or
// an object descriptor. The pointers stored in the request lead to locals, so they are valid only
// until this function returns.
std::string putMessage(FlowSession& session, VerbRequest request) {
  const auto descriptor = own<KXMD>(KXMD_DEFAULT);
  const auto options = own<KXPMO>(KXPMO_DEFAULT);
  const auto records = std::make_unique<char[]>(KX_MSG_ID_LENGTH);
  const auto response = own<KXResponseRecord>({});
  options->Version = 3;
  options->RecsPresent = 1;
  // A put record consists of just the fields named here, so one record with only the message
  // identifier needs KX_MSG_ID_LENGTH bytes. Another field or record needs a larger block.
  options->PutMsgRecFields = KXPMRF_MSG_ID;
  options->PutMsgRecPtr = records.get();
  options->ResponseRecPtr = response.get();
  const kx::PutBuffer buffer{"message", 7};
  request.Md = descriptor.get();
  request.Pmo = options.get();
  request.PutBuffers = &buffer;
  request.PutBufferCount = 1;
  session.call(request);
  return text(descriptor->PutApplName, 28) + text(options->ReturnedText, 96) + text(response.get(), 8);
}

std::string putOnQueue(FlowSession& session, SampleHandles handles) {
  return putMessage(session, {.Type = kx::requestPut, .ObjectHandle = &handles.queue});
}

std::string putOne(FlowSession& session, SampleHandles) {
  const auto object = own(objectDescriptor("Q", KXOT_QUEUE));
  const auto resolved = std::make_unique<char[]>(6);
  object->ResolvedObjectString = {resolved.get(), 0, 6, 0, KXCCSID_DEFAULT};
  return putMessage(session, {.Type = kx::requestPut1, .Od = object.get()});
}

std::string browse(FlowSession& session, SampleHandles handles) {
  const auto descriptor = own<KXMD>(KXMD_DEFAULT);
  const auto options = own<KXGMO>(KXGMO_DEFAULT);
  options->Version = 4;
  options->Options = KXGMO_BROWSE_FIRST;
  const auto buffer = std::make_unique<char[]>(20);
  const auto length = own<std::int32_t>(0);
  session.call({.Type = kx::requestGet,
                .ObjectHandle = &handles.queue,
                .Md = descriptor.get(),
                .Gmo = options.get(),
                .Buffer = buffer.get(),
                .BufferLength = 20,
                .DataLength = length.get()});
  return std::to_string(*length) + text(buffer.get(), 20) + text(descriptor->MsgId, 24) +
         text(options->ResolvedQName, 48);
}

// Serves inquire and set alike: the 7 and the characters are input for set, and for inquire a
// known content that the answer may replace. Either way they are returned as they stand after the
// call.
std::string attributes(FlowSession& session, SampleHandles handles, kx::SegmentType type) {
  const std::int32_t selectors[] = {10, 2013};
  const auto integer = own<std::int32_t>(7);
  const auto characters = std::make_unique<char[]>(6);
  // Copies 6 characters without the terminating zero; a string copy would write a seventh byte
  // behind the block.
  std::memcpy(characters.get(), "a text", 6);
  session.call({.Type = type,
                .ObjectHandle = &handles.queue,
                .Selectors = selectors,
                .SelectorCount = 2,
                .IntAttrs = integer.get(),
                .IntAttrCount = 1,
                .CharAttrs = characters.get(),
                .CharAttrLength = 6});
  return std::to_string(*integer) + text(characters.get(), 6);
}

std::string askStatus(FlowSession& session, SampleHandles) {
  const auto structure = own<KXSTS>(KXSTS_DEFAULT);
  const auto topic = std::make_unique<char[]>(4);
  structure->Version = 2;
  structure->ObjectString = {topic.get(), 0, 4, 0, KXCCSID_DEFAULT};
  session.call({.Type = kx::requestStatus, .Sts = structure.get()});
  return text(structure->ResolvedQMgrName, 48) + text(topic.get(), 4);
}

std::string subscribeTo(FlowSession& session, SampleHandles) {
  const auto subscription = own<KXSD>(KXSD_DEFAULT);
  char topic[] = "news/today", data[] = "some data";
  const auto userData = std::make_unique<char[]>(5), resolved = std::make_unique<char[]>(6);
  // Takes only the first 5 characters of the longer text. The descriptor below gives 5 as both
  // room and length, so the area holds input and can be written as well.
  std::memcpy(userData.get(), data, 5);
  subscription->Options = KXSO_CREATE | KXSO_MANAGED;
  subscription->ObjectString = {topic, 0, 0, -1, KXCCSID_DEFAULT};
  subscription->SubUserData = {userData.get(), 0, 5, 5, KXCCSID_DEFAULT};
  subscription->ResolvedObjectString = {resolved.get(), 0, 6, 0, KXCCSID_DEFAULT};
  const auto queue = own<std::int32_t>(-1), handle = own<std::int32_t>(-1);
  session.call({.Type = kx::requestSubscribe,
                .ObjectHandle = queue.get(),
                .Sd = subscription.get(),
                .SubscriptionHandle = handle.get()});
  return text(subscription->SubCorrelId, 24) + text(userData.get(), 5) + text(resolved.get(), 6);
}

std::string requestPublication(FlowSession& session, SampleHandles handles) {
  const auto options = own<KXSRO>(KXSRO_DEFAULT);
  session.call({.Type = kx::requestSubscriptionRequest,
                .SubscriptionHandle = &handles.subscription,
                .Action = 1,
                .Sro = options.get()});
  return text(options.get(), sizeof *options);
}

// Reserves message identifiers.
std::string serviceProvider(FlowSession& session, SampleHandles) {
  // The length in each of these three structures equals its size and has to follow when a member
  // is added: 4 + 2 * 4 = 12 here, 4 + 4 * 4 = 20 for Input, and 4 + 2 * 4 + 36 = 48 for Output.
  struct User {
    char id[4]{'S', 'P', 'R', 'U'};
    std::int32_t version = 1, length = 12;
  };
  struct Input {
    char id[4]{'S', 'P', 'R', 'I'};
    std::int32_t version = 1, length = 20, tagLength = 24, count = 255;
  };
  struct Output {
    char id[4]{'S', 'P', 'R', 'O'};
    std::int32_t version = 1, length = 48;
    char rest[36]{};
  };
  const auto user = own(User{});
  const auto output = own(Output{});
  const Input input;
  std::int32_t handle = -1;
  session.call({.Type = kx::requestSpi,
                .ObjectHandle = &handle,
                .SpiVerb = kx::spiReserveTags,
                .SpiInOut = user.get(),
                .SpiIn = &input,
                .SpiOut = output.get()});
  return text(output.get(), sizeof *output);
}

std::string recoverBranches(FlowSession& session, SampleHandles) {
  const auto found = std::make_unique<XID32[]>(3);
  // Goes in as the number of entries in found and is read again after the call. All 3 entries are
  // returned whatever it then says; those not written are still zero.
  const auto count = own<std::int32_t>(3);
  session.call({.Type = kx::requestXaRecover,
                .XaFlags = TMSTARTRSCAN,
                .RecoveredXids = found.get(),
                .RecoveredCount = count.get()});
  return std::to_string(*count) + text(found.get(), 3 * sizeof(XID32));
}

std::string completeBranch(FlowSession& session, SampleHandles) {
  const auto handle = own<std::int32_t>(1), value = own<std::int32_t>(0);
  session.call({.Type = kx::requestXaComplete, .XaHandle = handle.get(), .XaReturnValue = value.get()});
  return std::to_string(*value);
}

}  // namespace

const std::vector<VerbSample>& verbSamples() {
  // Both factories capture the type by value, because the function they return outlives their
  // parameter.
  const auto plain = [](kx::SegmentType type) {
    return [type](FlowSession& session, SampleHandles handles) {
      session.call({.Type = type, .ObjectHandle = &handles.subscription});
      return std::string();
    };
  };
  const auto withAttributes = [](kx::SegmentType type) {
    return [type](FlowSession& session, SampleHandles handles) { return attributes(session, handles, type); };
  };
  // Built once, at the first call, and shared by all callers. Two entries have Step::open, so only
  // the name tells every sample apart.
  static const std::vector<VerbSample> samples = {
      {"connect", Step::connect, connectTo, 104},
      {"open", Step::open, openTopic, 40},
      {"open a list", Step::open, openList},
      {"put", Step::put, putOnQueue},
      {"put one", Step::putOne, putOne},
      {"get", Step::get, browse},
      {"inquire", Step::inquire, withAttributes(kx::requestInquire)},
      {"set", Step::set, withAttributes(kx::requestSet)},
      {"commit", Step::commit, plain(kx::requestCommit)},
      {"status", Step::status, askStatus},
      {"subscribe", Step::subscribe, subscribeTo, 12},
      {"subscription request", Step::subscriptionRequest, requestPublication},
      {"service provider", Step::serviceProvider, serviceProvider},
      {"recover", Step::xaRecover, recoverBranches},
      {"complete", Step::xaComplete, completeBranch},
      {"close", Step::close, plain(kx::requestClose)},
      {"disconnect", Step::disconnect, plain(kx::requestDisconnect)},
  };
  return samples;
}
