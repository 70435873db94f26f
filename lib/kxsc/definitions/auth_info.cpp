// DEFINE, ALTER, DELETE and DISPLAY AUTHINFO.
#include "lib/kxsc/definitions/handlers.h"
#include "lib/kxsc/definitions/inquiry.h"
#include "lib/kxsc/definitions/open_table.h"
#include "lib/kxsc/definitions/revocation_list.h"
#include "lib/kxsc/definitions/value_checks.h"
#include "lib/kxsc/vocabulary/keywords.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// A probe's number is added to each.
constexpr std::int32_t errorsOfCreate = 0x5F0000;
constexpr std::int32_t errorsOfDelete = 0x600000;
constexpr std::int32_t errorsOfChange = 0x620000;
constexpr std::int32_t errorsOfInquire = 0x630000;

constexpr std::uint32_t messageAttributeMissing = 0x20008462;

// Stands for a type that was not given. An inquiry then shows both lists, while an ALTER is
// refused.
constexpr std::int32_t anyType = 0;
constexpr std::int32_t lastTypeOfQueueManagers = 4;

// Also used in parts: the first element alone where a command begins with just a name, the second
// alone for the optional type of an ALTER.
constexpr TakenParameter nameAndType[] = {{idAuthInfoName, authInfoNameLength}, {idAuthInfoType}};

// An inquiry takes from this both the selectors it knows and the attributes it shows, whichever
// type is asked for.
constexpr TakenParameter shownAttributes[] = {
    {idAuthInfoName, authInfoNameLength},
    {idAuthInfoType},
    {idAuthInfoDescription, 64},
    {idAuthInfoConnectionName, 264},
    {idLdapUser, 1024},
    {idLdapPassword, 32},
    {idOcspUrl, 256},
    {idAlterationDate, 12},
    {idAlterationTime, 8},
};

bool isTypeOfTable(std::int32_t type) {
  return type == KXAIT_CRL_LDAP || type == KXAIT_OCSP;
}

// These are told apart from numbers that are no type at all: DEFINE and ALTER refuse them as a
// wrong value, the others with another error.
bool isTypeOfQueueManagers(std::int32_t type) {
  return type > KXAIT_OCSP && type <= lastTypeOfQueueManagers;
}

bool refuseType(CommandServerContext* context) {
  return pcfSendErrorResponse(context, reasonWrongValue, naming(idAuthInfoType));
}

// Up to its first blank.
bool readName(CommandServerContext* context, PcfReader* reader, std::int32_t errorOfFilter,
              std::string_view* name) {
  // The name handed back is a view that outlives these values, so it relies on the message, which
  // the caller still holds. "AB  " gives "AB", a name without a blank is taken whole, and one that
  // begins with a blank becomes empty.
  CommandValues values;
  if (!getLeadingParms(context, reader, {.taken = {nameAndType, 1}, .errorOfFilter = errorOfFilter}, &values))
    return false;
  *name = values.recorded[0].Data;
  *name = name->substr(0, name->find(' '));
  return true;
}

// The list can be read only once the table is open. The two steps give codes of different kinds,
// so each has its own check, which also reports the failure.
bool readForUpdate(OpenTable& table, RevocationList* list) {
  return table.succeeded(table.open(TableUse::update)) && table.fileSucceeded(list->read(table.file()));
}

// The parameter's id chooses the check, so the caller need not pass the type along.
bool checkAddress(CommandServerContext* context, const PcfParameter& address, bool required) {
  return address.Parameter == idOcspUrl ? pcfCheckOCSPUrl(context, address.Data, required)
                                        : pcfCheckConnName(context, address.Data, required);
}

bool checkNewAddress(CommandServerContext* context, std::int32_t type, std::string_view name,
                     const PcfParameter* address) {
  // Only the default object of the same type is let off the requirement for an address.
  // SYSTEM.DEFAULT.AUTHINFO.OCSP is let off with type OCSP, but not with the LDAP type.
  const std::string_view defaultName =
      type == KXAIT_OCSP ? "SYSTEM.DEFAULT.AUTHINFO.OCSP" : "SYSTEM.DEFAULT.AUTHINFO.CRLLDAP";
  if (address != nullptr) return checkAddress(context, *address, name != defaultName);
  // From here on the parameter is missing altogether, which is refused for the default objects as
  // well.
  if (type == KXAIT_CRL_LDAP) return pcfSendErrorResponse(context, reasonConnectionNameMissing);
  // The override holds for this one response and is set back to 0 below. Otherwise later errors of
  // the same context would show this message, too.
  context->MessageOverride = messageAttributeMissing;
  refuseWithTexts(context, reasonParameterMissing, spellingOf(kwOCSPURL));
  context->MessageOverride = 0;
  return false;
}

