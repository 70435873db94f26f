// Messaging client. An application includes this header and links with libkxclient.
//
//   KXHCONN connection;
//   int32_t compCode, reason;
//   KXCONN("QM1", &connection, &compCode, &reason);
//
// Every verb answers through its last two arguments: completion code and reason (kxi_reasons.h).
#pragma once

#include "kxi_constants.h"
#include "kxi_defaults.h"
#include "kxi_reasons.h"
#include "kxi_structures.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef void (*KXEntryPoint)(void);

// The table of the library's entry points. The verbs below are calls through it; exits get its address.
// Other languages call through reqKXInterface, too, in this order. The exported reqKX... functions take other
// arguments.
typedef struct KXIEP {
  char StrucId[4];  // "IEP "
  int32_t Version;
  int32_t Length;  // of this table
  int32_t Reserved1;
  const void* Reserved2;

  void (*KXBACK)(KXHCONN, int32_t*, int32_t*);
  void (*KXBEGIN)(KXHCONN, KXBO*, int32_t*, int32_t*);
  void (*KXBUFMH)(KXHCONN, KXHMSG, KXBMHO*, KXMD*, int32_t, void*, int32_t*, int32_t*, int32_t*);
  void (*KXCB)(KXHCONN, int32_t, KXCBD*, KXHOBJ, KXMD*, KXGMO*, int32_t*, int32_t*);
  void (*KXCLOSE)(KXHCONN, KXHOBJ*, int32_t, int32_t*, int32_t*);
  void (*KXCMIT)(KXHCONN, int32_t*, int32_t*);
  void (*KXCONN)(const char*, KXHCONN*, int32_t*, int32_t*);
  void (*KXCONNX)(const char*, KXCNO*, KXHCONN*, int32_t*, int32_t*);
  void (*KXCRTMH)(KXHCONN, KXCMHO*, KXHMSG*, int32_t*, int32_t*);
  void (*KXCTL)(KXHCONN, int32_t, KXCTLO*, int32_t*, int32_t*);
  void (*KXDISC)(KXHCONN*, int32_t*, int32_t*);
  void (*KXDLTMH)(KXHCONN, KXHMSG*, KXDMHO*, int32_t*, int32_t*);
  void (*KXDLTMP)(KXHCONN, KXHMSG, KXDMPO*, KXCHARV*, int32_t*, int32_t*);
  void (*KXGET)(KXHCONN, KXHOBJ, KXMD*, KXGMO*, int32_t, void*, int32_t*, int32_t*, int32_t*);
  void (*KXINQ)(KXHCONN, KXHOBJ, int32_t, const int32_t*, int32_t, int32_t*, int32_t, char*, int32_t*,
                int32_t*);
  void (*KXINQMP)(KXHCONN, KXHMSG, KXIMPO*, KXCHARV*, KXPD*, int32_t*, int32_t, void*, int32_t*, int32_t*,
                  int32_t*);
  void (*KXMHBUF)(KXHCONN, KXHMSG, KXMHBO*, KXCHARV*, KXMD*, int32_t, void*, int32_t*, int32_t*, int32_t*);
  void (*KXOPEN)(KXHCONN, KXOD*, int32_t, KXHOBJ*, int32_t*, int32_t*);
  void (*KXPUT)(KXHCONN, KXHOBJ, KXMD*, KXPMO*, int32_t, const void*, int32_t*, int32_t*);
  void (*KXPUT1)(KXHCONN, KXOD*, KXMD*, KXPMO*, int32_t, const void*, int32_t*, int32_t*);
  void (*KXSET)(KXHCONN, KXHOBJ, int32_t, const int32_t*, int32_t, const int32_t*, int32_t, const char*,
                int32_t*, int32_t*);
  void (*KXSETMP)(KXHCONN, KXHMSG, KXSMPO*, KXCHARV*, KXPD*, int32_t, int32_t, const void*, int32_t*,
                  int32_t*);
  void (*KXSTAT)(KXHCONN, int32_t, KXSTS*, int32_t*, int32_t*);
  void (*KXSUB)(KXHCONN, KXSD*, KXHOBJ*, KXHOBJ*, int32_t*, int32_t*);
  void (*KXSUBRQ)(KXHCONN, KXHOBJ, int32_t, KXSRO*, int32_t*, int32_t*);
  void (*KXXCLWLN)(void*, void*, void*, void*, int32_t*, int32_t*);  // not for clients
  void (*KXXCNVC)(KXHCONN, int32_t, int32_t, int32_t, const void*, int32_t, int32_t, void*, int32_t*,
                  int32_t*, int32_t*);
  void (*KXXDX)(void*, void*, void*, void*, int32_t*, int32_t*);  // not for clients
  void (*KXXEP)(const struct KXIEP*, int32_t, int32_t, KXEntryPoint, void*, int32_t*, int32_t*);
  void (*KXZEP)(const struct KXIEP*, int32_t, int32_t, int32_t*, int32_t*);
} KXIEP;

