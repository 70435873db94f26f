// Channel exits as an application's administrator would write them. They do what their user data say.
#include <kxclient/kxi_exits.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "../exit_journal.h"

namespace {

constexpr std::int32_t headerLength = 28;
constexpr char key = 0x5A;
constexpr std::string_view seal = "seal";  // behind the data of every segment
constexpr auto sealLength = static_cast<std::int32_t>(seal.size());

void note(const KXCXP& parameters, const KXCD& definition, std::string_view message = {}) {
  ExitJournal* journal = exitJournal();
  if (journal == nullptr) return;
  // Without std::to_string, which would keep the library in memory for ever.
  char call[64];
  std::snprintf(call, sizeof call, "%d.%d/%d%s%.20s", parameters.ExitId, parameters.ExitNumber,
                parameters.ExitReason, message.empty() ? "" : " ", std::string(message).c_str());
  journal->calls.push_back(call);
  journal->parameters = parameters;
  journal->definition = definition;
}

std::string userData(const KXCXP& parameters) {
  const std::string data(parameters.ExitData, sizeof parameters.ExitData);
  return data.substr(0, data.find_last_not_of(' ') + 1);
}

void scramble(char* segment, std::int32_t length) {
  for (char* byte = segment + headerLength; byte < segment + length; ++byte) *byte ^= key;
}

}  // namespace

// Answers one reason as "reason=response,flags,length,space,level" tells it. The last two are what it asks
// for when it is initialised.
extern "C" void scripted(KXCXP* parameters, KXCD* definition, std::int32_t* length, std::int32_t*, void*,
                         std::int32_t*, void**) {
  note(*parameters, *definition);
  std::int32_t reason = 0, response = 0, flags = 0, newLength = *length, space = 0;
  std::int32_t level = parameters->ProtocolLevel;
  std::sscanf(userData(*parameters).c_str(), "%d=%d,%d,%d,%d,%d", &reason, &response, &flags, &newLength,
              &space, &level);
  if (parameters->ExitReason == KXXR_INITIALISE) {
    parameters->ExitSpace = space;
    parameters->ProtocolLevel = level;
  }
  if (parameters->ExitReason != reason) return;
  parameters->ExitResponse = response;
  parameters->ExitResponseFlags = flags;
  *length = newLength;
}

// Leaves all to the test.
extern "C" void delegating(KXCXP* parameters, KXCD* definition, std::int32_t*, std::int32_t*, void*,
                           std::int32_t*, void**) {
  if (const auto& delegate = exitJournal()->delegate) delegate(*parameters, *definition);
}

// A pair for the two ends of a channel: the first one scrambles every segment and puts a seal behind it, the
// second one checks and undoes that. With "own" they keep the data in buffers of their own.
extern "C" void sealing(KXCXP* parameters, KXCD* definition, std::int32_t* length, std::int32_t* room,
                        void* buffer, std::int32_t* ownLength, void** own) {
  note(*parameters, *definition);
  if (parameters->ExitReason == KXXR_INITIALISE) parameters->ExitSpace = sealLength;
  if (parameters->ExitReason == KXXR_TERMINATE) std::free(*own);
  if (parameters->ExitReason != KXXR_DATA) return;
  auto* segment = static_cast<char*>(buffer);
  if (userData(*parameters) == "own") {
    *ownLength = *length + sealLength;
    *own = std::realloc(*own, static_cast<std::size_t>(*ownLength));
    std::memcpy(*own, buffer, static_cast<std::size_t>(*length));
    segment = static_cast<char*>(*own);
    parameters->ExitResponseFlags = KXXF_USE_EXIT_BUFFER;
  } else if (*room < *length + sealLength) {
    parameters->ExitResponse = KXXA_CLOSE;
    return;
  }
  scramble(segment, *length);
  std::memcpy(segment + *length, seal.data(), seal.size());
  *length += sealLength;
}

extern "C" void unsealing(KXCXP* parameters, KXCD* definition, std::int32_t* length, std::int32_t* room,
                          void* buffer, std::int32_t* ownLength, void** own) {
  note(*parameters, *definition);
  if (parameters->ExitReason == KXXR_TERMINATE) std::free(*own);
  if (parameters->ExitReason != KXXR_DATA) return;
  auto* segment = static_cast<char*>(buffer);
  std::memset(segment + *length, 0, static_cast<std::size_t>(*room - *length));  // the room is the exit's
  *length -= sealLength;
  if (*length < headerLength || std::memcmp(segment + *length, seal.data(), seal.size()) != 0) {
    parameters->ExitResponse = KXXA_CLOSE;
    return;
  }
  scramble(segment, *length);
  if (userData(*parameters) != "own") return;
  *ownLength = *length;
  *own = std::realloc(*own, static_cast<std::size_t>(*length));
  std::memcpy(*own, segment, static_cast<std::size_t>(*length));
  std::memset(segment, 0, static_cast<std::size_t>(*length));
  parameters->ExitResponseFlags = KXXF_USE_EXIT_BUFFER;
}

