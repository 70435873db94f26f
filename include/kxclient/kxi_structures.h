// Structures that applications hand to the verbs. Each starts with an identifier and a version; a higher
// version adds fields at the end, so that older programs go on working.
//
// Names and other texts of a fixed width are padded with blanks or zero bytes and need no terminator. Where a
// structure has both a pointer and an offset for the same thing, give one of them; the offset counts from the
// start of the structure that holds it.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "kxi_constants.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t KXHCONN;  // connection handle
typedef int32_t KXHOBJ;   // handle of an open object or of a subscription
typedef int64_t KXHMSG;   // message handle

// A text of any length
typedef struct KXCHARV {
  void* StringPtr;
  int32_t StringOffset;  // used when the pointer is null
  int32_t BufferSize;    // room for a returned text
  int32_t StringLength;  // on return the full length, also when the text was cut
  int32_t CodedCharSetId;
} KXCHARV;

// Channel definition: how to reach a queue manager. Clients use ChannelType KXCHT_CLIENT_CONNECTION.
typedef struct KXCD {
  char ChannelName[20];
  int32_t Version;
  int32_t ChannelType;
  int32_t TransportType;
  char Desc[64];
  char QMgrName[48];
  char XmitQName[48];
  char ShortConnectionName[20];
  char MCAName[20];
  char ModeName[8];
  char TpName[64];
  int32_t BatchSize;
  int32_t DiscInterval;
  int32_t ShortRetryCount;
  int32_t ShortRetryInterval;
  int32_t LongRetryCount;
  int32_t LongRetryInterval;
  char SecurityExit[128];
  char MsgExit[128];
  char SendExit[128];
  char ReceiveExit[128];
  int32_t SeqNumberWrap;
  int32_t MaxMsgLength;
  int32_t PutAuthority;
  int32_t DataConversion;
  char SecurityUserData[32];
  char MsgUserData[32];
  char SendUserData[32];
  char ReceiveUserData[32];
  // Version 2
  char UserIdentifier[12];
  char Password[12];
  char MCAUserIdentifier[12];
  int32_t MCAType;
  char ConnectionName[264];  // "host(port)", several separated by commas
  char RemoteUserIdentifier[12];
  char RemotePassword[12];
  // Version 3
  char MsgRetryExit[128];
  char MsgRetryUserData[32];
  int32_t MsgRetryCount;
  int32_t MsgRetryInterval;
  // Version 4. The exit lists are arrays of ExitNameLength and ExitDataLength characters an entry.
  int32_t HeartbeatInterval;  // seconds
  int32_t BatchInterval;
  int32_t NonPersistentMsgSpeed;
  int32_t StrucLength;
  int32_t ExitNameLength;
  int32_t ExitDataLength;
  int32_t MsgExitsDefined;
  int32_t SendExitsDefined;
  int32_t ReceiveExitsDefined;
  char* MsgExitPtr;
  char* MsgUserDataPtr;
  char* SendExitPtr;
  char* SendUserDataPtr;
  char* ReceiveExitPtr;
  char* ReceiveUserDataPtr;
  // Version 5
  void* ClusterPtr;
  int32_t ClustersDefined;
  int32_t NetworkPriority;
  // Version 6
  int32_t LongMCAUserIdLength;
  int32_t LongRemoteUserIdLength;
  char* LongMCAUserIdPtr;
  char* LongRemoteUserIdPtr;
  uint8_t MCASecurityId[40];
  uint8_t RemoteSecurityId[40];
  // Version 7
  char SSLCipherSpec[32];
  char* SSLPeerNamePtr;
  int32_t SSLPeerNameLength;
  int32_t SSLClientAuth;
  int32_t KeepAliveInterval;
  char LocalAddress[48];
  int32_t BatchHeartbeat;
  // Version 8
  int32_t HdrCompList[2];
  int32_t MsgCompList[16];
  int32_t CLWLChannelRank;
  int32_t CLWLChannelPriority;
  int32_t CLWLChannelWeight;
  int32_t ChannelMonitoring;
  int32_t ChannelStatistics;
  // Version 9
  int32_t SharingConversations;  // connections on one socket
  int32_t PropertyControl;
  int32_t MaxInstances;
  int32_t MaxInstancesPerClient;
  int32_t ClientChannelWeight;
  int32_t ConnectionAffinity;
  // Version 10
  int32_t BatchDataLimit;
  int32_t UseDLQ;
  int32_t DefReconnect;
  // Version 11
  char CertificateLabel[64];
} KXCD;

