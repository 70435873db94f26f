// For transaction managers: the XA interface of the client
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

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

// The same for transaction managers that were written for a long of 32 bits
typedef struct xid32_t {
  int32_t formatID;
  int32_t gtrid_length;
  int32_t bqual_length;
  char data[XIDDATASIZE];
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
#define XA_RBROLLBACK 100
#define XA_RBTIMEOUT 106
#define XAER_ASYNC (-2)
#define XAER_RMERR (-3)
#define XAER_NOTA (-4)
#define XAER_INVAL (-5)
#define XAER_PROTO (-6)
#define XAER_RMFAIL (-7)

// Answers of ax_reg
#define TM_OK 0
#define TM_RESUME 1
#define TM_JOIN 2

#ifdef __cplusplus
}
#endif
