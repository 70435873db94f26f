// Where the interface structures hold integers, for callers whose integers are big-endian. Character fields,
// addresses and fields that clients never use are not listed.
#pragma once

#include <kxclient/kxi.h>

#include <array>
#include <cstddef>
#include <cstdint>

#include "platform/utilities/structure_lengths.h"

namespace kx {

// Integers of one width that follow each other.
struct Integers {
  std::uint16_t offset;
  std::uint8_t count;
  std::uint8_t width = sizeof(std::int32_t);
};

#define KX_WORDS(Structure, First, Last)                                                    \
  Integers {                                                                                \
    offsetof(Structure, First),                                                             \
        (offsetof(Structure, Last) - offsetof(Structure, First)) / sizeof(std::int32_t) + 1 \
  }
#define KX_WORD(Structure, Field) KX_WORDS(Structure, Field, Field)
#define KX_STRING(Structure, Field)                                 \
  Integers {                                                        \
    offsetof(Structure, Field) + offsetof(KXCHARV, StringOffset), 4 \
  }
#define KX_HANDLE(Structure, Field)               \
  Integers {                                      \
    offsetof(Structure, Field), 1, sizeof(KXHMSG) \
  }

// Structures that hold nothing but version and options.
template <typename Structure>
inline constexpr std::array integersOf = {KX_WORDS(Structure, Version, Options)};

template <>
inline constexpr std::array integersOf<KXCHARV> = {KX_WORDS(KXCHARV, StringOffset, CodedCharSetId)};
template <>
inline constexpr std::array integersOf<KXSMPO> = {KX_WORDS(KXSMPO, Version, ValueCCSID)};
template <>
inline constexpr std::array integersOf<KXPD> = {KX_WORDS(KXPD, Version, CopyOptions)};
template <>
inline constexpr std::array integersOf<KXCTLO> = {KX_WORDS(KXCTLO, Version, Reserved)};
template <>
inline constexpr std::array integersOf<KXSRO> = {KX_WORDS(KXSRO, Version, ReturnedWord)};
template <>
inline constexpr std::array integersOf<KXCBD> = {
    KX_WORDS(KXCBD, Version, Options),
    KX_WORD(KXCBD, MaxMsgLength),
};
template <>
inline constexpr std::array integersOf<KXIMPO> = {
    KX_WORDS(KXIMPO, Version, ReturnedCCSID),
    KX_STRING(KXIMPO, ReturnedName),
};
template <>
inline constexpr std::array integersOf<KXCSP> = {
    KX_WORDS(KXCSP, Version, AuthenticationType),
    KX_WORDS(KXCSP, UserIdOffset, UserIdLength),
    KX_WORDS(KXCSP, PasswordOffset, PasswordLength),
};
template <>
inline constexpr std::array integersOf<KXSD> = {
    KX_WORDS(KXSD, Version, Options), KX_WORD(KXSD, SubExpiry),     KX_STRING(KXSD, ObjectString),
    KX_STRING(KXSD, SubName),         KX_STRING(KXSD, SubUserData), KX_WORD(KXSD, PubPriority),
    KX_STRING(KXSD, SelectionString), KX_WORD(KXSD, ReservedWord),  KX_STRING(KXSD, ResolvedObjectString),
};
template <>
inline constexpr std::array integersOf<KXMD> = {
    KX_WORDS(KXMD, Version, CodedCharSetId),
    KX_WORDS(KXMD, Priority, Persistence),
    KX_WORD(KXMD, BackoutCount),
    KX_WORD(KXMD, PutApplType),
    KX_WORDS(KXMD, MsgSeqNumber, OriginalLength),
};
template <>
inline constexpr std::array integersOf<KXGMO> = {
    KX_WORDS(KXGMO, Version, Signal2),
    KX_WORD(KXGMO, MatchOptions),
    KX_WORD(KXGMO, ReturnedLength),
    KX_HANDLE(KXGMO, MsgHandle),
};
template <>
inline constexpr std::array integersOf<KXPMO> = {
    KX_WORDS(KXPMO, Version, ReturnedWord3),       KX_WORDS(KXPMO, RecsPresent, ResponseRecOffset),
    KX_HANDLE(KXPMO, OriginalMsgHandle),           KX_HANDLE(KXPMO, NewMsgHandle),
    KX_WORDS(KXPMO, ReservedWord1, ReservedWord2),
};
template <>
inline constexpr std::array integersOf<KXOD> = {
    KX_WORDS(KXOD, Version, ObjectType),   KX_WORDS(KXOD, RecsPresent, ResponseRecOffset),
    KX_STRING(KXOD, ObjectString),         KX_STRING(KXOD, SelectionString),
    KX_STRING(KXOD, ResolvedObjectString), KX_WORD(KXOD, ResolvedType),
};
template <>
inline constexpr std::array integersOf<KXSTS> = {
    KX_WORDS(KXSTS, Version, ObjectType),
    KX_STRING(KXSTS, ObjectString),
    KX_STRING(KXSTS, SubName),
    KX_WORDS(KXSTS, OpenOptions, SubOptions),
};
template <>
inline constexpr std::array integersOf<KXCNO> = {
    KX_WORDS(KXCNO, Version, ClientConnOffset),
    KX_WORD(KXCNO, TlsConfigOffset),
    KX_WORD(KXCNO, SecurityParmsOffset),
    KX_WORDS(KXCNO, ChannelTableUrlOffset, ChannelTableUrlLength),
};
template <>
inline constexpr std::array integersOf<KXSCO> = {
    KX_WORD(KXSCO, Version),
    KX_WORDS(KXSCO, AuthInfoRecCount, AuthInfoRecOffset),
    KX_WORDS(KXSCO, KeyResetCount, CertificateValPolicy),
};
template <>
inline constexpr std::array integersOf<KXAIR> = {
    KX_WORDS(KXAIR, Version, AuthInfoType),
    KX_WORDS(KXAIR, LdapUserNameOffset, LdapUserNameLength),
};
template <>
inline constexpr std::array integersOf<KXCD> = {
    KX_WORDS(KXCD, Version, TransportType),
    KX_WORDS(KXCD, BatchSize, LongRetryInterval),
    KX_WORDS(KXCD, SeqNumberWrap, DataConversion),
    KX_WORD(KXCD, MCAType),
    KX_WORDS(KXCD, MsgRetryCount, MsgRetryInterval),
    KX_WORDS(KXCD, HeartbeatInterval, ReceiveExitsDefined),
    KX_WORDS(KXCD, ClustersDefined, NetworkPriority),
    KX_WORDS(KXCD, LongMCAUserIdLength, LongRemoteUserIdLength),
    KX_WORDS(KXCD, SSLPeerNameLength, SSLClientAuth),
    KX_WORDS(KXCD, HdrCompList, DefReconnect),
};

// Where the last field ends that the tables were written for. Most structures end with an integer.
template <typename Structure>
inline constexpr std::size_t knownEnd = [] {
  const Integers last = integersOf<Structure>.back();
  return std::size_t{last.offset} + last.count * last.width;
}();
template <>
inline constexpr std::size_t knownEnd<KXCTLO> = KX_END_OF(KXCTLO, ConnectionArea);
template <>
inline constexpr std::size_t knownEnd<KXIMPO> = KX_END_OF(KXIMPO, TypeString);
template <>
inline constexpr std::size_t knownEnd<KXCNO> = KX_END_OF(KXCNO, Reserved1);
template <>
inline constexpr std::size_t knownEnd<KXSCO> = KX_END_OF(KXSCO, CertificateLabel);
template <>
inline constexpr std::size_t knownEnd<KXAIR> = KX_END_OF(KXAIR, OCSPResponderURL);
template <>
inline constexpr std::size_t knownEnd<KXCD> = KX_END_OF(KXCD, CertificateLabel);

#undef KX_WORDS
#undef KX_WORD
#undef KX_STRING
#undef KX_HANDLE

}  // namespace kx
