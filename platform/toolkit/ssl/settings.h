// What the attributes of an environment or a socket say. A socket begins with a copy of its environment's.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "platform/toolkit/cms/certificate_chains.h"
#include "platform/toolkit/cms/revocation.h"
#include "platform/toolkit/veks/token.h"

namespace htv {

struct Settings {
  std::string repository;
  std::string stashFile;
  std::optional<std::string> label;  // none: the default certificate
  TokenSettings token;

  bool tls10 = false;
  bool tls12 = true;
  std::string ssl30Suites;  // kept to be read back: none of them runs
  std::string tls10Suites;
  std::string tls12Suites;
  std::string signatureNames;
  std::string signatureAlgorithms;  // the same in OpenSSL's words

  ChainRules chainRules;
  RevocationSources revocation;
  std::int32_t ldapIndex = 1;

  bool inbound = false;
  std::string serverName;
  std::map<std::string, std::string> labelsByServerName;

  bool ioEvents = false;
  std::int32_t descriptor = -1;
  std::string userData;
  IoCallbacks io{};
  ResetCallback onReset = nullptr;

  std::map<std::int32_t, std::int32_t> choices;  // the enumerations as they were set last
};

// Each answers unknownAttribute for an attribute or a value that there is not. Passwords cannot be read back.
Status setBuffer(Settings* settings, std::int32_t attribute, const char* buffer, std::int32_t length);
Status getBuffer(Settings& settings, std::int32_t attribute, const std::string** buffer);
Status setNumber(Settings* settings, std::int32_t attribute, std::int32_t value);
Status getNumber(Settings& settings, std::int32_t attribute, std::int32_t* value);
Status setChoice(Settings* settings, std::int32_t attribute, std::int32_t value);
Status getChoice(const Settings& settings, std::int32_t attribute, std::int32_t* value);

}  // namespace htv