// The attributes change only the list in memory. The file is written once, after all of them are
// set.
bool setAndStore(OpenTable& table, RevocationList* list, std::size_t index, const CommandValues& values) {
  for (const auto& attribute : values.recorded) list->set(index, attribute);
  return table.fileSucceeded(list->store(table.file()));
}

bool showList(OpenTable& table, std::int32_t type, std::string_view prefix, ResponseSeries* responses) {
  RevocationList list(type);
  // Entries of the other type may be waiting to be sent. They go out first, marked as not the
  // last, because the error response still follows.
  if (const auto code = list.read(table.file()); code != 0) {
    responses->sendWaiting(KXCFC_NOT_LAST);
    return table.fileSucceeded(code);
  }
  // A list without a match is no failure here. Whether anything was shown at all is judged by
  // pcfInquireAuthInfo, over both lists.
  for (std::size_t i = 0; i < list.size(); ++i)
    if (list.nameAt(i).starts_with(prefix) && !list.show(i, responses)) return false;
  return true;
}

bool showLists(CommandServerContext* context, std::int32_t wanted, std::string_view prefix,
               ResponseSeries* responses) {
  OpenTable table(context);
  const auto opened = table.open(TableUse::read);
  // Without a table there is nothing to show. The series stays empty, and the caller answers that
  // the name is unknown.
  if (opened == noTableAnywhere) return true;
  if (!table.succeeded(opened)) return false;
  bool allShown = true;
  // The &= evaluates its right side even after a failure, so a damaged OCSP list does not keep the
  // LDAP entries from being shown.
  for (const std::int32_t type : {KXAIT_OCSP, KXAIT_CRL_LDAP})
    if (wanted == anyType || wanted == type) allShown &= showList(table, type, prefix, responses);
  // The sending comes first in the condition, so that the series is closed even when a list has
  // failed.
  return responses->sendWaiting(KXCFC_LAST) && allShown;
}

}  // namespace

bool pcfCreateAuthInfo(CommandServerContext* context, std::string_view message) {
  constexpr std::int32_t mostParameters = 23;
  PcfReader reader(message);
  CommandValues leading, values;
  if (!checkParameterCount(context, reader, 2, mostParameters) ||
      !getLeadingParms(context, &reader, {.taken = nameAndType, .errorOfFilter = errorsOfCreate + 2},
                       &leading))
    return false;
  const auto name = leading.recorded[0].text();
  const auto type = leading.recorded[1].Value;
  xtr_parms("lAuthType %d", type);
  // Must come before the next check, which would answer these types with an internal error.
  if (isTypeOfQueueManagers(type)) return refuseType(context);
  if (!isTypeOfTable(type)) return refuseAsInternalError(context, errorsOfCreate + 7);

  // The type decides which attributes the list offers, so those of the other type are not among
  // the parameters taken below.
  RevocationList list(type);
  OpenTable table(context);
  std::vector taken(list.attributes().begin(), list.attributes().end());
  taken.push_back({idAuthInfoType});  // a second one is passed over
  const ParameterRules rules{.taken = taken, .takesReplace = true, .errorOfFilter = errorsOfCreate + 5};
  // Two parameters are read already, hence the count less 2. All these checks come before the list
  // is changed, so a refused command leaves the file as it was.
  if (!pcfGetParms(context, &reader, reader.header().ParameterCount - 2, rules, &values) ||
      !readForUpdate(table, &list) || !checkNewAddress(context, type, name, values.find(list.addressId())))
    return false;
  const auto replaced = values.replace.value_or(false) ? list.indexOf(name) : std::nullopt;
  // A full list refuses only an additional entry; replacing one needs no room.
  if (!replaced && list.isFull()) return pcfSendErrorResponse(context, KXRC_AUTH_INFO_COUNT_INVALID);
  // A replaced entry keeps its place, and a new one goes behind the last. With 3 entries a new one
  // gets index 3, while a replacement of the second stays at 1.
  const auto index = replaced.value_or(list.size());
  // Without this, attributes of the replaced entry that the command does not give would live on in
  // the new one.
  list.clearEntry(index);
  return setAndStore(table, &list, index, values);
}

