// How descriptor fields and property types travel among the properties of the multicast library.
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>

namespace kx {

// The type of a property in the verbs' terms, which travels beside the library's own.
enum CarriedType : std::int32_t {
  carriedByteString = 1,
  carriedString = 2,
  carriedBoolean = 3,
  carriedNull = 4,
  carriedInt8 = 5,  // this and the next are understood, and never sent
  carriedInt16 = 6,
  carriedInt32 = 7,
  carriedInt64 = 8,
  carriedFloat32 = 9,
  carriedFloat64 = 10,
};

struct CarriedField {
  std::int16_t Identifier;
  CarriedType Type;
  std::size_t Offset;  // in KXMD
  std::size_t Width;
  bool IsForReplies;  // travels under MCPROP::reply, too
};

constexpr std::int16_t identifierReplyToQ = -1013;
constexpr std::int16_t identifierReplyToQMgr = -1014;
constexpr std::int16_t identifierApplOriginData = -1022;  // travels in UTF-8
constexpr std::int16_t identifierPubOptions = -1053;      // no field: the retain option

// In the order in which they are sent.
inline constexpr CarriedField carriedFields[] = {
    {-1001, carriedInt32, offsetof(KXMD, Report), 4, false},
    {-1002, carriedInt32, offsetof(KXMD, MsgType), 4, true},
    {-1003, carriedInt32, offsetof(KXMD, Expiry), 4, false},
    {-1004, carriedInt32, offsetof(KXMD, Feedback), 4, false},
    {-1005, carriedInt32, offsetof(KXMD, Encoding), 4, false},
    {-1006, carriedInt32, offsetof(KXMD, CodedCharSetId), 4, false},
    {-1007, carriedString, offsetof(KXMD, Format), 8, false},
    {-1008, carriedInt32, offsetof(KXMD, Priority), 4, false},
    {-1009, carriedInt32, offsetof(KXMD, Persistence), 4, false},
    {-1010, carriedByteString, offsetof(KXMD, MsgId), 24, true},
    {-1012, carriedInt32, offsetof(KXMD, BackoutCount), 4, false},
    {identifierReplyToQ, carriedString, offsetof(KXMD, ReplyToQ), 48, true},
    {identifierReplyToQMgr, carriedString, offsetof(KXMD, ReplyToQMgr), 48, true},
    {-1020, carriedString, offsetof(KXMD, PutDate), 8, false},
    {-1021, carriedString, offsetof(KXMD, PutTime), 8, false},
    {identifierApplOriginData, carriedString, offsetof(KXMD, ApplOriginData), 4, false},
};

// A field that has the value of this descriptor does not travel. It is not KXMD_DEFAULT.
inline constexpr KXMD multicastDefaultDescriptor = [] {
  KXMD md{};
  const auto blank = [](auto& field) {
    for (auto& character : field) character = ' ';
  };
  blank(md.StrucId);
  md.StrucId[0] = 'M';
  md.StrucId[1] = 'D';
  md.Version = 2;
  md.MsgType = 8;
  md.Expiry = -1;
  md.Encoding = 546;
  blank(md.Format);
  md.Priority = -1;
  md.Persistence = 2;
  blank(md.PutDate);
  blank(md.PutTime);
  blank(md.ApplOriginData);
  md.MsgSeqNumber = 1;
  md.OriginalLength = -1;
  return md;
}();

}  // namespace kx
