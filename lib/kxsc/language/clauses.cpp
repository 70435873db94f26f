/*
 * Holds the tables that say which attributes a command takes, and the two functions that read
 * them. A clause names an attribute by its id and may change its keyword, limits or words for that
 * command; attributeOf() lays these changes over the common description, and findClause() searches
 * a table for a keyword and an object type. Types are bits, so that one row can serve several of
 * them. Rows are tried from the top, which matters where two share a keyword.
 */
#include "lib/kxsc/language/clauses.h"

namespace kx {
namespace {

// ---- Channels ----

constexpr Types sender = 0x001;
// One bit for each type, so that the mask of a row can name several: sender | server is 0x003.
constexpr Types server = 0x002;
constexpr Types receiver = 0x004;
constexpr Types requester = 0x008;
constexpr Types client = 0x010;
constexpr Types serverConnection = 0x020;
constexpr Types clusterSender = 0x040;
constexpr Types clusterReceiver = 0x080;
constexpr Types amqp = 0x100;

// Comes to 0x0C3. A cluster receiver counts both as sending and as receiving, so it takes the
// attributes of either group.
constexpr Types sending = sender | server | clusterSender | clusterReceiver;
constexpr Types receiving = receiver | requester | clusterReceiver;
constexpr Types messageChannels = sending | receiving;
constexpr Types ownProtocol = messageChannels | client | serverConnection;
// These types, 0x02C together, may be given ANY for message compression. The rest of ownProtocol
// is 0x0D3.
constexpr Types takeAnyCompression = receiver | requester | serverConnection;

// The number behind the word and ChannelType are separate codes that can differ: SVRCONN is 7 and
// 6, CLUSSDR is 9 and 7. The first agrees with what channelFilterValue() gives for the same word,
// so the two tables have to be changed together.
constexpr Variant channelVariants[] = {
    {kwSDR, 1, sender, false, {.ChannelType = 1}},
    {kwSVR, 2, server, false, {.ChannelType = 2}},
    {kwRCVR, 3, receiver, false, {.ChannelType = 3}},
    {kwRQSTR, 4, requester, false, {.ChannelType = 4}},
    {kwCLNTCONN, 6, client, false, {.ChannelType = channelTypeClientConnection}},
    {kwSVRCONN, 7, serverConnection, false, {.ChannelType = 6}},
    {kwCLUSSDR, 9, clusterSender, false, {.ChannelType = 7}},
    {kwCLUSRCVR, 8, clusterReceiver, false, {.ChannelType = 8}},
    {kwAMQP, 11, amqp, false, {.ChannelType = 9}},
};

// A row marked onlyDisplayed is still found by a search with allTypes. idChannelType stands here
// twice, to answer to its own keyword and to TYPE. Message compression is split into two rows
// whose masks, 0x02C and 0x0D3, do not overlap: a sender, 0x001, misses the first and lands on the
// second, where ANY is refused. With allTypes the upper one is found, so the row that takes ANY
// must stay above the other.
constexpr Clause channelRows[] = {
    {idConnectionAffinity, client},
    {idAlterationDate, onlyDisplayed},
    {idAlterationTime, onlyDisplayed},
    {idAmqpKeepAlive, amqp},
    {idBatchHeartbeat, sending},
    {idBatchInterval, sending},
    {idBatchDataLimit, sending},
    {idBatchSize, messageChannels},
    {idCertificateLabel, receiving | sender | server | client | serverConnection | amqp},
    {idChannelType, onlyDisplayed},
    {idChannelType, onlyDisplayed, kwTYPE},
    {idClientWeight, client},
    {idClusterNamelist, clusterSender | clusterReceiver},
    {idClusterName, clusterSender | clusterReceiver},
    {idClusterPriority, clusterSender | clusterReceiver},
    {idClusterRank, clusterSender | clusterReceiver},
    {idClusterWeight, clusterSender | clusterReceiver},
    {idHeaderCompression, ownProtocol},
    {idMessageCompression, takeAnyCompression},
    {.id = idMessageCompression, .types = ownProtocol & ~takeAnyCompression, .refusedValue = kwANY},
    {idConnectionName, sending | requester | client},
    {idDataConversion, sending},
    {idDefaultReconnect, client},
    {idChannelDescription, allTypes},
    {idDisconnectInterval, sending | serverConnection},
    {idHeartbeatInterval, ownProtocol},
    {idKeepAliveInterval, ownProtocol},
    {idLocalAddress, sending | requester | client | amqp},
    {idLongRetryCount, sending},
    {idLongRetryInterval, sending},
    {idMaxInstances, serverConnection | amqp},
    {idMaxInstancesPerClient, serverConnection},
    {idChannelMaxMessageLength, allTypes},
    {idMcaName, sending | requester},
    {idMcaType, sending | requester},
    {idMcaUser, messageChannels | serverConnection | amqp},
    {idModeName, sending | requester | client},
    {idChannelMonitoring, messageChannels | serverConnection},
    {idMessageRetryData, receiving},
    {idMessageRetryExit, receiving},
    {idMessageRetryCount, receiving},
    {idMessageRetryInterval, receiving},
    {idMessageData, messageChannels},
    {idMessageExit, messageChannels},
    {idNetworkPriority, clusterReceiver},
    {idNonPersistentSpeed, messageChannels},
    {idPassword, sender | server | requester | client | clusterSender},
    {idPort, amqp},
    {idPropertyControl, sending},
    {idPutAuthority, receiving},
    {idQueueManagerName, client},
    {idReceiveData, ownProtocol},
    {idReceiveExit, ownProtocol},
    {idResetSequence, onlyDisplayed},
    {idSecurityData, ownProtocol},
    {idSecurityExit, ownProtocol},
    {idSendData, ownProtocol},
    {idSendExit, ownProtocol},
    {idSequenceNumberWrap, messageChannels},
    {idSharingConversations, client | serverConnection},
    {idShortRetryCount, sending},
    {idShortRetryInterval, sending},
    {idSslClientAuthentication, receiving | server | serverConnection | amqp},
    {idCipherSpec, allTypes},
    {idPeerName, allTypes},
    {idChannelStatistics, messageChannels},
    {idTpName, sending | requester | client},
    {idTopicRoot, amqp},
    {idTransportType, ownProtocol},
    {idUseClientId, amqp},
    {idUseDeadLetterQueue, messageChannels},
    {idUserId, sender | server | requester | client | clusterSender},
    {idTransmissionQueue, sender | server},
};

// ---- Authentication information ----

constexpr Types crlLdap = 0x1;
constexpr Types ocsp = 0x2;
constexpr Types userAndPassword = 0x4;

// IDPWLDAP has two bits, 0x5, so it also takes the rows of crlLdap, such as the LDAP user and
// password. The true opens the shared attributes to both IDPW types, and readAttribute() finds
// there what no row grants them.
constexpr Variant authInfoVariants[] = {
    {kwCRLLDAP, 1, crlLdap, false, {.Object = objectCrlLdap}},
    {kwOCSP, 2, ocsp, false, {.Object = objectOcsp}},
    {kwIDPWOS, 3, userAndPassword, true, {.Object = objectIdPwOs}},
    {kwIDPWLDAP, 4, userAndPassword | crlLdap, true, {.Object = objectIdPwLdap}},
};

constexpr Clause authInfoRows[] = {
    {idAdoptContext, onlyDisplayed},
    {idAuthenticationMethod, onlyDisplayed},
    {idAuthorisationMethod, onlyDisplayed},
    {idAlterationDate, onlyDisplayed},
    {idAlterationTime, onlyDisplayed},
    {idAuthInfoType, onlyDisplayed},
    {idBaseDnGroups, onlyDisplayed},
    {idBaseDnUsers, onlyDisplayed},
    {idCheckClientBinding, onlyDisplayed},
    {idCheckLocalBinding, onlyDisplayed},
    {idGroupClass, onlyDisplayed},
    {idUserClass, onlyDisplayed},
    {idAuthInfoConnectionName, crlLdap},
    {idAuthInfoDescription, allTypes},
    {idFailureDelay, onlyDisplayed},
    {idFindGroupField, onlyDisplayed},
    {idGroupField, onlyDisplayed},
    {idLdapUser, crlLdap},
    {idLdapPassword, crlLdap},
    {idNestedGroups, onlyDisplayed},
    {idOcspUrl, ocsp},
    {idSecureCommunications, onlyDisplayed},
    {idShortUserField, onlyDisplayed},
    {idUserField, onlyDisplayed},
};

// ---- Other objects: only what differs from the clauses that they all share ----

constexpr Variant queueVariants[] = {{kwLCL, 1}, {kwMDL, 2}, {kwALS, 3}, {kwRMT, 6}};
// The value follows the same numbering as the protocols in channelFilterValue(), with TCP as 2,
// while Object is a code of its own, 23 for TCP. The two run in different orders, so neither can
// be worked out from the other.
constexpr Variant listenerVariants[] = {
    {.word = kwTCP, .value = 2, .codes = {.Object = 23}},
    {.word = kwSPX, .value = 4, .codes = {.Object = 24}},
    {.word = kwNETBIOS, .value = 3, .codes = {.Object = 25}},
    {.word = kwLU62, .value = 1, .codes = {.Object = 26}},
};
constexpr Variant channelAuthVariants[] = {
    {.word = kwBLOCKUSER, .value = 1, .codes = {.ChannelAuthType = 1}},
    {.word = kwBLOCKADDR, .value = 2, .codes = {.ChannelAuthType = 2}},
    {.word = kwSSLPEERMAP, .value = 3, .codes = {.ChannelAuthType = 3}},
    {.word = kwADDRESSMAP, .value = 4, .codes = {.ChannelAuthType = 4}},
    {.word = kwUSERMAP, .value = 5, .codes = {.ChannelAuthType = 5}},
    {.word = kwQMGRMAP, .value = 6, .codes = {.ChannelAuthType = 6}},
};
constexpr Variant clearVariants[] = {{kwRETAINED, 1}};

constexpr Clause definitionRows[] = {{.id = idReplace}};
constexpr Clause deleteChannelRows[] = {{.id = idChannelTable}};
constexpr Clause resolveChannelRows[] = {{.id = idInDoubtAction}};
// A row here settles which attribute a keyword means. Without it readSharedClause() would take the
// first fitting entry of the common table, where several entries can have the same keyword.
constexpr Clause queueRows[] = {
    {.id = idQueueDescription},
    {.id = idMaxMessageLength},
    {.id = idDefaultPersistence},
};
constexpr Clause processRows[] = {
    {.id = idQueueDescription},
    {.id = idApplicationId},
    {.id = idProcessUserData},
    {.id = idEnvironmentData},
};
// Up to 256 names are taken, and empty parentheses give an empty list.
constexpr Clause namelistRows[] = {
    {.id = idNamelistDescription},
    {.id = idNames, .mostItems = 256, .options = mayBeEmpty},
};
// Replaces the limits of the attribute for the queue manager alone: 32768 to 104857600, which is
// 100 times 1048576. Queues take the same attribute with its common limits.
constexpr Clause queueManagerRows[] = {
    {.id = idMaxMessageLength, .limits = Limits{32768, 104857600}},
    {.id = idSuiteB},
};
constexpr Clause listenerRows[] = {{.id = idListenerControl}};
// The slot goes along with a number or a single text to upyAddInt() or upyAddString(). Lists,
// bytes and yes-or-no values are added without it, so a slot in their rows would have no effect.
constexpr Clause topicRows[] = {
    {.id = idTopicString},
    {.id = idTopicType, .slot = 2},
    {.id = idDefaultPriority},
};
constexpr Clause commInfoRows[] = {
    {.id = idCommInfoType, .slot = 2},
    {.id = idCcsid},
};
constexpr Clause subscriptionRows[] = {
    {.id = idSubscriptionId, .options = identifies},
    {.id = idSubscriptionUserData},
    {.id = idTopicString},
};
constexpr Clause subscriptionIdRows[] = {{.id = idSubscriptionId, .options = identifies}};
// mostItems counts for lists of text, and holds principals and groups to one name each.
constexpr Clause authorityRows[] = {
    {.id = idProfileName, .slot = 0}, {.id = idObjectType, .slot = 1}, {.id = idPrincipals, .mostItems = 1},
    {.id = idGroups, .mostItems = 1}, {.id = idAuthoritiesToAdd},      {.id = idAuthoritiesToRemove},
};
// mayRepeat is passed on to upyAddString(), so that a policy can name several signers and
// recipients, each in a clause of its own.
constexpr Clause policyRows[] = {
    {.id = idSigner, .options = mayRepeat},
    {.id = idRecipient, .options = mayRepeat},
};
// The connection name answers to ADDRESS here. findClause() compares the replaced keyword, so the
// attribute's usual one does not lead to this row.
constexpr Clause channelAuthRows[] = {
    {.id = idAction, .keyword = kwACTION},
    {.id = idUserList, .options = mayBeEmpty},
    {.id = idAddressList, .options = mayBeEmpty},
    {.id = idConnectionName, .keyword = kwADDRESS},
};
// The name and the id of the queue manager share slot 2: whichever is given is added with the same
// slot.
constexpr Clause resetClusterRows[] = {
    {.id = idAction, .keyword = kwACTION},
    {.id = idQueueManagerName, .slot = 2},
    {.id = idQueueManagerId, .slot = 2},
};
constexpr Clause refreshClusterRows[] = {{.id = idRefreshRepository}};

// ---- What a DISPLAY takes with a value ----

constexpr ValueWord profileMatches[] = {
    {kwEXACT, matchExactProfile}, {kwPROFILE, matchProfiles}, {kwMEMBERSHIP, 34}};

// The selector is the channel name, whereas the other restriction rows that have a selector repeat
// their own id.
constexpr Clause channelRestrictionRows[] = {
    {.id = idChannelType, .keyword = kwTYPE, .slot = 1, .options = restricts, .selector = idChannelName}};
constexpr Clause authInfoRestrictionRows[] = {
    {.id = idAuthInfoType, .keyword = kwTYPE, .options = restricts}};
constexpr Clause queueRestrictionRows[] = {
    {.id = idQueueType, .slot = 1, .options = restricts, .selector = idQueueType},
    {.id = idTargetType, .options = restricts, .selector = idTargetType},
    {.id = idClusterName, .slot = 3, .options = restricts, .selector = idClusterName},
    {.id = idClusterNamelist, .slot = 4, .options = restricts, .selector = idClusterNamelist},
};
constexpr Clause channelStatusRestrictionRows[] = {
    {.id = idTransmissionQueue, .slot = 1, .options = restricts, .selector = idTransmissionQueue},
    {.id = idConnectionName, .slot = 2, .options = restricts, .selector = idConnectionName},
};
constexpr Clause queueStatusRestrictionRows[] = {
    {.id = idQueueStatusType},
    {.id = idOpenType, .options = restricts},
};
constexpr Clause clusterQueueManagerRestrictionRows[] = {
    {.id = idClusterName, .slot = 1, .options = restricts, .selector = idClusterName},
    {.id = idChannelName, .options = restricts, .selector = idChannelName},
};
constexpr Clause listenerRestrictionRows[] = {
    {.id = idTransportType, .options = restricts, .selector = idTransportType}};
constexpr Clause topicRestrictionRows[] = {
    {.id = idTopicType, .slot = 1, .options = restricts, .selector = idTopicType},
    {.id = idClusterName, .slot = 3, .options = restricts, .selector = idClusterName},
};
constexpr Clause topicStatusRestrictionRows[] = {
    {.id = idTopicStatusType, .keyword = kwTYPE, .slot = 1, .options = restricts}};
constexpr Clause subscriptionRestrictionRows[] = {
    {.id = idSubscriptionId, .options = identifies},
    {.id = idDurable, .options = restricts, .selector = idDurable},
    {.id = idSubscriptionType, .options = restricts, .selector = idSubscriptionType},
};
constexpr Clause commInfoRestrictionRows[] = {
    {.id = idCommInfoType, .slot = 1, .options = restricts, .selector = idCommInfoType}};
constexpr Clause pubSubRestrictionRows[] = {
    {.id = idPubSubType, .options = restricts, .selector = idPubSubType}};
constexpr Clause channelAuthRestrictionRows[] = {
    {.id = idChannelAuthType, .slot = 1, .options = restricts, .selector = idChannelAuthType},
    {.id = idChannelAuthMatch},
    {.id = idConnectionName, .keyword = kwADDRESS},
    {.id = idQueueManagerName},
    {.id = idPeerName},
};
// Under the keyword MATCH, the words of profileMatches replace those of the attribute.
constexpr Clause authorityRestrictionRows[] = {
    {.id = idAuthorityOptions, .keyword = kwMATCH, .slot = 0, .values = profileMatches},
    {.id = idObjectType, .slot = 1},
    {.id = idProfileName},
    {.id = idObjectName},
    {.id = idPrincipals, .mostItems = 1},
    {.id = idGroups, .mostItems = 1},
};
constexpr Clause connectionRestrictionRows[] = {{.id = idConnectionInfoType}};
constexpr Clause listenerStatusRows[] = {{.id = idListenerStatus}};
constexpr Clause serviceStatusRows[] = {{.id = idServiceStatus}};

}  // namespace

constexpr TypeChoice channelTypes{kwCHLTYPE, idChannelType, channelVariants};
constexpr TypeChoice authInfoTypes{kwAUTHTYPE, idAuthInfoType, authInfoVariants};
// Also points at the first variant, CRLLDAP. It does so by place, so a row put above that one in
// authInfoVariants would change the type named here.
constexpr TypeChoice optionalAuthInfoTypes{kwAUTHTYPE, idAuthInfoType, authInfoVariants,
                                           &authInfoVariants[0]};
constexpr TypeChoice queueTypes{kwQTYPE, idQueueType, queueVariants};
constexpr TypeChoice listenerTypes{kwTRPTYPE, idTransportType, listenerVariants};
constexpr TypeChoice channelAuthTypes{kwTYPE, idChannelAuthType, channelAuthVariants};
constexpr TypeChoice clearTypes{kwCLRTYPE, idClearType, clearVariants};

// The arrays themselves are invisible outside this namespace block, and other code reaches them
// through these names. The length comes with the array, so a new row needs no count.
constexpr Clauses channelClauses = channelRows;
constexpr Clauses authInfoClauses = authInfoRows;
constexpr Clauses definitionClauses = definitionRows;
constexpr Clauses deleteChannelClauses = deleteChannelRows;
constexpr Clauses resolveChannelClauses = resolveChannelRows;
constexpr Clauses queueClauses = queueRows;
constexpr Clauses processClauses = processRows;
constexpr Clauses namelistClauses = namelistRows;
constexpr Clauses queueManagerClauses = queueManagerRows;
constexpr Clauses listenerClauses = listenerRows;
constexpr Clauses topicClauses = topicRows;
constexpr Clauses commInfoClauses = commInfoRows;
constexpr Clauses subscriptionClauses = subscriptionRows;
constexpr Clauses subscriptionIdClauses = subscriptionIdRows;
constexpr Clauses authorityClauses = authorityRows;
constexpr Clauses policyClauses = policyRows;
constexpr Clauses channelAuthClauses = channelAuthRows;
constexpr Clauses resetClusterClauses = resetClusterRows;
constexpr Clauses refreshClusterClauses = refreshClusterRows;

// Kept apart from the clauses above, because an attribute can have another slot in a DISPLAY: the
// topic type has slot 2 in topicClauses and slot 1 in topicRestrictions. Both sorts of table have
// the same C++ type, so the compiler does not notice when they are mixed up.
constexpr Clauses channelRestrictions = channelRestrictionRows;
constexpr Clauses authInfoRestrictions = authInfoRestrictionRows;
constexpr Clauses queueRestrictions = queueRestrictionRows;
constexpr Clauses channelStatusRestrictions = channelStatusRestrictionRows;
constexpr Clauses queueStatusRestrictions = queueStatusRestrictionRows;
constexpr Clauses clusterQueueManagerRestrictions = clusterQueueManagerRestrictionRows;
constexpr Clauses listenerRestrictions = listenerRestrictionRows;
constexpr Clauses topicRestrictions = topicRestrictionRows;
constexpr Clauses topicStatusRestrictions = topicStatusRestrictionRows;
constexpr Clauses subscriptionRestrictions = subscriptionRestrictionRows;
constexpr Clauses commInfoRestrictions = commInfoRestrictionRows;
constexpr Clauses pubSubRestrictions = pubSubRestrictionRows;
constexpr Clauses channelAuthRestrictions = channelAuthRestrictionRows;
constexpr Clauses authorityRestrictions = authorityRestrictionRows;
constexpr Clauses connectionRestrictions = connectionRestrictionRows;
constexpr Clauses listenerStatusSelectors = listenerStatusRows;
constexpr Clauses serviceStatusSelectors = serviceStatusRows;

// Starts from a copy, so that the changes of one clause do not reach the common table or other
// commands. The id must have an entry in that table: add the attribute there before a clause that
// names it.
Attribute attributeOf(const Clause& clause) {
  Attribute attribute = *findAttribute(clause.id);
  if (clause.keyword != noWord) attribute.keyword = clause.keyword;
  if (clause.limits) attribute.limits = *clause.limits;
  if (!clause.values.empty()) attribute.values = clause.values;
  return attribute;
}

// Gives the first row that fits the types and the keyword, or null, on which readAttribute() goes
// on to its next source. The pointer leads into the table itself, not to a copy.
const Clause* findClause(Clauses clauses, Word keyword, Types types) {
  for (const auto& clause : clauses) {
    // One common bit is enough: IDPWLDAP, 0x5, fits a crlLdap row, 0x1. For a sender, 0x001 &
    // 0x100 is 0, so the rows for amqp alone are passed over. allTypes turns the test off and lets
    // rows in whatever their mask.
    if (types != allTypes && (clause.types & types) == 0) continue;
    const auto attribute = attributeOf(clause);
    // A flag is written as one of its words, so any of them leads to the row. Other kinds are
    // found by their keyword, after the clause has had the chance to replace it.
    if (attribute.kind == Kind::flag ? findWord(attribute.values, keyword) != nullptr
                                     : attribute.keyword == keyword)
      return &clause;
  }
  return nullptr;
}

}  // namespace kx