#define KXCD_LAST_VERSION 11

// Where the revocation of certificates is looked up. Records of an array follow each other at the length of
// their own version.
typedef struct KXAIR {
  char StrucId[4];
  int32_t Version;
  int32_t AuthInfoType;
  char ConnectionName[264];  // LDAP server, "host(port)"
  const char* LdapUserNamePtr;
  int32_t LdapUserNameOffset;
  int32_t LdapUserNameLength;
  char LdapPassword[32];
  // Version 2
  char OCSPResponderURL[256];
} KXAIR;

#define KXAIR_STRUC_ID "AIR "
#define KXAIR_LAST_VERSION 2

// TLS settings of the process
typedef struct KXSCO {
  char StrucId[4];
  int32_t Version;
  char KeyRepository[256];  // path without the file's ending
  char CryptoHardware[256];
  int32_t AuthInfoRecCount;
  int32_t AuthInfoRecOffset;
  KXAIR* AuthInfoRecPtr;
  // Version 2
  int32_t KeyResetCount;  // bytes after which new secret keys are agreed
  int32_t FipsRequired;
  // Version 3
  int32_t SuiteBPolicy[4];
  // Version 4
  int32_t CertificateValPolicy;
  // Version 5
  char CertificateLabel[64];
} KXSCO;

#define KXSCO_STRUC_ID "SCO "
#define KXSCO_LAST_VERSION 5

// Who connects
typedef struct KXCSP {
  char StrucId[4];
  int32_t Version;
  int32_t AuthenticationType;
  uint8_t Reserved1[4];
  const char* UserIdPtr;
  int32_t UserIdOffset;
  int32_t UserIdLength;
  uint8_t Reserved2[8];
  const char* PasswordPtr;
  int32_t PasswordOffset;
  int32_t PasswordLength;
} KXCSP;

#define KXCSP_STRUC_ID "CSP "

// Connect options
typedef struct KXCNO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  // Version 2
  int32_t ClientConnOffset;
  KXCD* ClientConnPtr;
  // Version 3
  uint8_t ConnTag[128];
  // Version 4
  KXSCO* TlsConfigPtr;
  int32_t TlsConfigOffset;
  // Version 5
  uint8_t ConnectionId[24];  // output
  int32_t SecurityParmsOffset;
  KXCSP* SecurityParmsPtr;
  // Version 6
  const char* ChannelTableUrlPtr;
  int32_t ChannelTableUrlOffset;
  int32_t ChannelTableUrlLength;
  uint8_t Reserved1[8];
} KXCNO;

#define KXCNO_STRUC_ID "CNO "
#define KXCNO_LAST_VERSION 6

// Records of a distribution list: its queues, and what became of each
typedef struct KXObjectRecord {
  char ObjectName[48];
  char ObjectQMgrName[48];
} KXObjectRecord;

typedef struct KXResponseRecord {
  int32_t CompCode;
  int32_t Reason;
} KXResponseRecord;

