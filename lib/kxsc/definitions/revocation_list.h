// The definitions of AUTHINFO of one type. The table keeps them as one list, with one description and one
// time of change. A definition has no name of its own: it is called after its position, CRLLDAP1 or OCSP1.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "lib/client/channels/revocation_records.h"
#include "lib/kxsc/definitions/command_parameters.h"

namespace kx {

constexpr std::int32_t authInfoNameLength = 48;

class RevocationList {
 public:
  explicit RevocationList(std::int32_t type);  // KXAIT_CRL_LDAP or KXAIT_OCSP
  ~RevocationList();
  RevocationList(const RevocationList&) = delete;
  RevocationList& operator=(const RevocationList&) = delete;

  // Both give a code of the table's file.
  std::int32_t read(rfiFILE* file);
  std::int32_t store(rfiFILE* file) const;

  std::size_t size() const { return size_; }
  bool isFull() const { return size_ == (isLdap() ? servers_.size() : responders_.size()); }

  std::string nameAt(std::size_t index) const;
  // The number in the name is read as far as it goes: CRLLDAP01X means CRLLDAP1.
  std::optional<std::size_t> indexOf(std::string_view name) const;

  // What a command may set, and the attribute that tells where the server is.
  TakenParameters attributes() const;
  std::int32_t addressId() const { return isLdap() ? idAuthInfoConnectionName : idOcspUrl; }

  // At the index behind the last one it adds an entry.
  void clearEntry(std::size_t index);
  void set(std::size_t index, const PcfParameter& attribute);
  void remove(std::size_t index);

  bool show(std::size_t index, ResponseSeries* responses) const;

 private:
  bool isLdap() const { return type_ == KXAIT_CRL_LDAP; }

  std::int32_t type_;
  std::size_t size_ = 0;
  RevocationNotes notes_{};
  std::array<rfiLdapCrlEntry, 10> servers_{};
  std::array<OcspUrl, 1> responders_{};
};

}  // namespace kx
