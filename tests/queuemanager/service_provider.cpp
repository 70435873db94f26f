// The service-provider verbs. Some do what the application's verbs do, with the same parts in other places.
#include <algorithm>

#include "tests/queuemanager/streams.h"
#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

enum ProviderVerb : std::int32_t {
  ProviderPut = 2,
  ProviderGet = 3,
  ProviderEndUnitOfWork = 5,
  ReserveTags = 6,
  ProviderSubscribe = 7,
  CancelGet = 11,
  ProviderOpen = 12,
};

constexpr std::int32_t TagsGranted = 255;

struct Blocks {
  std::int32_t verb = 0;
  Bytes user;  // goes both ways
  Bytes input;
  Bytes output;  // as long as the client wants it
};

Bytes readBlock(FlowReader& reader, char direction) {
  FlowReader ahead = reader;
  BlockHeader header = ahead.structure<BlockHeader>();
  expect(std::memcmp(header.eyeCatcher, "SP", 2) == 0 && header.eyeCatcher[3] == direction,
         "a service-provider structure has a wrong eye-catcher");
  expect(header.length >= static_cast<std::int32_t>(sizeof header),
         "a service-provider structure is too short");
  auto block = reader.bytes(static_cast<std::size_t>(header.length));
  return {block.begin(), block.end()};
}

Blocks readBlocks(const Flow& request) {
  FlowReader reader(request);
  Blocks blocks;
  blocks.verb = reader.number();
  std::int32_t outputVersion = reader.number();
  std::int32_t outputLength = reader.number();
  blocks.user = readBlock(reader, 'U');
  blocks.input = readBlock(reader, 'I');
  reader.expectEnd();
  expect(blocks.user[2] == blocks.input[2], "the service-provider structures are of different verbs");
  expect(outputLength >= static_cast<std::int32_t>(sizeof(BlockHeader)),
         "there is no room for the output structure");
  BlockHeader header{{'S', 'P', static_cast<char>(blocks.user[2]), 'O'}, outputVersion, outputLength};
  blocks.output.resize(static_cast<std::size_t>(outputLength));
  std::memcpy(blocks.output.data(), &header, sizeof header);
  return blocks;
}

std::int32_t numberAt(const Bytes& block, std::size_t place) {
  expect(block.size() >= place + 4, "a service-provider structure ends too early");
  std::int32_t value;
  std::memcpy(&value, block.data() + place, sizeof value);
  return value;
}

// Makes room where there is none: the client has to cope with that.
void writeAt(Bytes& block, std::size_t place, const void* data, std::size_t length) {
  block.resize(std::max(block.size(), place + length));
  std::memcpy(block.data() + place, data, length);
}

void writeAt(Bytes& block, std::size_t place, std::int32_t value) {
  writeAt(block, place, &value, sizeof value);
}

// ---- The application's verbs ----

using Verb = Bytes (*)(Conversation&, const Flow&, const Fault&);

// Has a verb carried out. Its parts are given as in its own flow, and those of its reply read in the same
// way.
class InnerVerb {
 public:
  explicit InnerVerb(const Flow& request)
      : request_(request.bytes.begin(), request.bytes.begin() + FirstPart) {}

  void add(const void* data, std::size_t length) {
    auto from = static_cast<const std::uint8_t*>(data);
    request_.insert(request_.end(), from, from + length);
  }
  void add(const Bytes& block, std::size_t place) { add(block.data() + place, block.size() - place); }
  void add(std::int32_t value) { add(&value, sizeof value); }

  FlowReader carryOut(Conversation& conversation, Step step, Verb verb) {
    reply_ = verb(conversation, {static_cast<std::uint8_t>(step), request_, {}}, {});
    answer_ = {static_cast<std::uint8_t>(step), reply_, {}};
    ApiHeader header = apiHeaderOf(answer_);
    result = {header.completionCode, header.reason};
    handle = header.handle;
    if (result.completionCode == 2) throw VerbRefused{result.reason};
    return FlowReader(answer_);
  }

  Result result;
  std::int32_t handle = 0;

 private:
  Bytes request_;
  Bytes reply_;
  Flow answer_;
};

constexpr std::size_t Message = 12;  // descriptor and options

void wrappedPut(Conversation& conversation, InnerVerb& inner, Blocks& blocks) {
  std::int32_t length = numberAt(blocks.input, 16);
  expect(length >= 0 && blocks.input.size() >= 32 + static_cast<std::size_t>(length),
         "the data of a service-provider put are missing");
  inner.add(blocks.user, Message);
  inner.add(length);
  inner.add(blocks.input.data() + 32, static_cast<std::size_t>(length));
  auto message = inner.carryOut(conversation, Step::put, putMessage).bytes(blocks.user.size() - Message);
  std::copy(message.begin(), message.end(), blocks.user.begin() + Message);
}

// It does not wait for messages.
void wrappedGet(Conversation& conversation, InnerVerb& inner, Blocks& blocks) {
  std::size_t options = Message + messageDescriptorLength(numberAt(blocks.user, Message + 4)) + 8;
  writeAt(blocks.user, options, numberAt(blocks.user, options) & ~GetWait);
  inner.add(blocks.user, Message);
  inner.add(numberAt(blocks.input, 20));
  FlowReader reply = inner.carryOut(conversation, Step::get, getMessage);
  auto message = reply.bytes(blocks.user.size() - Message);
  std::copy(message.begin(), message.end(), blocks.user.begin() + Message);
  std::int32_t length = reply.number();
  writeAt(blocks.output, 16, length);
  std::size_t sent = std::min(length, numberAt(blocks.input, 20));
  writeAt(blocks.output, 36, reply.bytes(sent).data(), sent);
}