// Opens with its data, or keeps quiet without any. Then it answers what it hears: "who" with "me" and the
// wish for an answer, "much" with 5000 bytes of its own, "go" with the end of the channel. The application's
// user and password it replaces by its own.
extern "C" void talking(KXCXP* parameters, KXCD* definition, std::int32_t* length, std::int32_t* room,
                        void* buffer, std::int32_t* ownLength, void** own) {
  static char flood[5000];
  static char user[] = "alice", password[] = "secret";
  static KXCSP credentials = KXCSP_DEFAULT;
  const std::string heard(static_cast<const char*>(buffer), static_cast<std::size_t>(*length));
  note(*parameters, *definition, heard);

  const auto say = [&](std::string_view message, std::int32_t response) {
    *length =
        static_cast<std::int32_t>(message.copy(static_cast<char*>(buffer), static_cast<std::size_t>(*room)));
    parameters->ExitResponse = response;
  };
  if (parameters->ExitReason == KXXR_INITIATE_SECURITY) {
    if (const auto opening = userData(*parameters); !opening.empty()) say(opening, KXXA_SEND);
  } else if (parameters->ExitReason == KXXR_SECURITY_PARAMETERS) {
    credentials.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
    credentials.UserIdPtr = user;
    credentials.UserIdLength = sizeof user - 1;
    credentials.PasswordPtr = password;
    credentials.PasswordLength = sizeof password - 1;
    parameters->SecurityParmsPtr = &credentials;
  } else if (heard == "who") {
    say("me", KXXA_SEND_AND_EXPECT_ANSWER);
  } else if (heard == "much") {
    *own = flood;
    *ownLength = *length = sizeof flood;
    parameters->ExitResponse = KXXA_SEND;
    parameters->ExitResponseFlags = KXXF_USE_EXIT_BUFFER;
  } else if (heard == "go") {
    parameters->ExitResponse = KXXA_CLOSE;
  }
}

// Hands the application's user and password over in a block of its own, which is the same for every connect
// of a socket. That takes a moment, as if it asked a directory for them, so that other connects come to wait.
extern "C" void copying(KXCXP* parameters, KXCD*, std::int32_t*, std::int32_t*, void*, std::int32_t*,
                        void**) {
  struct Block {
    KXCSP credentials;
    char user[20], password[20];
  };
  Block* block;
  std::memcpy(&block, parameters->ExitUserArea, sizeof block);
  if (parameters->ExitReason == KXXR_INITIALISE) {
    block = new Block;
    std::memcpy(parameters->ExitUserArea, &block, sizeof block);
  } else if (parameters->ExitReason == KXXR_TERMINATE) {
    delete block;
  } else if (parameters->ExitReason == KXXR_SECURITY_PARAMETERS) {
    const KXCSP& given = *parameters->SecurityParmsPtr;
    block->credentials = given;
    block->credentials.UserIdPtr =
        std::copy_n(given.UserIdPtr, given.UserIdLength, block->user) - given.UserIdLength;
    block->credentials.PasswordPtr =
        std::copy_n(given.PasswordPtr, given.PasswordLength, block->password) - given.PasswordLength;
    parameters->SecurityParmsPtr = &block->credentials;
    usleep(1000);
  }
}

// Has the last word on a definition: it takes away the exits and says who the partner is, refuses, or spoils
// it.
extern "C" void defining(KXCXP* parameters, KXCD* definition) {
  static char peerName[] = "CN=partner";
  note(*parameters, *definition);
  if (parameters->ExitReason != KXXR_AUTO_DEFINITION) return;
  const auto order = userData(*parameters);
  std::memcpy(definition->ChannelName, "OTHER", 5);
  definition->HeartbeatInterval = order == "spoil" ? -1 : 7;
  definition->SendExitsDefined = 0;
  definition->SSLPeerNamePtr = peerName;
  definition->SSLPeerNameLength = sizeof peerName - 1;
  if (order == "refuse") parameters->ExitResponse = KXXA_END_CHANNEL;
}
