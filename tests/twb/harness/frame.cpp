/*
 * Turns the raw bytes of an Ethernet frame into a Frame, and writes frames out as a capture file.
 * readFrame stamps the time, then readHeaders walks one Reader through Ethernet, IP and UDP, so
 * each step must consume its header exactly for the next to start at the right byte. PGM comes
 * last, on a copy of the Reader. When the bytes run out, Malformed ends the walk and the fields
 * read so far stay.
 */
#include "tests/twb/harness/frame.h"

#include <net/ethernet.h>
#include <netinet/in.h>
#include <netinet/ip.h>

#include <fstream>

namespace harness {
namespace {

constexpr std::size_t ShortestPgmPacket = 20;
constexpr std::string_view CoordinationSignature = "\x0A\x44\x20\x81";

void readIpv4(Reader& in, Frame& frame) {
  const std::size_t length = (in.u8() & 0x0F) * 4;
  in.take(7);
  frame.hopLimit = in.u8();
  frame.protocol = in.u8();
  in.take(2);
  frame.source = addressText(in.take(4));
  frame.destination = addressText(in.take(4));
  // A header of 24 bytes leaves 4 for options, where only a leading router alert is seen. A length
  // below 20 wraps to a huge count, which makes take throw.
  frame.routerAlert = in.take(length - 20).starts_with(u8(IPOPT_RA));
}

void readIpv6(Reader& in, Frame& frame) {
  frame.ipv6 = true;
  in.take(6);
  frame.protocol = in.u8();
  frame.hopLimit = in.u8();
  frame.source = addressText(in.take(16));
  frame.destination = addressText(in.take(16));
  if (frame.protocol != IPPROTO_HOPOPTS) return;
  frame.protocol = in.u8();
  // The length byte counts units of 8 beyond the first 8, two of which are read already: 0 leaves
  // 6 bytes, 1 leaves 14.
  frame.routerAlert = in.take(in.u8() * 8 + 6).starts_with(fromHex("05 02"));
}

void readPgm(Reader in, Frame& frame) {
  frame.isPgm = true;
  frame.stream = in.bytes(4);
  frame.type = static_cast<Type>(in.u8() & 0x0F);
  in.take(3);
  frame.stream += in.take(6);
  in.take(2);
  frame.sequence = in.u32();
}

void readHeaders(Frame& frame) {
  Reader in(frame.bytes);
  in.take(2 * ETH_ALEN);
  switch (in.u16()) {
    case ETHERTYPE_IP: readIpv4(in, frame); break;
    case ETHERTYPE_IPV6: readIpv6(in, frame); break;
    default: return;
  }
  if (frame.protocol == IPPROTO_UDP) {
    frame.sourcePort = in.u16();
    frame.destinationPort = in.u16();
    in.take(4);
  }
  frame.payloadOffset = frame.bytes.size() - in.rest().size();
  if (in.rest().starts_with(CoordinationSignature)) return;
  const bool carriesPgm = frame.protocol == IPPROTO_UDP || frame.protocol == PgmProtocol;
  if (carriesPgm && in.rest().size() >= ShortestPgmPacket) readPgm(in, frame);
}

}  // namespace

Frame readFrame(Bytes bytes, int from) {
  Frame frame{.time = Clock::now(), .from = from, .bytes = std::move(bytes)};
  try {
    readHeaders(frame);
  } catch (const Malformed&) {
    // A cut frame is carried like any other that is not PGM.
  }
  return frame;
}

void writeCapture(const std::vector<Frame>& frames, const std::string& path) {
  constexpr std::uint32_t Magic = 0xA1B2C3D4, LongestFrame = 262144, Ethernet = 1;
  std::ofstream file(path, std::ios::binary);
  // A file that could not be opened throws here already.
  file.exceptions(std::ios::failbit | std::ios::badbit);
  file << u32(Magic) << u16(2) << u16(4) << u64(0) << u32(LongestFrame) << u32(Ethernet);
  for (const Frame& frame : frames) {
    const long micro = std::chrono::duration_cast<Duration>(frame.time - frames.front().time).count();
    file << u32(micro / 1000000) << u32(micro % 1000000) << u32(frame.bytes.size()) << u32(frame.bytes.size())
         << frame.bytes;
  }
  file.close();
}

}  // namespace harness