bool pcfChangeAuthInfo(CommandServerContext* context, std::string_view message) {
  constexpr std::int32_t mostParameters = 21;
  PcfReader reader(message);
  std::string_view name;
  if (!checkParameterCount(context, reader, 1, mostParameters) ||
      !readName(context, &reader, errorsOfChange + 4, &name))
    return false;
  CommandValues values;
  // The look ahead uses a copy, so the reader itself does not move. Only an integer in this place
  // is taken for the type; anything else is left for the attributes.
  if (const auto ahead = PcfReader(reader).next(); ahead && ahead->Type == KXCFT_INTEGER)
    if (!pcfGetParms(context, &reader, 1, {.taken = {nameAndType + 1, 1}}, &values)) return false;
  const auto type = values.recorded.empty() ? anyType : values.recorded[0].Value;
  xtr_parms("AuthInfoType %d", type);
  if (isTypeOfQueueManagers(type)) return refuseType(context);
  // A command without a type ends here as well, since anyType is not a type of the table. So name
  // and type have both been read when the count less 2 is taken below.
  if (!isTypeOfTable(type)) return pcfSendErrorResponse(context, reasonObjectType);

  RevocationList list(type);
  OpenTable table(context);
  if (!pcfGetParms(context, &reader, reader.header().ParameterCount - 2,
                   {.taken = list.attributes(), .errorOfFilter = errorsOfChange + 5}, &values) ||
      !checkNothingLeft(context, reader) || !readForUpdate(table, &list))
    return false;
  const auto index = list.indexOf(name);
  if (!index) return refuseWithTexts(context, KXRC_OBJECT_NAME_UNKNOWN, name);
  const auto* address = values.find(list.addressId());
  // An ALTER may leave the address out and so keep the old one. One that is given has to be
  // complete, even for the default objects.
  return (address == nullptr || checkAddress(context, *address, true)) &&
         setAndStore(table, &list, *index, values);
}

bool pcfDeleteAuthInfo(CommandServerContext* context, std::string_view message) {
  PcfReader reader(message);
  std::string_view name;
  if (!checkParameterCount(context, reader, 1, 1) || !readName(context, &reader, errorsOfDelete + 4, &name) ||
      !checkNothingLeft(context, reader))
    return false;

  OpenTable table(context);
  // The message carries nothing but the name, so the list to look in is derived from how the name
  // begins.
  RevocationList list(name.starts_with(spellingOf(kwOCSP)) ? KXAIT_OCSP : KXAIT_CRL_LDAP);
  if (!readForUpdate(table, &list)) return false;
  const auto index = list.indexOf(name);
  // A name that is not in the list counts as deleted, and the file is not written.
  if (!index) return true;
  list.remove(*index);
  return table.fileSucceeded(list.store(table.file()));
}

bool pcfInquireAuthInfo(CommandServerContext* context, std::string_view message) {
  constexpr std::int32_t mostParameters = 4;
  std::vector<std::int32_t> known;
  for (const auto& attribute : shownAttributes) known.push_back(attribute.id);
  const InquiryRules rules{idAuthInfoName, idAuthInfoType, idAuthInfoSelectors, known, [](std::int32_t) {
                             return std::vector(std::begin(shownAttributes), std::end(shownAttributes));
                           }};
  PcfReader reader(message);
  std::string_view name;
  Inquiry inquiry{.type = anyType};
  if (!checkParameterCount(context, reader, 1, mostParameters) ||
      !readName(context, &reader, errorsOfInquire + 5, &name) ||
      !readInquiry(context, reader, rules, &inquiry))
    return false;
  // A type of a queue manager and an unknown number are refused alike here, unlike in DEFINE and
  // ALTER.
  if (inquiry.type != anyType && !isTypeOfTable(inquiry.type)) {
    xtr_parms("Invalid inquire authtype %d", inquiry.type);
    return refuseType(context);
  }

  // Also without an asterisk a name selects all that begin with it.
  const auto prefix = name.substr(0, name.find('*'));
  // "AB*" and "AB" both give the prefix "AB". A lone "*" gives an empty one, with which all names
  // begin.
  ResponseSeries responses(context, inquiry.selected);
  // The unknown name is reported only when the showing went well and yielded nothing. After a
  // failure that has had its response a second one would be wrong.
  return showLists(context, inquiry.type, prefix, &responses) &&
         (!responses.isEmpty() || refuseWithTexts(context, KXRC_OBJECT_NAME_UNKNOWN, prefix));
}

}  // namespace kx
