/*
 * Finds the filter of a command and checks that its attribute, operator and value suit each other.
 * pcfCheckFilter reads up to the first filter, and takeFilter checks its id, structure and length
 * and fills the descriptor. pcfMatchFilter then looks for the attribute's row in the rule table,
 * and applyRule judges the operator and value by the kind of that row. Reasons travel back up the
 * same way, and takeFilter replaces the general one for a wrong operator by that of the filter's
 * type.
 */
#include "lib/kxsc/definitions/filters.h"

#include <algorithm>

#include "lib/kxsc/pcf/secret_parameters.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

using Values = std::initializer_list<std::int32_t>;

bool isAmong(std::int32_t value, Values values) {
  return std::ranges::find(values, value) != values.end();
}

// ---- The rules ----

enum class FilterKind { number, listedValue, listOfValues, text, listOfTexts };

// The listed values of a number are special ones, which have no order. Passwords have no row.
constexpr struct FilterRule {
  // Decides which operators are allowed and whether the value must be among the listed ones.
  FilterKind kind;
  Values ids;
  // For the two kinds with listed values, these are the only ones accepted. For a number they are
  // those that may only be tested for equality. Texts leave them empty.
  Values values = {};
} pcfFilterRuleTable[] = {
    {FilterKind::number,
     {idBatchSize,         idDisconnectInterval,   idShortRetryCount,    idShortRetryInterval,
      idLongRetryCount,    idLongRetryInterval,    idSequenceNumberWrap, idChannelMaxMessageLength,
      idMessageRetryCount, idMessageRetryInterval, idHeartbeatInterval,  idBatchInterval,
      idNetworkPriority,   idBatchHeartbeat,       idClusterRank,        idClusterPriority,
      idClusterWeight,     idSharingConversations, idMaxInstances,       idMaxInstancesPerClient,
      idClientWeight,      idBatchDataLimit}},
    {FilterKind::number, {idKeepAliveInterval}, {-1}},
    {FilterKind::number, {idResetSequence}, {0}},
    {FilterKind::listedValue, {idChannelType}, {1, 2, 3, 4, 6, 7, 8, 9, 10, 11}},
    {FilterKind::listedValue, {idTransportType}, {1, 2, 3, 4}},
    {FilterKind::listedValue, {idPutAuthority, idMcaType, idNonPersistentSpeed}, {1, 2}},
    {FilterKind::listedValue, {idDataConversion, idSslClientAuthentication, idConnectionAffinity}, {0, 1}},
    {FilterKind::listedValue, {idChannelMonitoring, idChannelStatistics}, {-3, -1, 0, 17, 33, 65}},
    {FilterKind::listedValue, {idPropertyControl, idAuthInfoType}, {0, 1, 2, 3, 4}},
    {FilterKind::listedValue, {idUseDeadLetterQueue}, {0, 1, 2}},
    {FilterKind::listedValue, {idDefaultReconnect}, {0, 1, 2, 3}},
    {FilterKind::listOfValues,
     {idHeaderCompression},
     {KXCOMPRESS_NOT_AVAILABLE, KXCOMPRESS_NONE, KXCOMPRESS_SYSTEM}},
    {FilterKind::listOfValues,
     {idMessageCompression},
     {KXCOMPRESS_NOT_AVAILABLE, KXCOMPRESS_NONE, KXCOMPRESS_RLE, KXCOMPRESS_ZLIB_FAST, KXCOMPRESS_ZLIB_HIGH,
      KXCOMPRESS_ANY}},
    {FilterKind::text,
     {idChannelName,
      idChannelDescription,
      idAuthInfoDescription,
      idQueueManagerName,
      idTransmissionQueue,
      idMcaName,
      idModeName,
      idTpName,
      idSecurityExit,
      idSecurityData,
      idUserId,
      idMcaUser,
      idConnectionName,
      idAuthInfoConnectionName,
      idMessageRetryExit,
      idMessageRetryData,
      idClusterName,
      idClusterNamelist,
      idAlterationDate,
      idAlterationTime,
      idCipherSpec,
      idPeerName,
      idLocalAddress,
      idCertificateLabel,
      idAuthInfoName,
      idLdapUser,
      idOcspUrl}},
    {FilterKind::listOfTexts,
     {idMessageExit, idSendExit, idReceiveExit, idMessageData, idSendData, idReceiveData}},
};

