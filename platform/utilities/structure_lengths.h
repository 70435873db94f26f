// How long an application's structure is, by its version. An older program's structure ends early: nothing
// may be read or written behind it.
#pragma once

#include <kxclient/kxi.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace kx {

// Where each version of a structure ends: at the first field of the next one.
template <typename Structure>
inline constexpr std::array versionEnds = {sizeof(Structure)};

template <>
inline constexpr std::array versionEnds<KXCNO> = {
    offsetof(KXCNO, ClientConnOffset),   offsetof(KXCNO, ConnTag),
    offsetof(KXCNO, TlsConfigPtr),       offsetof(KXCNO, ConnectionId),
    offsetof(KXCNO, ChannelTableUrlPtr), sizeof(KXCNO),
};
template <>
inline constexpr std::array versionEnds<KXCD> = {
    offsetof(KXCD, UserIdentifier),
    offsetof(KXCD, MsgRetryExit),
    offsetof(KXCD, HeartbeatInterval),
    offsetof(KXCD, ClusterPtr),
    offsetof(KXCD, LongMCAUserIdLength),
    offsetof(KXCD, SSLCipherSpec),
    offsetof(KXCD, HdrCompList),
    offsetof(KXCD, SharingConversations),
    offsetof(KXCD, BatchDataLimit),
    offsetof(KXCD, CertificateLabel),
    sizeof(KXCD),
};
template <>
inline constexpr std::array versionEnds<KXSCO> = {
    offsetof(KXSCO, KeyResetCount),
    offsetof(KXSCO, SuiteBPolicy),
    offsetof(KXSCO, CertificateValPolicy),
    offsetof(KXSCO, CertificateLabel),
    offsetof(KXSCO, CertificateLabel) + sizeof(KXSCO::CertificateLabel),
};
template <>
inline constexpr std::array versionEnds<KXAIR> = {offsetof(KXAIR, OCSPResponderURL), sizeof(KXAIR)};
template <>
inline constexpr std::array versionEnds<KXOD> = {
    offsetof(KXOD, RecsPresent),
    offsetof(KXOD, AlternateSecurityId),
    offsetof(KXOD, ObjectString),
    offsetof(KXOD, ResolvedType) + sizeof(KXOD::ResolvedType),
};
template <>
inline constexpr std::array versionEnds<KXMD> = {offsetof(KXMD, GroupId), sizeof(KXMD)};
template <>
inline constexpr std::array versionEnds<KXPMO> = {
    offsetof(KXPMO, RecsPresent),
    offsetof(KXPMO, OriginalMsgHandle),
    sizeof(KXPMO),
};
template <>
inline constexpr std::array versionEnds<KXGMO> = {
    offsetof(KXGMO, MatchOptions),
    offsetof(KXGMO, MsgToken),
    offsetof(KXGMO, Reserved2),
    sizeof(KXGMO),
};
template <>
inline constexpr std::array versionEnds<KXSTS> = {offsetof(KXSTS, ObjectString), sizeof(KXSTS)};

// 0 for a version that does not exist.
template <typename Structure>
constexpr std::size_t nativeLength(std::int32_t version) {
  constexpr auto& ends = versionEnds<Structure>;
  return version >= 1 && static_cast<std::size_t>(version) <= ends.size() ? ends[version - 1] : 0;
}

// A copy of whole length; the fields that the application's version lacks have the given values.
template <typename Structure>
Structure wholeCopy(const Structure& structure, const Structure& defaults) {
  Structure copy = defaults;
  std::memcpy(&copy, &structure, nativeLength<Structure>(structure.Version));
  return copy;
}

}  // namespace kx