extern const KXIEP* const reqKXInterface;

// Connections

// Connects to a queue manager, through the channel definition that KXSERVER or the channel table gives. The
// handle serves this thread alone.
static inline void KXCONN(const char* queueManager, KXHCONN* connection, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXCONN(queueManager, connection, compCode, reason);
}

// Connects with options: a definition of its own, a user, TLS, reconnection, a handle for several threads. A
// field beyond the Version of its structure is not looked at.
static inline void KXCONNX(const char* queueManager, KXCNO* options, KXHCONN* connection, int32_t* compCode,
                           int32_t* reason) {
  reqKXInterface->KXCONNX(queueManager, options, connection, compCode, reason);
}

// Closes all objects and ends the connection. The queue manager may commit an open unit of work then, so end
// it first.
static inline void KXDISC(KXHCONN* connection, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXDISC(connection, compCode, reason);
}

// Objects

// Opens a queue, a topic or the queue manager for the uses that the options name. A model queue writes the
// name of the new queue into the descriptor.
static inline void KXOPEN(KXHCONN connection, KXOD* descriptor, int32_t options, KXHOBJ* object,
                          int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXOPEN(connection, descriptor, options, object, compCode, reason);
}

// Closes an object or a subscription. Messages that were read ahead are discarded, unless KXCO_QUIESCE keeps
// the handle open to drain them.
static inline void KXCLOSE(KXHCONN connection, KXHOBJ* object, int32_t options, int32_t* compCode,
                           int32_t* reason) {
  reqKXInterface->KXCLOSE(connection, object, options, compCode, reason);
}

// Reads attributes of an object that is open for that. Texts come one behind the other, each filled with
// blanks to its length.
static inline void KXINQ(KXHCONN connection, KXHOBJ object, int32_t selectorCount, const int32_t* selectors,
                         int32_t intAttrCount, int32_t* intAttrs, int32_t charAttrLength, char* charAttrs,
                         int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXINQ(connection, object, selectorCount, selectors, intAttrCount, intAttrs, charAttrLength,
                        charAttrs, compCode, reason);
}

// Changes attributes of an object that is open for that. Texts stand one behind the other, each at its full
// length.
static inline void KXSET(KXHCONN connection, KXHOBJ object, int32_t selectorCount, const int32_t* selectors,
                         int32_t intAttrCount, const int32_t* intAttrs, int32_t charAttrLength,
                         const char* charAttrs, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXSET(connection, object, selectorCount, selectors, intAttrCount, intAttrs, charAttrLength,
                        charAttrs, compCode, reason);
}

// Messages

// Puts a message. The descriptor gets the message identifier, so a second put with it repeats that. The
// outcome of an asynchronous put shows only in the commit or in KXSTAT.
static inline void KXPUT(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXPMO* options, int32_t length,
                         const void* data, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXPUT(connection, object, descriptor, options, length, data, compCode, reason);
}

// Opens, puts one message and closes. It always goes to the queue manager, never over multicast.
static inline void KXPUT1(KXHCONN connection, KXOD* object, KXMD* descriptor, KXPMO* options, int32_t length,
                          const void* data, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXPUT1(connection, object, descriptor, options, length, data, compCode, reason);
}

// Gets a message. Identifiers in the descriptor select, also those that the last get has left there. With a
// warning, dataLength may exceed what is in the buffer.
static inline void KXGET(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXGMO* options,
                         int32_t bufferLength, void* buffer, int32_t* dataLength, int32_t* compCode,
                         int32_t* reason) {
  reqKXInterface->KXGET(connection, object, descriptor, options, bufferLength, buffer, dataLength, compCode,
                        reason);
}

// Units of work

// Not for clients: always fails with 2012. A unit of work begins with its first put or get under syncpoint.
static inline void KXBEGIN(KXHCONN connection, KXBO* options, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXBEGIN(connection, options, compCode, reason);
}

// Commits the unit of work. 2003 means that it was backed out; after 2549 or 2009 nobody here knows whether
// it took effect.
static inline void KXCMIT(KXHCONN connection, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXCMIT(connection, compCode, reason);
}

// Backs the unit of work out: what it got comes again, and what it put is gone.
static inline void KXBACK(KXHCONN connection, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXBACK(connection, compCode, reason);
}

// Subscriptions

// Subscribes to a topic. Publications are got from `object`, which KXSO_MANAGED makes and the caller else
// gives; both handles are to be closed.
static inline void KXSUB(KXHCONN connection, KXSD* descriptor, KXHOBJ* object, KXHOBJ* subscription,
                         int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXSUB(connection, descriptor, object, subscription, compCode, reason);
}