// Object descriptor: what to open
typedef struct KXOD {
  char StrucId[4];
  int32_t Version;
  int32_t ObjectType;
  char ObjectName[48];  // output, too: the name of a dynamic queue
  char ObjectQMgrName[48];
  char DynamicQName[48];
  char AlternateUserId[12];
  // Version 2
  int32_t RecsPresent;
  int32_t ReturnedWord1;
  int32_t ReturnedWord2;
  int32_t ReturnedWord3;
  int32_t ObjectRecOffset;
  int32_t ResponseRecOffset;
  KXObjectRecord* ObjectRecPtr;
  KXResponseRecord* ResponseRecPtr;
  // Version 3
  uint8_t AlternateSecurityId[40];
  char ResolvedQName[48];     // output
  char ResolvedQMgrName[48];  // output
  // Version 4
  KXCHARV ObjectString;
  KXCHARV SelectionString;
  KXCHARV ResolvedObjectString;  // output
  int32_t ResolvedType;          // output
} KXOD;

#define KXOD_STRUC_ID "OD  "
#define KXOD_LAST_VERSION 4

// Message descriptor
typedef struct KXMD {
  char StrucId[4];
  int32_t Version;
  int32_t Report;
  int32_t MsgType;
  int32_t Expiry;  // tenths of a second
  int32_t Feedback;
  int32_t Encoding;
  int32_t CodedCharSetId;
  char Format[8];
  int32_t Priority;
  int32_t Persistence;
  uint8_t MsgId[24];
  uint8_t CorrelId[24];
  int32_t BackoutCount;
  char ReplyToQ[48];
  char ReplyToQMgr[48];
  char UserIdentifier[12];
  uint8_t AccountingToken[32];
  char ApplIdentityData[32];
  int32_t PutApplType;
  char PutApplName[28];
  char PutDate[8];
  char PutTime[8];
  char ApplOriginData[4];
  // Version 2
  uint8_t GroupId[24];
  int32_t MsgSeqNumber;
  int32_t Offset;
  int32_t MsgFlags;
  int32_t OriginalLength;
} KXMD;

#define KXMD_STRUC_ID "MD  "
#define KXMD_LAST_VERSION 2

// Put-message options
typedef struct KXPMO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  int32_t Timeout;
  int32_t ContextHandle;  // object whose context is passed on
  int32_t ReturnedWord1;
  int32_t ReturnedWord2;
  int32_t ReturnedWord3;
  char ReturnedText[96];
  // Version 2
  int32_t RecsPresent;
  int32_t PutMsgRecFields;
  int32_t PutMsgRecOffset;
  int32_t ResponseRecOffset;
  void* PutMsgRecPtr;
  KXResponseRecord* ResponseRecPtr;
  // Version 3
  KXHMSG OriginalMsgHandle;
  KXHMSG NewMsgHandle;
  int32_t ReservedWord1;
  int32_t ReservedWord2;
} KXPMO;

#define KXPMO_STRUC_ID "PMO "
#define KXPMO_LAST_VERSION 3

// Get-message options
typedef struct KXGMO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  int32_t WaitInterval;  // milliseconds
  int32_t Signal1;
  int32_t Signal2;
  char ResolvedQName[48];  // output
  // Version 2
  int32_t MatchOptions;
  char GroupStatus;    // output
  char SegmentStatus;  // output
  char Segmentation;   // output
  char Reserved1;
  // Version 3
  uint8_t MsgToken[16];
  int32_t ReturnedLength;  // output
  // Version 4
  uint8_t Reserved2[4];
  KXHMSG MsgHandle;
} KXGMO;

#define KXGMO_STRUC_ID "GMO "
#define KXGMO_LAST_VERSION 4

// Subscription descriptor
typedef struct KXSD {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  char ObjectName[48];
  char Reserved1[52];
  int32_t SubExpiry;     // tenths of a second
  KXCHARV ObjectString;  // topic
  KXCHARV SubName;
  KXCHARV SubUserData;
  uint8_t SubCorrelId[24];
  int32_t PubPriority;
  uint8_t PubAccountingToken[32];
  char PubApplIdentityData[32];
  KXCHARV SelectionString;
  int32_t ReservedWord;
  KXCHARV ResolvedObjectString;  // output
} KXSD;

#define KXSD_STRUC_ID "SD  "

