/*
 * Opens a PKCS#11 token through libp11 and adds its certificates with their private keys to a key
 * repository. openToken loads the driver, finds the slot by the token's label, logs in and then
 * adds the identities, recording each step in the Token. closeToken reads that record and undoes
 * the steps in reverse, so it also suits a token whose opening stopped halfway. The keys work
 * through the driver, so the token must stay open while they are in use.
 */
#include "platform/toolkit/veks/token.h"

#include <libp11.h>

#include <algorithm>
#include <span>

#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {

struct Token {
  PKCS11_CTX* context = nullptr;
  bool loaded = false;
  PKCS11_SLOT* slots = nullptr;
  unsigned slotCount = 0;
  PKCS11_SLOT* loggedIn = nullptr;
};

namespace {

// libp11 takes 1 here for the security officer.
constexpr int asUser = 0;

PKCS11_SLOT* findSlot(const Token& token, const std::string& label) {
  const std::span slots(token.slots, token.slotCount);
  const auto found = std::ranges::find_if(slots, [&](const PKCS11_SLOT& slot) {
    // A slot can be empty, and then has no token. The first matching label wins.
    return slot.token != nullptr && slot.token->label != nullptr && slot.token->label == label;
  });
  return found == slots.end() ? nullptr : &*found;
}

Status logIn(PKCS11_SLOT* slot, const Secret& password) {
  // Of PKCS#11: the PIN is incorrect, invalid, of a wrong length, expired, locked.
  constexpr int firstPinFailure = 0xA0, lastPinFailure = 0xA4;
  if (PKCS11_login(slot, asUser, password.text().c_str()) == 0) return ok;
  // Only peeks, so the error stays in OpenSSL's queue. Reason 0xA4 gives wrongTokenPassword, 0xA5
  // tokenFailed.
  const int reason = ERR_GET_REASON(ERR_peek_last_error());
  return reason >= firstPinFailure && reason <= lastPinFailure ? wrongTokenPassword : tokenFailed;
}

Status addIdentities(PKCS11_TOKEN* token, KeyRepository* repository) {
  PKCS11_CERT* certificates = nullptr;
  unsigned count = 0;
  if (PKCS11_enumerate_certs(token, &certificates, &count) != 0) return tokenFailed;
  for (auto& certificate : std::span(certificates, count)) {
    PKCS11_KEY* stored = PKCS11_find_key(&certificate);
    // A certificate without its private key on the token cannot serve as an identity.
    if (stored == nullptr || certificate.label == nullptr || certificate.x509 == nullptr) continue;
    PrivateKey key(PKCS11_get_private_key(stored));
    if (key == nullptr) continue;  // of a kind that cannot sign here
    // Certificate "server" on token "HSM" is listed as "HSM:server".
    addIdentity(repository, std::string(token->label) + ":" + certificate.label,
                shareCertificate(certificate.x509), std::move(key), true);
  }
  return ok;
}

}  // namespace

void closeToken(Token* token) {
  if (token->loggedIn != nullptr) PKCS11_logout(token->loggedIn);
  if (token->slots != nullptr) PKCS11_release_all_slots(token->context, token->slots, token->slotCount);
  if (token->loaded) PKCS11_CTX_unload(token->context);
  if (token->context != nullptr) PKCS11_CTX_free(token->context);
  delete token;
}

Status openToken(const TokenSettings& settings, KeyRepository* repository, OpenToken* opened) {
  // Handed over before the first step that can fail, so the caller's owner holds whatever has been
  // opened on an early return.
  opened->reset(new Token);
  Token& token = **opened;
  token.context = made(PKCS11_CTX_new());
  token.loaded = PKCS11_CTX_load(token.context, settings.driver.c_str()) == 0;
  if (!token.loaded) return driverNotLoaded;
  if (PKCS11_enumerate_slots(token.context, &token.slots, &token.slotCount) != 0) return tokenFailed;

  PKCS11_SLOT* slot = findSlot(token, settings.label);
  if (slot == nullptr) return noSuchToken;
  if (const auto status = logIn(slot, settings.password); status != ok) return status;
  // Set only after the login succeeded, since closeToken logs out of the slot named here.
  token.loggedIn = slot;
  trace("Logged in to token '%s'", settings.label.c_str());
  // Comes after the login, because tokens usually hide private keys until then.
  return addIdentities(slot->token, repository);
}

}  // namespace htv
