// For writers of exits: functions of an application's own libraries that the client calls. A channel exit
// sees the segments of a conversation, an API exit the verbs of an application.
#pragma once

#include "kxi.h"

#ifdef __cplusplus
extern "C" {
#endif

// Channel exits

typedef struct KXCXP {
  char StrucId[4];
  int32_t Version;
  int32_t ExitId;
  int32_t ExitReason;
  int32_t ExitResponse;       // the exit's answer
  int32_t ExitResponseFlags;  // the exit's answer
  int32_t Feedback;
  int32_t MaxSegmentLength;
  uint8_t ExitUserArea[16];  // kept for the exit between its calls
  char ExitData[32];
  int32_t MsgRetryCount;
  int32_t MsgRetryInterval;
  int32_t MsgRetryReason;
  int32_t HeaderLength;
  char PartnerName[48];
  int32_t ProtocolLevel;
  int32_t CapabilityFlags;
  int32_t ExitNumber;
  int32_t ExitSpace;  // bytes that a send exit, when it is initialised, reserves in each segment
  uint8_t TlsCertUserId[12];
  int32_t TlsIssuerNameLength;
  const char* TlsIssuerNamePtr;
  KXCSP* SecurityParmsPtr;  // a security exit may replace it
  int32_t HdrCompression;
  int32_t MsgCompression;
  KXHCONN Hconn;
  int32_t SharingConversations;
  int32_t IdentitySource;
  const KXIEP* EntryPointsPtr;
  char PartnerProduct[4];
  char PartnerVersion[8];
} KXCXP;

#define KXCXP_STRUC_ID "CXP "
#define KXCXP_LAST_VERSION 9
// clang-format off
#define KXCXP_DEFAULT {                                                                 \
  {'C', 'X', 'P', ' '}, 5, 0, 0, 0, 0, 0, 0, {0}, "", 0, 0, 0, 0, "", 0, 0, 1, 0, {0},  \
  0, NULL, NULL, 0, 0, KXHCONN_NONE, 0, 0, NULL, "", ""}
// clang-format on

// Send and receive exits get every segment of a verb whole. Its header, the first 28 bytes, stays as it is;
// the rest is theirs, up to MaxSegmentLength in all. Security exits get only what their partner said.
//
// The data are in the agent buffer. An exit that answers with KXXF_USE_EXIT_BUFFER puts the address of its
// own data into exitBuffer; the client hands length and address back in the next call.
//
// Exits of several sockets run at once, so nothing of theirs may lie in static variables: it belongs where
// ExitUserArea points. An exception out of an exit breaks the connection or ends the process.
typedef void (*KXChannelExit)(KXCXP* parameters, KXCD* definition, int32_t* dataLength,
                              int32_t* agentBufferLength, void* agentBuffer, int32_t* exitBufferLength,
                              void** exitBuffer);
typedef void (*KXAutoDefinitionExit)(KXCXP* parameters, KXCD* definition);

// ExitId
#define KXXT_SECURITY 11
#define KXXT_MESSAGE 12
#define KXXT_SEND 13
#define KXXT_RECEIVE 14
#define KXXT_MESSAGE_RETRY 15
#define KXXT_AUTO_DEFINITION 16

// ExitReason
#define KXXR_INITIALISE 11
#define KXXR_TERMINATE 12
#define KXXR_DATA 14
#define KXXR_SECURITY_MESSAGE 15
#define KXXR_INITIATE_SECURITY 16
#define KXXR_AUTO_DEFINITION 18
#define KXXR_SECURITY_PARAMETERS 29

// ExitResponse
#define KXXA_CONTINUE 0
#define KXXA_END_CHANNEL (-1)
#define KXXA_SEND_AND_EXPECT_ANSWER (-3)
#define KXXA_SEND (-4)
#define KXXA_SUPPRESS_EXIT (-5)
#define KXXA_CLOSE (-6)

// ExitResponseFlags
#define KXXF_USE_EXIT_BUFFER 0x00000004
#define KXXF_CONTINUE_CHAIN 0x00000008
#define KXXF_SUPPRESS_CHAIN 0x00000010

// API exits. The function that the configuration names is called when a connection starts and when it ends.
// At the start it registers functions for the verbs with KXXEP.

