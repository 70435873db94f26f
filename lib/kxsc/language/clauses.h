// The attributes that commands take, in groups.
#pragma once

#include <optional>
#include <span>

#include "lib/kxsc/language/parse_state.h"
#include "lib/kxsc/vocabulary/attributes.h"

namespace kx {

// A bit for each type of an object. A clause that no type takes can still be displayed.
using Types = std::uint16_t;
constexpr Types allTypes = 0xFFFF;
constexpr Types onlyDisplayed = 0;

// Bits of Clause::options.
constexpr std::uint8_t mayRepeat = 0x01;
constexpr std::uint8_t mayBeEmpty = 0x02;  // a list
constexpr std::uint8_t restricts = 0x04;   // which objects a DISPLAY shows
constexpr std::uint8_t identifies = 0x08;  // it stands for the object's name, and is no attribute

// An attribute as some commands take it. What it does not say is as in the attribute's own row.
struct Clause {
  std::int32_t id;
  Types types = allTypes;
  Word keyword = noWord;
  int slot = workArea;
  std::optional<Limits> limits{};
  ValueWords values{};
  Word refusedValue = noWord;
  std::size_t mostItems = SIZE_MAX;
  std::uint8_t options = 0;
  std::int32_t selector = 0;  // that a restriction implies
};
using Clauses = std::span<const Clause>;

// The attribute's row with what the clause says instead.
Attribute attributeOf(const Clause& clause);

const Clause* findClause(Clauses clauses, Word keyword, Types types = allTypes);

// A type that a command names before all other attributes.
struct Variant {
  Word word;
  std::int32_t value;
  Types type = allTypes;
  bool takesSharedClauses = false;
  UpyErrorRecord codes{};  // those that it leaves for the help
};

struct TypeChoice {
  Word keyword = noWord;
  std::int32_t id = 0;
  std::span<const Variant> variants{};
  const Variant* whenLeftOut = nullptr;  // none: it must be given
};

extern const TypeChoice channelTypes, authInfoTypes, optionalAuthInfoTypes, queueTypes, listenerTypes,
    channelAuthTypes, clearTypes;

extern const Clauses definitionClauses;  // of every DEFINE
extern const Clauses channelClauses, deleteChannelClauses, resolveChannelClauses, authInfoClauses,
    queueClauses, processClauses, namelistClauses, queueManagerClauses, listenerClauses, topicClauses,
    commInfoClauses, subscriptionClauses, subscriptionIdClauses, authorityClauses, policyClauses,
    channelAuthClauses, resetClusterClauses, refreshClusterClauses;

// Of DISPLAY commands.
extern const Clauses channelRestrictions, authInfoRestrictions, queueRestrictions, channelStatusRestrictions,
    queueStatusRestrictions, clusterQueueManagerRestrictions, listenerRestrictions, topicRestrictions,
    topicStatusRestrictions, subscriptionRestrictions, commInfoRestrictions, pubSubRestrictions,
    channelAuthRestrictions, authorityRestrictions, connectionRestrictions;
extern const Clauses listenerStatusSelectors, serviceStatusSelectors;

// Values of idAuthorityOptions.
constexpr std::int32_t matchExactProfile = 17;
constexpr std::int32_t matchProfiles = 33;
constexpr std::int32_t cumulativeAuthority = 256;

}  // namespace kx
