// For transaction managers: the XA interface of the client. One that has an xa.h of its own includes that
// first.
#pragma once

#include <stdint.h>

#include "kxi.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifndef XA_H

#define XIDDATASIZE 128

typedef struct xid_t {
  long formatID;  // -1: no transaction
  long gtrid_length;
  long bqual_length;
  char data[XIDDATASIZE];  // global transaction identifier, then branch qualifier
} XID;

typedef struct xa_switch_t {
  char name[32];
  long flags;
  long version;
  int (*xa_open_entry)(char* info, int rmid, long flags);
  int (*xa_close_entry)(char* info, int rmid, long flags);
  int (*xa_start_entry)(XID* xid, int rmid, long flags);
  int (*xa_end_entry)(XID* xid, int rmid, long flags);
  int (*xa_rollback_entry)(XID* xid, int rmid, long flags);
  int (*xa_prepare_entry)(XID* xid, int rmid, long flags);
  int (*xa_commit_entry)(XID* xid, int rmid, long flags);
  int (*xa_recover_entry)(XID* xids, long count, int rmid, long flags);
  int (*xa_forget_entry)(XID* xid, int rmid, long flags);
  int (*xa_complete_entry)(int* handle, int* retval, int rmid, long flags);
} xa_switch_t;

// Flags
#define TMNOFLAGS 0x00000000L
#define TMREGISTER 0x00000001L
#define TMNOMIGRATE 0x00000002L
#define TMJOIN 0x00200000L
#define TMMULTIPLE 0x00400000L
#define TMENDRSCAN 0x00800000L
#define TMSTARTRSCAN 0x01000000L
#define TMSUSPEND 0x02000000L
#define TMSUCCESS 0x04000000L
#define TMRESUME 0x08000000L
#define TMNOWAIT 0x10000000L
#define TMFAIL 0x20000000L
#define TMONEPHASE 0x40000000L
#define TMASYNC 0x80000000L

// Answers of the entries
#define XA_OK 0
#define XA_RDONLY 3
#define XA_RETRY 4
#define XA_HEURMIX 5
#define XA_HEURRB 6
#define XA_HEURCOM 7
#define XA_HEURHAZ 8
#define XA_NOMIGRATE 9
#define XA_RBBASE 100
#define XA_RBROLLBACK 100
#define XA_RBCOMMFAIL 101
#define XA_RBDEADLOCK 102
#define XA_RBINTEGRITY 103
#define XA_RBOTHER 104
#define XA_RBPROTO 105
#define XA_RBTIMEOUT 106
#define XA_RBTRANSIENT 107
#define XA_RBEND 107
#define XAER_ASYNC (-2)
#define XAER_RMERR (-3)
#define XAER_NOTA (-4)
#define XAER_INVAL (-5)
#define XAER_PROTO (-6)
#define XAER_RMFAIL (-7)
#define XAER_DUPID (-8)
#define XAER_OUTSIDE (-9)

// Answers of ax_reg
#define TM_OK 0
#define TM_RESUME 1
#define TM_JOIN 2

#endif  // XA_H

// Identifier and switch for transaction managers that were written for a long of 32 bits
typedef struct xid32_t {
  int32_t formatID;
  int32_t gtrid_length;
  int32_t bqual_length;
  char data[128];
} XID32;

typedef struct xa_switch32_t {
  char name[32];
  int32_t flags;
  int32_t version;
  int (*xa_open_entry)(char* info, int rmid, int32_t flags);
  int (*xa_close_entry)(char* info, int rmid, int32_t flags);
  int (*xa_start_entry)(XID32* xid, int rmid, int32_t flags);
  int (*xa_end_entry)(XID32* xid, int rmid, int32_t flags);
  int (*xa_rollback_entry)(XID32* xid, int rmid, int32_t flags);
  int (*xa_prepare_entry)(XID32* xid, int rmid, int32_t flags);
  int (*xa_commit_entry)(XID32* xid, int rmid, int32_t flags);
  int (*xa_recover_entry)(XID32* xids, int32_t count, int rmid, int32_t flags);
  int (*xa_forget_entry)(XID32* xid, int rmid, int32_t flags);
  int (*xa_complete_entry)(int* handle, int* retval, int rmid, int32_t flags);
} xa_switch32_t;

// The head of the table that KXIEP's Reserved2 leads to
typedef struct KXZIEP {
  char StrucId[4];  // "ZIEP"
  int32_t Version;
  int32_t Reserved[2];
  const xa_switch32_t* StaticSwitch32;
  const xa_switch32_t* DynamicSwitch32;
  const struct xa_switch_t* StaticSwitch;
  const struct xa_switch_t* DynamicSwitch;
} KXZIEP;

// With the static switch the transaction manager starts every branch. With the dynamic one the client
// registers through ax_reg, at the first get or put in syncpoint.
static inline const struct xa_switch_t* kxXaSwitch(int dynamic) {
  const KXZIEP* switches = (const KXZIEP*)reqKXInterface->Reserved2;
  return dynamic ? switches->DynamicSwitch : switches->StaticSwitch;
}

static inline const xa_switch32_t* kxXaSwitch32(int dynamic) {
  const KXZIEP* switches = (const KXZIEP*)reqKXInterface->Reserved2;
  return dynamic ? switches->DynamicSwitch32 : switches->StaticSwitch32;
}

#ifdef __cplusplus
}
#endif