// Asks for the retained publications of a subscription. They come through its object handle, like all others.
static inline void KXSUBRQ(KXHCONN connection, KXHOBJ subscription, int32_t action, KXSRO* options,
                           int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXSUBRQ(connection, subscription, action, options, compCode, reason);
}

// Callbacks and status

// Registers, suspends, resumes or removes the consumer of an object or the event handler of the connection.
// No message is delivered before KXCTL starts the connection.
static inline void KXCB(KXHCONN connection, int32_t operation, KXCBD* callback, KXHOBJ object,
                        KXMD* descriptor, KXGMO* options, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXCB(connection, operation, callback, object, descriptor, options, compCode, reason);
}

// Starts, suspends, resumes or stops delivery to consumers. While it runs, most verbs outside callbacks fail
// with 2500.
static inline void KXCTL(KXHCONN connection, int32_t operation, KXCTLO* options, int32_t* compCode,
                         int32_t* reason) {
  reqKXInterface->KXCTL(connection, operation, options, compCode, reason);
}

// Tells what became of the asynchronous puts since it was last asked, or how a reconnection stands. Their
// failures are in `status`, not in the reason.
static inline void KXSTAT(KXHCONN connection, int32_t type, KXSTS* status, int32_t* compCode,
                          int32_t* reason) {
  reqKXInterface->KXSTAT(connection, type, status, compCode, reason);
}

// Message handles and properties

// Makes a message handle, which holds properties. It ends with its connection, unless that is
// KXHCONN_UNBOUND.
static inline void KXCRTMH(KXHCONN connection, KXCMHO* options, KXHMSG* message, int32_t* compCode,
                           int32_t* reason) {
  reqKXInterface->KXCRTMH(connection, options, message, compCode, reason);
}

// Deletes a message handle and its properties. Give the connection that it was made with.
static inline void KXDLTMH(KXHCONN connection, KXHMSG* message, KXDMHO* options, int32_t* compCode,
                           int32_t* reason) {
  reqKXInterface->KXDLTMH(connection, message, options, compCode, reason);
}

// Sets a property, to a copy of the value. It travels only with puts whose options name the handle.
static inline void KXSETMP(KXHCONN connection, KXHMSG message, KXSMPO* options, KXCHARV* name,
                           KXPD* descriptor, int32_t type, int32_t valueLength, const void* value,
                           int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXSETMP(connection, message, options, name, descriptor, type, valueLength, value, compCode,
                          reason);
}

// Reads a property, or with the name "%" and KXIMPO_NEXT one after the other. A text comes without a NUL.
static inline void KXINQMP(KXHCONN connection, KXHMSG message, KXIMPO* options, KXCHARV* name,
                           KXPD* descriptor, int32_t* type, int32_t bufferLength, void* buffer,
                           int32_t* valueLength, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXINQMP(connection, message, options, name, descriptor, type, bufferLength, buffer,
                          valueLength, compCode, reason);
}

// Deletes a property. One that is not there gives 2471.
static inline void KXDLTMP(KXHCONN connection, KXHMSG message, KXDMPO* options, KXCHARV* name,
                           int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXDLTMP(connection, message, options, name, compCode, reason);
}

// Takes the properties in front of the data in a buffer into a message handle. They stay in the buffer unless
// KXBMHO_REMOVE_HEADER is given.
static inline void KXBUFMH(KXHCONN connection, KXHMSG message, KXBMHO* options, KXMD* descriptor,
                           int32_t length, void* buffer, int32_t* dataLength, int32_t* compCode,
                           int32_t* reason) {
  reqKXInterface->KXBUFMH(connection, message, options, descriptor, length, buffer, dataLength, compCode,
                          reason);
}

// Writes the properties that match the name into a buffer, as a header to stand in front of the data. Where
// the buffer is too short, 2080 comes with the length that is needed.
static inline void KXMHBUF(KXHCONN connection, KXHMSG message, KXMHBO* options, KXCHARV* name,
                           KXMD* descriptor, int32_t bufferLength, void* buffer, int32_t* dataLength,
                           int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXMHBUF(connection, message, options, name, descriptor, bufferLength, buffer, dataLength,
                          compCode, reason);
}

// Converts a text from one character set to another. The result may be longer than the source.
static inline void KXXCNVC(KXHCONN connection, int32_t options, int32_t sourceCcsid, int32_t sourceLength,
                           const void* source, int32_t targetCcsid, int32_t targetLength, void* target,
                           int32_t* dataLength, int32_t* compCode, int32_t* reason) {
  reqKXInterface->KXXCNVC(connection, options, sourceCcsid, sourceLength, source, targetCcsid, targetLength,
                          target, dataLength, compCode, reason);
}

#ifdef __cplusplus
}
#endif
