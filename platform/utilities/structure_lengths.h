// How long an application's structure is, by its version. An older program's structure ends early: nothing
// may be read or written behind it.
#pragma once

#include <kxclient/kxi.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace kx {

#define KX_END_OF(Structure, Field) (offsetof(Structure, Field) + sizeof(Structure::Field))

// Where each version of a structure ends: at the first field of the next one, or behind its own last field.
// Structures that are not listed have a single version.
template <typename Structure>
inline constexpr std::array versionEnds = {sizeof(Structure)};

template <>
inline constexpr std::array versionEnds<KXCNO> = {
    offsetof(KXCNO, ClientConnOffset),   offsetof(KXCNO, ConnTag),
    offsetof(KXCNO, TlsConfigPtr),       offsetof(KXCNO, ConnectionId),
    offsetof(KXCNO, ChannelTableUrlPtr), KX_END_OF(KXCNO, Reserved1),
};
template <>
inline constexpr std::array versionEnds<KXCD> = {
    offsetof(KXCD, UserIdentifier),   offsetof(KXCD, MsgRetryExit),         offsetof(KXCD, HeartbeatInterval),
    offsetof(KXCD, ClusterPtr),       offsetof(KXCD, LongMCAUserIdLength),  offsetof(KXCD, SSLCipherSpec),
    offsetof(KXCD, HdrCompList),      offsetof(KXCD, SharingConversations), offsetof(KXCD, BatchDataLimit),
    offsetof(KXCD, CertificateLabel), KX_END_OF(KXCD, CertificateLabel),
};
template <>
inline constexpr std::array versionEnds<KXSCO> = {
    offsetof(KXSCO, KeyResetCount),        offsetof(KXSCO, SuiteBPolicy),
    offsetof(KXSCO, CertificateValPolicy), offsetof(KXSCO, CertificateLabel),
    KX_END_OF(KXSCO, CertificateLabel),
};
template <>
inline constexpr std::array versionEnds<KXAIR> = {
    offsetof(KXAIR, OCSPResponderURL),
    KX_END_OF(KXAIR, OCSPResponderURL),
};
template <>
inline constexpr std::array versionEnds<KXOD> = {
    offsetof(KXOD, RecsPresent),
    offsetof(KXOD, AlternateSecurityId),
    offsetof(KXOD, ObjectString),
    KX_END_OF(KXOD, ResolvedType),
};
template <>
inline constexpr std::array versionEnds<KXMD> = {offsetof(KXMD, GroupId), KX_END_OF(KXMD, OriginalLength)};
template <>
inline constexpr std::array versionEnds<KXPMO> = {
    offsetof(KXPMO, RecsPresent),
    offsetof(KXPMO, OriginalMsgHandle),
    KX_END_OF(KXPMO, ReservedWord2),
};
template <>
inline constexpr std::array versionEnds<KXGMO> = {
    offsetof(KXGMO, MatchOptions),
    offsetof(KXGMO, MsgToken),
    offsetof(KXGMO, Reserved2),
    KX_END_OF(KXGMO, MsgHandle),
};
template <>
inline constexpr std::array versionEnds<KXSD> = {KX_END_OF(KXSD, ResolvedObjectString)};
template <>
inline constexpr std::array versionEnds<KXSTS> = {
    offsetof(KXSTS, ObjectString),
    KX_END_OF(KXSTS, SubOptions),
};

// Whether no field lies behind `end`, but at most the fill that rounds the structure up. Once a field takes
// the place of the fill, the structure has none.
template <typename Structure>
constexpr bool endsAt(std::size_t end) {
  constexpr std::size_t unit = alignof(Structure);
  return (end + unit - 1) / unit * unit == sizeof(Structure) &&
         (end == sizeof(Structure) || !std::has_unique_object_representations_v<Structure>);
}

// A new field comes with a new version, since older programs have no room for it.
template <typename Structure>
constexpr bool endsWithVersion(std::size_t last) {
  return versionEnds<Structure>.size() == last && endsAt<Structure>(versionEnds<Structure>.back());
}
static_assert(endsWithVersion<KXCNO>(KXCNO_LAST_VERSION));
static_assert(endsWithVersion<KXCD>(KXCD_LAST_VERSION));
static_assert(endsWithVersion<KXSCO>(KXSCO_LAST_VERSION));
static_assert(endsWithVersion<KXAIR>(KXAIR_LAST_VERSION));
static_assert(endsWithVersion<KXOD>(KXOD_LAST_VERSION));
static_assert(endsWithVersion<KXMD>(KXMD_LAST_VERSION));
static_assert(endsWithVersion<KXPMO>(KXPMO_LAST_VERSION));
static_assert(endsWithVersion<KXGMO>(KXGMO_LAST_VERSION));
static_assert(endsWithVersion<KXSD>(1));
static_assert(endsWithVersion<KXSTS>(KXSTS_LAST_VERSION));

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
