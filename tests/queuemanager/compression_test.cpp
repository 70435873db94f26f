#include "tests/queuemanager/compression.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/queuemanager/raw_session.h"

using raw::Bytes;
using standin::SegmentCoder;

namespace {

constexpr std::size_t MaxSegment = 32760;
constexpr std::uint8_t Codes[] = {standin::NoCompression, standin::RunLengthCompression,
                                  standin::FastCompression, standin::HighCompression};

Bytes decompressed(SegmentCoder& coder, const Bytes& segment) {
  auto plain = coder.decompress(segment);
  return {plain.begin(), plain.end()};
}

void setLength(Bytes& segment) {
  raw::set(segment, 4, static_cast<std::int32_t>(htonl(static_cast<std::uint32_t>(segment.size()))));
}

}  // namespace

TEST(Compression, LaysSegmentsOutAsAgreed) {
  SegmentCoder coder(standin::SystemCompression, standin::RunLengthCompression, MaxSegment, false);
  Bytes plain = raw::segment(0x8D, 0x30, 44 + 13);
  raw::set(plain, 44,
           std::string_view("AAAAAAAAAAA\xAB"
                            "B",
                            13));
  Bytes coded = raw::segment(0x8D, 0x30, 44 + 4 + 6);
  coded[11] = 0x05;
  raw::set(coded, 44,
           std::string_view("\0\x36\0\x01"
                            "\xAB"
                            "A\x0B\xAB\xAB"
                            "B",
                            10));
  raw::expectBytes(coder.compress(plain), coded);
  coded[11] = 0x05;
  plain[11] = 0x05;
  setLength(coded);
  Bytes back = decompressed(coder, coded);
  setLength(back);
  raw::expectBytes(back, plain);
}

TEST(Compression, KeepsBothEndsInStep) {
  for (std::uint8_t message : Codes) {
    for (std::uint8_t header :
         {std::uint8_t{standin::NoCompression}, std::uint8_t{standin::SystemCompression}}) {
      for (bool isFilled : {false, true}) {
        SegmentCoder client(header, message, MaxSegment, isFilled);
        SegmentCoder queueManager(header, message, MaxSegment, isFilled);
        std::size_t firstLength = 0;
        for (int round = 0; round < 3; ++round) {
          Bytes put = raw::putRequest(7, std::string(1001, 'x') + std::to_string(round));
          put.resize(isFilled ? (put.size() + 3) / 4 * 4 : put.size());
          setLength(put);
          Bytes coded = client.compress(put);
          if (header != 0 && round > 0) {
            EXPECT_LT(coded.size(), firstLength);
          }
          if (round == 0) firstLength = coded.size();
          Bytes back = decompressed(queueManager, coded);
          back[11] = 0;
          setLength(back);
          raw::expectBytes(back, put);
        }
      }
    }
  }
}

TEST(Compression, SurvivesDamage) {
  std::mt19937 random(1);
  for (std::uint8_t message : Codes) {
    Bytes coded = SegmentCoder(standin::SystemCompression, message, MaxSegment, true)
                      .compress(raw::putRequest(7, std::string(1000, 'x')));
    for (int i = 0; i < 2000; ++i) {
      Bytes damaged = coded;
      damaged.resize(28 + random() % (damaged.size() - 27));
      for (int n = 0; n < 3; ++n)
        damaged[9 + random() % (damaged.size() - 9)] = static_cast<std::uint8_t>(random());
      SegmentCoder coder(standin::SystemCompression, message, MaxSegment, true);
      try {
        EXPECT_LE(coder.decompress(damaged).size(), MaxSegment);
      } catch (const standin::ProtocolError&) {
      }
    }
  }
}
