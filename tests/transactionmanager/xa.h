// The interface between a transaction manager and its resource managers, by the X/Open rules.
#ifndef XA_H
#define XA_H

extern "C" {

// The global part fills the first gtrid_length bytes of data and the branch part follows at once.
// Neither ends in a zero, so the lengths must be used.
struct xid_t {
  long formatID;
  long gtrid_length;
  long bqual_length;
  char data[128];
};
typedef struct xid_t XID;

// Resource manager libraries fill this structure in, so the order and the types of its fields are
// a binary contract.
struct xa_switch_t {
  char name[32];
  long flags;
  long version;
  int (*xa_open_entry)(char*, int, long);
  int (*xa_close_entry)(char*, int, long);
  int (*xa_start_entry)(XID*, int, long);
  int (*xa_end_entry)(XID*, int, long);
  int (*xa_rollback_entry)(XID*, int, long);
  int (*xa_prepare_entry)(XID*, int, long);
  int (*xa_commit_entry)(XID*, int, long);
  // Fills an array of the given capacity and returns how many it stored, or a negative XAER code.
  int (*xa_recover_entry)(XID*, long, int, long);
  int (*xa_forget_entry)(XID*, int, long);
  int (*xa_complete_entry)(int*, int*, int, long);
};

int ax_reg(int rmid, XID* xid, long flags);
int ax_unreg(int rmid, long flags);
}

constexpr long TMNOFLAGS = 0;
// Stands in the flags of a switch; most of the others are passed to its entries.
constexpr long TMREGISTER = 1L << 0;
constexpr long TMNOMIGRATE = 1L << 1;
constexpr long TMJOIN = 1L << 21;
constexpr long TMMULTIPLE = 1L << 22;
constexpr long TMENDRSCAN = 1L << 23;
constexpr long TMSTARTRSCAN = 1L << 24;
constexpr long TMSUSPEND = 1L << 25;
constexpr long TMSUCCESS = 1L << 26;
constexpr long TMRESUME = 1L << 27;
constexpr long TMNOWAIT = 1L << 28;
constexpr long TMFAIL = 1L << 29;
constexpr long TMONEPHASE = 1L << 30;
constexpr long TMASYNC = 1L << 31;

constexpr int TM_OK = 0;
constexpr int TM_RESUME = 1;
constexpr int TM_JOIN = 2;
constexpr int TMER_PROTO = -3;

constexpr int XA_OK = 0;
// An answer to prepare: the branch changed nothing and needs no commit.
constexpr int XA_RDONLY = 3;
// Both ends belong to the range of rollback codes.
constexpr int XA_RBBASE = 100;
constexpr int XA_RBEND = 107;
constexpr int XAER_ASYNC = -2;
constexpr int XAER_RMERR = -3;
constexpr int XAER_NOTA = -4;
constexpr int XAER_INVAL = -5;
constexpr int XAER_PROTO = -6;
constexpr int XAER_RMFAIL = -7;
constexpr int XAER_DUPID = -8;

#endif