// Subscription-request options. The answer replaces the whole structure.
typedef struct KXSRO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  int32_t ReturnedWord;
} KXSRO;

#define KXSRO_STRUC_ID "SRO "

// Status structure. All but the first two fields and the buffers of the texts is output.
typedef struct KXSTS {
  char StrucId[4];
  int32_t Version;
  int32_t CompCode;
  int32_t Reason;
  int32_t Counter1;
  int32_t Counter2;
  int32_t Counter3;
  int32_t ObjectType;
  char ObjectName[48];
  char ObjectQMgrName[48];
  char ResolvedObjectName[48];
  char ResolvedQMgrName[48];
  // Version 2
  KXCHARV ObjectString;
  KXCHARV SubName;
  int32_t OpenOptions;
  int32_t SubOptions;
} KXSTS;

#define KXSTS_STRUC_ID "STAT"
#define KXSTS_LAST_VERSION 2

// Context of a callback
typedef struct KXCBC {
  char StrucId[4];
  int32_t Version;
  int32_t CallType;
  KXHOBJ ObjectHandle;
  void* CallbackArea;
  void* ConnectionArea;  // what the function leaves here comes back in the next call
  int32_t CompCode;
  int32_t Reason;
  int32_t State;
  int32_t DataLength;    // of the whole message
  int32_t BufferLength;  // of the part that is in the buffer
  int32_t Flags;
  int32_t ReconnectDelay;  // milliseconds; an event handler may change it
} KXCBC;

#define KXCBC_STRUC_ID "CBC "

// Function of the application that takes messages or events. An event comes without descriptor and options.
typedef void (*KXCallback)(KXHCONN connection, KXMD* descriptor, KXGMO* options, void* buffer,
                           KXCBC* context);

// Callback descriptor
typedef struct KXCBD {
  char StrucId[4];
  int32_t Version;
  int32_t CallbackType;
  int32_t Options;
  void* CallbackArea;  // handed to the function in every call
  KXCallback CallbackFunction;
  char CallbackName[128];  // "library(entry)", in place of the function
  int32_t MaxMsgLength;
} KXCBD;

#define KXCBD_STRUC_ID "CBD "

// Options for the control of callbacks
typedef struct KXCTLO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  int32_t Reserved;
  void* ConnectionArea;
} KXCTLO;

#define KXCTLO_STRUC_ID "CTLO"

// Begin options
typedef struct KXBO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
} KXBO;

#define KXBO_STRUC_ID "BO  "

// Options of the verbs for message handles and message properties
typedef struct KXCMHO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
} KXCMHO;

#define KXCMHO_STRUC_ID "CMHO"

typedef struct KXDMHO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
} KXDMHO;

#define KXDMHO_STRUC_ID "DMHO"

typedef struct KXDMPO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
} KXDMPO;

#define KXDMPO_STRUC_ID "DMPO"

typedef struct KXBMHO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
} KXBMHO;

#define KXBMHO_STRUC_ID "BMHO"

typedef struct KXMHBO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
} KXMHBO;

#define KXMHBO_STRUC_ID "MHBO"

typedef struct KXSMPO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  int32_t ValueEncoding;
  int32_t ValueCCSID;
} KXSMPO;

#define KXSMPO_STRUC_ID "SMPO"

typedef struct KXIMPO {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  int32_t RequestedEncoding;
  int32_t RequestedCCSID;
  int32_t ReturnedEncoding;  // output
  int32_t ReturnedCCSID;     // output
  int32_t Reserved;
  KXCHARV ReturnedName;
  char TypeString[8];
} KXIMPO;

#define KXIMPO_STRUC_ID "IMPO"

// Property descriptor
typedef struct KXPD {
  char StrucId[4];
  int32_t Version;
  int32_t Options;
  int32_t Support;
  int32_t Context;
  int32_t CopyOptions;
} KXPD;

#define KXPD_STRUC_ID "PD  "

#ifdef __cplusplus
}
#endif