void wrappedEndOfUnitOfWork(Conversation& conversation, InnerVerb& inner, const Blocks& blocks) {
  constexpr std::int32_t commit = 4;
  bool commits = numberAt(blocks.user, 16) == commit;
  inner.carryOut(conversation, commits ? Step::commit : Step::backOut, endUnitOfWork);
}

void wrappedOpen(Conversation& conversation, InnerVerb& inner, Blocks& blocks) {
  std::size_t descriptor = numberAt(blocks.input, 4) == 1 ? 44 : 100;
  inner.add(blocks.input, descriptor);
  inner.add(numberAt(blocks.input, 20));
  constexpr std::size_t length = offsetof(OpenParameters, returnedName);
  OpenParameters parameters = {{'F', 'O', 'P', 'A'}, 1, length, 0, 0, 0, 0, {}, 0, 0};
  inner.add(&parameters, length);
  FlowReader reply = inner.carryOut(conversation, Step::open, openObject);
  writeAt(blocks.output, descriptor, reply.bytes(sizeof(ObjectDescriptor)).data(), sizeof(ObjectDescriptor));
  writeAt(blocks.output, 20, reply.number());
  parameters = reply.structure<OpenParameters>(length);
  writeAt(blocks.output, 28, parameters.defaultPersistence);
  writeAt(blocks.output, 32, parameters.defaultPutResponse);
  writeAt(blocks.output, 36, parameters.defaultReadAhead);
}

void wrappedSubscribe(Conversation& conversation, InnerVerb& inner, Blocks& blocks) {
  constexpr std::size_t descriptor = 212;
  inner.add(numberAt(blocks.input, 12));
  inner.add(0);
  inner.add(blocks.input, descriptor);
  FlowReader reply = inner.carryOut(conversation, Step::subscribe, subscribe);
  writeAt(blocks.output, 12, reply.number());
  writeAt(blocks.output, 72, reply.number());
  auto returned = reply.structure<SubscriptionDescriptor>();
  writeAt(blocks.output, descriptor, &returned, sizeof returned);
}

// Only a get that waits for messages that are sent ahead, whose handle the request names.
void cancelGet(Conversation& conversation, const Flow& request, const Blocks& blocks) {
  std::int32_t handle = apiHeaderOf(request).handle;
  if (handle > 0) cancelStream(conversation, handle, numberAt(blocks.input, 16));
}

// ---- Tags ----

void reserveTags(const Conversation& conversation, Blocks& blocks, const Fault& fault) {
  expect(blocks.output.size() == sizeof(TagRange), "the output structure is not \"SPRO\"");
  TagRange range;
  std::memset(&range, 0, sizeof range);
  std::memcpy(&range.header, blocks.output.data(), sizeof range.header);
  range.count = numberOr(fault, Field::tagCount, TagsGranted);
  range.incrementOffset = numberOr(fault, Field::tagIncrementOffset, sizeof range.firstTag);
  std::memcpy(range.firstTag, conversation.core.newIdentifier('T').data(), sizeof range.firstTag);
  std::memcpy(blocks.output.data(), &range, sizeof range);
}

// A structure gives its own length.
void writeBlock(ReplyWriter& reply, Bytes block, const Fault& fault, Field field) {
  std::int32_t length = numberOr(fault, field, static_cast<std::int32_t>(block.size()));
  if (isPromised(length, block.size())) block.resize(static_cast<std::size_t>(length));
  writeAt(block, offsetof(BlockHeader, length), length);
  reply.bytes(block.data(), block.size());
}

}  // namespace

Bytes serveProvider(Conversation& conversation, const Flow& request, const Fault& fault) {
  Blocks blocks = readBlocks(request);
  InnerVerb inner(request);
  switch (blocks.verb) {
    case ProviderPut: wrappedPut(conversation, inner, blocks); break;
    case ProviderGet: wrappedGet(conversation, inner, blocks); break;
    case ProviderEndUnitOfWork: wrappedEndOfUnitOfWork(conversation, inner, blocks); break;
    case ReserveTags: reserveTags(conversation, blocks, fault); break;
    case ProviderSubscribe: wrappedSubscribe(conversation, inner, blocks); break;
    case CancelGet: cancelGet(conversation, request, blocks); break;
    case ProviderOpen: wrappedOpen(conversation, inner, blocks); break;
    default: break;  // its structures come back as they are
  }
  ReplyWriter reply = replyTo(conversation, request.type, inner.result, inner.handle, fault);
  reply.number(blocks.verb);
  reply.number(numberAt(blocks.output, offsetof(BlockHeader, version)));
  reply.number(static_cast<std::int32_t>(blocks.output.size()));
  writeBlock(reply, std::move(blocks.user), fault, Field::userBlockLength);
  writeBlock(reply, std::move(blocks.output), fault, Field::outputBlockLength);
  return reply.finish();
}

}  // namespace standin