typedef struct KXAXP {
  char StrucId[4];
  int32_t Version;
  int32_t ExitId;
  int32_t CallerType;
  int32_t Phase;
  int32_t Verb;
  int32_t Response;  // the exit's answer
  int32_t Flags;
  char ExitName[48];
  char ExitData[33];
  char QMgrName[48];
  void* UserArea;             // kept for the exit and the connection
  const KXIEP* ConfigHandle;  // for KXXEP and KXZEP
} KXAXP;

#define KXAXP_STRUC_ID "AXP "
#define KXAXP_DEFAULT \
  { {'A', 'X', 'P', ' '}, 1, 2, 1, 0, 0, KXAXR_CONTINUE, 0, "", "", "", NULL, NULL }

typedef struct KXAXC {
  char StrucId[4];
  int32_t Version;
  int32_t Environment;
  int32_t ApplicationType;
} KXAXC;

#define KXAXC_STRUC_ID "AXC "
#define KXAXC_DEFAULT \
  { {'A', 'X', 'C', ' '}, 1, KXAXE_CLIENT, KXAT_CLIENT }

#define KXAXE_CLIENT 5

// Phase
#define KXAXPH_START 1
#define KXAXPH_BEFORE 2
#define KXAXPH_AFTER 3
#define KXAXPH_END 4

// Verb
#define KXAXV_CONN 0x00000001
#define KXAXV_DISC 0x00000002
#define KXAXV_OPEN 0x00000004
#define KXAXV_CLOSE 0x00000008
#define KXAXV_PUT1 0x00000010
#define KXAXV_PUT 0x00000020
#define KXAXV_GET 0x00000040
#define KXAXV_GET_DATA_CONVERSION 0x00000080  // before only
#define KXAXV_INQ 0x00000100
#define KXAXV_SET 0x00000200
#define KXAXV_BEGIN 0x00000400
#define KXAXV_CMIT 0x00000800
#define KXAXV_BACK 0x00001000
#define KXAXV_STAT 0x00002000
#define KXAXV_CB 0x00004000
#define KXAXV_CTL 0x00008000
#define KXAXV_CALLBACK 0x00010000
#define KXAXV_SUB 0x00020000
#define KXAXV_SUBRQ 0x00040000
#define KXAXV_XA_CLOSE 0x00080000
#define KXAXV_XA_COMMIT 0x00100000
#define KXAXV_XA_COMPLETE 0x00200000
#define KXAXV_XA_END 0x00400000
#define KXAXV_XA_FORGET 0x00800000
#define KXAXV_XA_OPEN 0x01000000
#define KXAXV_XA_PREPARE 0x02000000
#define KXAXV_XA_RECOVER 0x04000000
#define KXAXV_XA_ROLLBACK 0x08000000
#define KXAXV_XA_START 0x10000000

// Response
#define KXAXR_CONTINUE 0
#define KXAXR_SUPPRESS_CALL 1  // before a verb: it is not carried out
#define KXAXR_SUPPRESS_EXIT 2  // this exit is called no more, but for its end
#define KXAXR_FAILED 3         // the verb fails with the exit's reason

typedef void (*KXApiExit)(KXAXP* parameters, KXAXC* context, int32_t* compCode, int32_t* reason);

// Functions for the verbs. They get the address of every argument of the verb, and before the verb they may
// change all of them.
typedef void (*KXConnExit)(KXAXP*, KXAXC*, const char* queueManager, KXCNO** options, KXHCONN* connection,
                           int32_t* compCode, int32_t* reason);
typedef void (*KXDiscExit)(KXAXP*, KXAXC*, KXHCONN** connection, int32_t* compCode, int32_t* reason);
typedef void (*KXOpenExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXOD** descriptor, int32_t* options,
                           KXHOBJ** object, int32_t* compCode, int32_t* reason);
typedef void (*KXCloseExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXHOBJ** object, int32_t* options,
                            int32_t* compCode, int32_t* reason);
typedef void (*KXPutExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXHOBJ* object, KXMD** descriptor,
                          KXPMO** options, int32_t* length, void** data, int32_t* compCode, int32_t* reason);
