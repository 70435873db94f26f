/*
 * Decodes a NAK or ACK in wire order: common header, sequence number, two addresses, then options
 * if the options byte announces them. The first fault ends the work and leaves in the result what
 * was refused, so that the caller can report it.
 */
#include "lib/twb/src/packets/feedback.h"

namespace kx::twb {
namespace {

// False when the option is too short for its kind. Unknown options are passed over.
bool takeOption(const Option& option, Feedback& feedback) {
  PacketReader in(option.data);
  switch (option.type) {
    // A list of 10 bytes leaves a remainder of 2 and is refused.
    case PGM_OPT_NAK_LIST: feedback.nakList = option.data; return option.data.size() % 4 == 0;
    case VYR_OPT_UNICAST_INFO: feedback.handshakeStatus = static_cast<std::int8_t>(in.u8()); return in.ok();
    case VYR_OPT_RECEIVER_REPORT: {
      const std::uint64_t receiver = in.u64();
      // Checked before the optional bytes, so an option that holds just the 8-byte receiver still
      // counts.
      if (!in.ok()) return false;
      in.skip(1);  // buffer use; it and the flags may be absent
      feedback.report = ReceiverReport{receiver, (in.u8() & reportMandatoryAcker) != 0};
      return true;
    }
    default: return true;
  }
}

bool parse_nak_options(Bytes options, Feedback& feedback) {
  OptionWalk walk(options);
  Option option;
  bool sound = true;
  while (sound && walk.next(option)) sound = takeOption(option, feedback);
  if (sound && !walk.broken()) return true;
  // The option at which the walk stopped; it stays empty if not even the first could be read.
  feedback.refusedOption = option;
  return false;
}

}  // namespace

FeedbackFault decodeFeedback(Bytes packet, bool hasChecksum, Feedback& feedback) {
  // Clears what an earlier packet left, so that an absent option reads as absent.
  feedback = {};
  PacketReader in(packet);
  feedback.header = readCommonHeader(in);
  feedback.sequence = SequenceNumber{in.u32()};
  const PacketType type = feedback.header.type;
  if (!in.ok() || (type != PacketType::nak && type != PacketType::ack)) return FeedbackFault::type;
  if (hasChecksum && !checksumIsGood(packet)) return FeedbackFault::checksum;

  for (Nla* nla : {&feedback.source, &feedback.group}) {
    *nla = readNla(in);
    if (!nla->address.empty()) continue;
    feedback.refusedAfi = nla->afi;
    return FeedbackFault::family;
  }
  if ((feedback.header.options & optionsPresent) == 0) return FeedbackFault::none;
  return parse_nak_options(in.rest(), feedback) ? FeedbackFault::none : FeedbackFault::option;
}

}  // namespace kx::twb