// Traces the finding and hands the reason back, so that a check can do both in its return
// statement.
std::int32_t refuse(std::int32_t reason, const char* finding) {
  xtr_parms("%s", finding);
  return reason;
}

// Expects an operator that pcfMatchFilter has already found to be a known one. Depending on the
// kind, a wrong operator gives reasonOperatorNotAllowed or reasonFilter, and only the first is
// replaced in takeFilter.
std::int32_t applyRule(const FilterRule& rule, const FilterDescriptor& filter) {
  const bool equates = isAmong(filter.Operator, {KXCFOP_EQUAL, KXCFOP_NOT_EQUAL});
  const bool searches = isAmong(
      filter.Operator, {KXCFOP_CONTAINS, KXCFOP_EXCLUDES, KXCFOP_CONTAINS_LIKE, KXCFOP_EXCLUDES_LIKE});
  const bool isListed = isAmong(filter.IntegerValue, rule.values);
  constexpr auto onlyEquality = "error in Operator - only eq/ne valid for integer KX attribute";
  switch (rule.kind) {
    case FilterKind::number:
      if (searches)
        return refuse(reasonOperatorNotAllowed, "error in Operator - ct/ex not valid for integer value");
      // For idKeepAliveInterval, equal to -1 passes and greater than -1 is refused, since -1 is no
      // quantity. Greater than 30 passes, as 30 is not listed.
      return isListed && !equates ? refuse(reasonOperatorNotAllowed, onlyEquality) : 0;
    case FilterKind::listedValue:
      if (!equates) return refuse(reasonFilter, onlyEquality);
      break;
    case FilterKind::listOfValues:
      // Patterns have been refused for integers by now, so only KXCFOP_CONTAINS and
      // KXCFOP_EXCLUDES get through for these lists.
      if (!searches)
        return refuse(reasonFilter, "error in Operator - only ct/ex valid for int kx attr lists");
      break;
    case FilterKind::text:
      // Comparisons by order and patterns are both allowed for a single text; only the operators
      // that search a list are refused.
      return searches ? refuse(reasonOperatorNotAllowed, "error in Operator - ct/ex not valid for string")
                      : 0;
    case FilterKind::listOfTexts:
      // Returns at once because the texts are free and there are no listed values to compare with.
      if (searches) return 0;
      return refuse(reasonOperatorNotAllowed, "error in Operator - only ct/ex valid for string lists");
  }
  // Only the two kinds with a closed set of values come here. A channel type of 5, for example, is
  // refused because its row does not list it.
  return isListed ? 0 : refuse(reasonFilter, "error - value of parameter not valid");
}

void traceFilter(const FilterDescriptor& filter) {
  xtr_parms("Filter element operator: %d \n", filter.Operator);
  xtr_parms("Filter element parameter: %d \n", filter.Parameter);
  if (filter.Type == KXCFT_INTEGER_FILTER) return xtr_parms("Filter integer: %d \n", filter.IntegerValue);
  // The value of a secret attribute is masked before the filter is judged, so it stays out of the
  // trace even if the filter is refused.
  const auto text = isSecretParameter(filter.Parameter) ? secretMask : filter.ValueBytes;
  // The length is passed along because the bytes lie in the command and need not end with a null.
  xtr_parms("Filter String:%.*s", static_cast<int>(text.size()), text.data());
}

std::int32_t pcfMatchFilter(const FilterDescriptor& filter) {
  traceFilter(filter);
  const bool hasPattern =
      isAmong(filter.Operator, {KXCFOP_LIKE, KXCFOP_NOT_LIKE, KXCFOP_CONTAINS_LIKE, KXCFOP_EXCLUDES_LIKE});
  // Takes the comparing operators as one range of numbers, from KXCFOP_LESS to KXCFOP_NOT_LESS
  // with both included.
  const bool compares = filter.Operator >= KXCFOP_LESS && filter.Operator <= KXCFOP_NOT_LESS;
  if (!hasPattern && !compares && !isAmong(filter.Operator, {KXCFOP_CONTAINS, KXCFOP_EXCLUDES}))
    return reasonOperatorNotAllowed;
  // A pattern needs text to match, so integer and byte string filters are refused here whatever
  // their attribute.
  if (hasPattern && filter.Type != KXCFT_STRING_FILTER) return reasonFilter;
  for (const auto& rule : pcfFilterRuleTable) {
    if (!isAmong(filter.Parameter, rule.ids)) continue;
    xtr_parms("Parameter matched");
    // The first row that names the attribute decides, and later rows are not consulted.
    return applyRule(rule, filter);
  }
  xtr_parms("parameter %d not found in list\n", filter.Parameter);
  // An attribute without a row cannot be filtered on, even if the caller's list contains it.
  // idPassword and idPort are such cases.
  return reasonFilter;
}

