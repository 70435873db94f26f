// What a few commands do in their own way. Their rows point here.
#pragma once

#include "lib/kxsc/language/parse_state.h"

namespace kx {

// ---- Names ----

bool readOptionalName(UpyParseState* parse, const CommandToken& object);
bool readOptionalAsterisk(UpyParseState* parse, const CommandToken& object);
bool readClusterOrNamelist(UpyParseState* parse, const CommandToken& object);
// CONN, and EXTCONN if that follows.
bool readConnection(UpyParseState* parse, const CommandToken& object);

// ---- When all is read ----

bool checkNameNotBlank(UpyParseState* parse);
bool checkTransmissionQueue(UpyParseState* parse);
bool checkTopicString(UpyParseState* parse);
bool checkSubscriptionNamed(UpyParseState* parse);
bool placeConnectionToStop(UpyParseState* parse);
bool placeConnectionToDisplay(UpyParseState* parse);
bool upyAuthRecCommand(UpyParseState* parse);
bool completeAuthorityDisplay(UpyParseState* parse);

}  // namespace kx
