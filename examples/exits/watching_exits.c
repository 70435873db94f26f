/* A channel exit that counts what is sent, and an API exit that refuses long messages. */
#include <kxclient/kxi_exits.h>

#include <stdio.h>
#include <string.h>

/* A send exit. The user area is its memory for this connection. */
void countSegments(KXCXP* parameters, KXCD* channel, int32_t* length, int32_t* room, void* segment,
                   int32_t* ownLength, void** ownBuffer) {
  (void)channel, (void)room, (void)segment, (void)ownLength, (void)ownBuffer;
  int64_t bytes;
  memcpy(&bytes, parameters->ExitUserArea, sizeof bytes);
  if (parameters->ExitReason == KXXR_DATA) bytes += *length;
  if (parameters->ExitReason == KXXR_TERMINATE)
    printf("exit        saw %lld bytes go out\n", (long long)bytes);
  memcpy(parameters->ExitUserArea, &bytes, sizeof bytes);
  parameters->ExitResponse = KXXA_CONTINUE;
}

static void beforePut(KXAXP* parameters, KXAXC* context, KXHCONN* connection, KXHOBJ* object,
                      KXMD** descriptor, KXPMO** options, int32_t* length, void** data, int32_t* compCode,
                      int32_t* reason) {
  (void)context, (void)connection, (void)object, (void)descriptor, (void)options, (void)data;
  if (*length <= 20) return;
  parameters->Response = KXAXR_FAILED;
  *compCode = KXCC_FAILED;
  *reason = KXRC_DATA_LENGTH_INVALID;
}

/* The function that the configuration names. */
void limitPuts(KXAXP* parameters, KXAXC* context, int32_t* compCode, int32_t* reason) {
  (void)context;
  if (parameters->Phase == KXAXPH_START)
    KXXEP(parameters->ConfigHandle, KXAXPH_BEFORE, KXAXV_PUT, (KXEntryPoint)beforePut, compCode, reason);
}