// ---- The forms ----

// In the order of their types.
constexpr struct FilterForm {
  const char* name;
  std::int32_t firstId;
  std::int32_t lastId;
  std::int32_t notTaken;
  std::int32_t wrongStructure;
  std::int32_t wrongOperator = 0;
} filterForms[] = {
    {"KXCFT_INTEGER_FILTER", 1, lastIntegerId, reasonIntegerFilterNotTaken, reasonIntegerFilterStructure,
     reasonIntegerFilterOperator},
    {"KXCFT_STRING_FILTER", lastIntegerId + 1, lastStringId, reasonStringFilterNotTaken,
     reasonStringFilterStructure, reasonStringFilterOperator},
    {"KXCFT_BYTE_STRING_FILTER", firstBytesId, lastBytesId, reasonBytesFilterNotTaken,
     reasonBytesFilterStructure},
};

// Gives 0 or the reason for refusal. The descriptor is filled before the operator and value are
// judged, so it may hold a refused filter and must be used only after success.
std::int32_t takeFilter(const PcfParameter& given, TakenParameters attributes, FilterDescriptor* filter) {
  // The type serves as index, so the rows must follow the numbering of the types. The caller makes
  // sure that this is a filter.
  const auto& form = filterForms[given.Type - KXCFT_INTEGER_FILTER];
  xtr_parms("Parm type %s  Parameter (%d) Operator (%d)", form.name, given.Parameter, given.Operator);
  if (given.Parameter < form.firstId || given.Parameter > form.lastId) return form.notTaken;
  if (!hasSoundStructure(given)) return form.wrongStructure;
  const auto* attribute = findTaken(attributes, given.Parameter);
  // An attribute that the chosen channel type lacks gets the same reason as an id outside the
  // range.
  if (attribute == nullptr) return form.notTaken;
  const bool isText = given.Type == KXCFT_STRING_FILTER;
  // An empty text is refused as well as one longer than the attribute. Other types of filter have
  // no such check here.
  if (isText && (given.StringLength <= 0 || given.StringLength > attribute->longest))
    return reasonStringFilterLength;

  *filter = {given.Type,         given.Parameter, given.Operator,
             attribute->longest, given.Value,     isText ? ccsidOrProcess(given.CodedCharSetId) : 0,
             given.Data};
  // With this variable set, the rules for operators and values are passed over. The checks of id,
  // structure and length above still apply.
  if (xcsIsEnvironment("ZVT_FILTER_SYNTAX_CHECK_OFF")) return 0;
  const auto reason = pcfMatchFilter(*filter);
  // The table's reason for a wrong operator does not depend on the type, so it is exchanged here
  // for the one that belongs to the form.
  return reason == reasonOperatorNotAllowed ? form.wrongOperator : reason;
}

}  // namespace

// For callers that expect a filter: reaching the end of the message without one is an error. The
// reader is left just behind the filter, so the caller can go on from there.
bool pcfCheckFilter(CommandServerContext* context, PcfReader* reader, TakenParameters attributes,
                    FilterDescriptor* filter) {
  bool accepted = true;
  while (const auto parameter = reader->next()) {
    if (parameter->isFilter()) {
      const auto reason = takeFilter(*parameter, attributes, filter);
      // An accepted filter does not make up for an earlier parameter of a wrong type, hence
      // accepted and not true.
      return reason == 0 ? accepted : pcfSendErrorResponse(context, reason, naming(parameter->Parameter));
    }
    // Parameters with a type in this range are skipped without a response, as only the filter
    // matters here.
    if (parameter->Type < KXCFT_INTEGER || parameter->Type > KXCFT_STRING_LIST)
      accepted = pcfSendErrorResponse(context, reasonParameterType, naming(parameter->Parameter));
  }
  return pcfSendErrorResponse(context, reasonMessageLength);
}

}  // namespace kx
