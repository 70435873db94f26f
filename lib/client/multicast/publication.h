// One message on its way from the put verb into the transmitter.
//
// Each function gives 0 or an internal code, and the outcome in completion code and reason. Each may throw
// std::bad_alloc, and has then submitted nothing.
#pragma once

#include <kxclient/kxi.h>
#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "lib/client/multicast/transmitter.h"
#include "platform/utilities/property_browse.h"

namespace kx {

// What the context of a put says about the process, which is too slow to find out for every message.
struct ProcessIdentity {
  uid_t User;
  char ApplicationName[sizeof KXMD::PutApplName]{};
  char UserIdentifier[sizeof KXMD::UserIdentifier]{};
  char AccountingIdentifier[sizeof KXMD::AccountingToken - 1]{};
  std::int32_t AccountingLength = 0;
};

// What a thread keeps from one put to the next.
struct PublicationMemory {
  std::vector<vyrMessageProperty> Properties;
  std::optional<ProcessIdentity> Identity;
};

PublicationMemory& publicationMemory(Work* work);

// The property records point into it, so it stays until the message is submitted.
struct cumPutContext {
  KXMD Descriptor;  // a whole copy of the caller's
  std::int32_t Options;
  PropertyCursor Named;  // over the merged properties of the message handles
  char OriginData[16]{};
};

// Converts the data where the publisher's definition asks for it, and submits them with their properties. A
// warning of the conversion does not hold the message back.
std::int32_t cumBuildPutMessage(Work* work, const cumTxPublisher& publisher, std::string_view data,
                                cumPutContext* put, std::int32_t* compCode, std::int32_t* reason);

// The records of all that travels beside the data under this control, in place of those that were there.
std::int32_t cumBuildPutProperties(MCPROP control, cumPutContext* put,
                                   std::vector<vyrMessageProperty>* records, std::int32_t* compCode,
                                   std::int32_t* reason);

}  // namespace kx
