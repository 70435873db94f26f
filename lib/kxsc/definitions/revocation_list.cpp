/*
 * Holds the AUTHINFO entries of one type in memory between reading them from the table's file and
 * storing them back as a whole. Commands find an entry by its name, change it by index and show it
 * through a ResponseSeries. The type picks one of two arrays, and size_ counts the entries in use
 * in that array. The description is shared by all entries. Changes reach the file only through
 * store.
 */
#include "lib/kxsc/definitions/revocation_list.h"

#include <algorithm>
#include <charconv>

#include "lib/kxsc/vocabulary/keywords.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr TakenParameter ldapAttributes[] = {
    {idAuthInfoDescription, sizeof RevocationNotes::Description},
    {idAuthInfoConnectionName, sizeof rfiLdapCrlEntry::ConnectionName},
    {idLdapUser, sizeof rfiLdapCrlEntry::LdapUserName},
    {idLdapPassword, sizeof rfiLdapCrlEntry::LdapPassword},
};
constexpr TakenParameter ocspAttributes[] = {
    {idAuthInfoDescription, sizeof RevocationNotes::Description},
    {idOcspUrl, sizeof(OcspUrl)},
};

std::string_view prefixOf(bool isLdap) {
  return spellingOf(isLdap ? kwCRLLDAP : kwOCSP);
}

// The table gives a text back as it is stored, so it gets no blanks at its end.
void setText(std::span<char> field, std::string_view text) {
  // The old content goes first, so text must not be a view into the same field. A text that fills
  // the field leaves no NUL behind it.
  std::ranges::fill(field, '\0');
  fieldText(text.data(), text.size()).copy(field.data(), field.size());
}

// The view points into the object itself, which therefore has to outlive it.
std::string_view bytesOf(const auto& field) {
  return {reinterpret_cast<const char*>(&field), sizeof field};
}

}  // namespace

RevocationList::RevocationList(std::int32_t type) : type_(type) {}

RevocationList::~RevocationList() {
  // The entries contain LDAP passwords. Unlike memset, explicit_bzero is not optimized away for an
  // object that is about to end.
  explicit_bzero(servers_.data(), sizeof servers_);
}

std::int32_t RevocationList::read(rfiFILE* file) {
  if (file == nullptr) return tableMissing;
  const auto code = isLdap() ? rfiGetCRLData(file, servers_, &size_, &notes_)
                             : rfiGetOCSPData(file, responders_, &size_, &notes_);
  // After a failure the list counts as empty, so entries that were read in part are neither shown
  // nor stored.
  if (code != 0) size_ = 0;
  xcsBlankPad(notes_.Description, sizeof notes_.Description);
  return code;
}

std::int32_t RevocationList::store(rfiFILE* file) const {
  return isLdap() ? rfiPutCRLData(file, std::span(servers_).first(size_), notes_.Description)
                  : rfiPutOCSPData(file, std::span(responders_).first(size_), notes_.Description);
}

std::string RevocationList::nameAt(std::size_t index) const {
  return std::string(prefixOf(isLdap())) + std::to_string(index + 1);
}

std::optional<std::size_t> RevocationList::indexOf(std::string_view name) const {
  const auto prefix = prefixOf(isLdap());
  if (!name.starts_with(prefix)) return std::nullopt;
  name.remove_prefix(prefix.size());
  // from_chars does not accept a plus sign, so it is skipped here.
  if (name.starts_with('+')) name.remove_prefix(1);
  std::size_t position = 0;
  // Without digits, or on overflow, position stays 0, which the next line rejects. CRLLDAP2X gives
  // 2 and thus index 1.
  std::from_chars(name.data(), name.data() + name.size(), position);
  if (position == 0 || position > size_) return std::nullopt;
  return position - 1;
}

TakenParameters RevocationList::attributes() const {
  return isLdap() ? TakenParameters(ldapAttributes) : ocspAttributes;
}

void RevocationList::clearEntry(std::size_t index) {
  // With two entries, index 2 raises the size to 3, while index 0 leaves it at 2. Check isFull
  // before adding, since at() throws behind the end of the array.
  size_ = std::max(size_, index + 1);
  if (isLdap())
    servers_.at(index) = {
        .ConnectionName = "", .AuthInfoType = type_, .LdapUserName = "", .LdapPassword = ""};
  else
    responders_.at(index) = {};
}

void RevocationList::set(std::size_t index, const PcfParameter& attribute) {
  switch (attribute.Parameter) {
    // The index plays no part here: the new description holds for every entry of the list.
    case idAuthInfoDescription: return setField(notes_.Description, attribute.Data);
    case idAuthInfoConnectionName: return setText(servers_.at(index).ConnectionName, attribute.Data);
    case idLdapUser: return setText(servers_.at(index).LdapUserName, attribute.Data);
    case idLdapPassword: return setText(servers_.at(index).LdapPassword, attribute.Data);
    case idOcspUrl: return setText(responders_.at(index), attribute.Data);
  }
}

void RevocationList::remove(std::size_t index) {
  // Later entries move down and so change their names: without CRLLDAP1, the former CRLLDAP2 is
  // called CRLLDAP1. There is room for one responder only, so nothing has to move there. The index
  // must be that of an existing entry.
  if (isLdap()) std::shift_left(servers_.begin() + index, servers_.end(), 1);
  --size_;
}

bool RevocationList::show(std::size_t index, ResponseSeries* responses) const {
  const auto name = nameAt(index);
  const auto changed = xcsFormatMTimeToDateTime(notes_.AlterationTime);
  // The values are views of name, changed, mask and the members, so the locals must live until add
  // has built the response.
  std::vector<AttributeValue> values = {{idAuthInfoName, name},
                                        {idAuthInfoType, bytesOf(type_)},
                                        {idAuthInfoDescription, bytesOf(notes_.Description)}};
  std::string mask;
  if (isLdap()) {
    const auto& server = servers_.at(index);
    const char first = server.LdapPassword[0];
    // The mask fills the whole field and tells only whether a password is set, not how long it is.
    mask.assign(sizeof server.LdapPassword, first == ' ' || first == '\0' ? ' ' : '*');
    values.insert(values.end(), {{idAuthInfoConnectionName, bytesOf(server.ConnectionName)},
                                 {idLdapUser, bytesOf(server.LdapUserName)},
                                 {idLdapPassword, mask}});
  } else {
    values.push_back({idOcspUrl, bytesOf(responders_.at(index))});
  }
  values.insert(values.end(),
                {{idAlterationDate, bytesOf(changed.date)}, {idAlterationTime, bytesOf(changed.time)}});
  return responses->add(values);
}

}  // namespace kx
