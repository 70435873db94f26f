// Messages delivered to callbacks, and the events of a connection.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "platform/utilities/lookup_table.h"

namespace kx {

struct RKXC;
struct RMOH;
struct Work;

void rpqKXCB(Work* work, RKXC* connection, std::int32_t operation, KXCBD* cbd, const std::int32_t* extension,
             std::int32_t hobj, KXMD* md, KXGMO* gmo, std::int32_t* compCode, std::int32_t* reason);
// May give the connection lock up and take it again through the token.
void rpqKXCTL(Work* work, RKXC* connection, LookupEntry** token, std::int32_t operation, KXCTLO* ctlo,
              std::int32_t* compCode, std::int32_t* reason);

void rpqRaiseConnEvent(Work* work, RKXC* connection, std::int32_t reason);
void rpqScheduleDispatch(Work* work, RKXC* connection, RMOH* object, std::int32_t mode,
                         std::int32_t* compCode, std::int32_t* reason);
void rpqDetachDispatcher(Work* work, RKXC* connection, LookupEntry** token);
void rpqFreeConsumer(Work* work, RKXC* connection);

}  // namespace kx