typedef void (*KXPut1Exit)(KXAXP*, KXAXC*, KXHCONN* connection, KXOD** object, KXMD** descriptor,
                           KXPMO** options, int32_t* length, void** data, int32_t* compCode, int32_t* reason);
typedef void (*KXGetExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXHOBJ* object, KXMD** descriptor,
                          KXGMO** options, int32_t* bufferLength, void** buffer, int32_t** dataLength,
                          int32_t* compCode, int32_t* reason);
// For both KXINQ and KXSET
typedef void (*KXInqExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXHOBJ* object, int32_t* selectorCount,
                          int32_t** selectors, int32_t* intAttrCount, int32_t** intAttrs,
                          int32_t* charAttrLength, char** charAttrs, int32_t* compCode, int32_t* reason);
// For both KXCMIT and KXBACK
typedef void (*KXCmitExit)(KXAXP*, KXAXC*, KXHCONN* connection, int32_t* compCode, int32_t* reason);
typedef void (*KXBeginExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXBO** options, int32_t* compCode,
                            int32_t* reason);
typedef void (*KXStatExit)(KXAXP*, KXAXC*, KXHCONN* connection, int32_t* type, KXSTS** status,
                           int32_t* compCode, int32_t* reason);
typedef void (*KXCbExit)(KXAXP*, KXAXC*, KXHCONN* connection, int32_t* operation, KXHOBJ* object,
                         KXCBD** callback, KXMD** descriptor, KXGMO** options, int32_t* compCode,
                         int32_t* reason);
typedef void (*KXCtlExit)(KXAXP*, KXAXC*, KXHCONN* connection, int32_t* operation, KXCTLO** options,
                          int32_t* compCode, int32_t* reason);
typedef void (*KXSubExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXSD** descriptor, KXHOBJ** object,
                          KXHOBJ** subscription, int32_t* compCode, int32_t* reason);
typedef void (*KXSubrqExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXHOBJ* subscription, int32_t* action,
                            KXSRO** options, int32_t* compCode, int32_t* reason);
typedef void (*KXCallbackExit)(KXAXP*, KXAXC*, KXHCONN* connection, KXMD** descriptor, KXGMO** options,
                               void** buffer, KXCBC** context, int32_t* compCode, int32_t* reason);

// Functions for the calls of a transaction manager. The result is what it is told; one other than 0 before
// the call ends that, too. Identifiers are the XID32 of kxi_xa.h, whichever switch was called.
struct xid32_t;
// For xa_open and xa_close
typedef void (*KXXaOpenExit)(KXAXP*, KXAXC*, KXHCONN* connection, char** xaInfo, int32_t* rmid,
                             int32_t* flags, int32_t* result, int32_t* compCode, int32_t* reason);
// For xa_start, xa_end, xa_prepare, xa_commit, xa_rollback and xa_forget
typedef void (*KXXaBranchExit)(KXAXP*, KXAXC*, KXHCONN* connection, struct xid32_t** xid, int32_t* rmid,
                               int32_t* flags, int32_t* result, int32_t* compCode, int32_t* reason);
typedef void (*KXXaRecoverExit)(KXAXP*, KXAXC*, KXHCONN* connection, struct xid32_t** xids, int32_t* count,
                                int32_t* rmid, int32_t* flags, int32_t* result, int32_t* compCode,
                                int32_t* reason);
typedef void (*KXXaCompleteExit)(KXAXP*, KXAXC*, KXHCONN* connection, int32_t* handle, int32_t* retval,
                                 int32_t* rmid, int32_t* flags, int32_t* result, int32_t* compCode,
                                 int32_t* reason);

// Registers a function of the exit for one verb, before or after it. Only at the start of the connection.
static inline void KXXEP(const KXIEP* configHandle, int32_t phase, int32_t verb, KXEntryPoint function,
                         int32_t* compCode, int32_t* reason) {
  configHandle->KXXEP(configHandle, phase, verb, function, NULL, compCode, reason);
}

// Removes a registered function.
static inline void KXZEP(const KXIEP* configHandle, int32_t phase, int32_t verb, int32_t* compCode,
                         int32_t* reason) {
  configHandle->KXZEP(configHandle, phase, verb, compCode, reason);
}

#ifdef __cplusplus
}
#endif
