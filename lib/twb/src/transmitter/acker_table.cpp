#include "lib/twb/src/transmitter/acker_table.h"

#include <algorithm>

namespace kx::twb::tx {
namespace {

auto slowestOf(std::vector<Acker>& entries) {
  return std::ranges::min_element(entries, &SequenceNumber::before, &Acker::acknowledged);
}

void moveCursor(AckerTable& table) {
  table.cursor = static_cast<std::size_t>(slowestOf(table.entries) - table.entries.begin());
}

void shrink_acker_table(std::vector<Acker>& entries, std::size_t places) {
  std::erase_if(entries, [](const Acker& acker) { return acker.receiver == 0; });
  while (entries.size() > places) entries.erase(slowestOf(entries));
}

}  // namespace

SequenceNumber update_acker_table(AckerTable& table, std::uint64_t receiver, SequenceNumber acknowledged) {
  if (!table.earliest().before(acknowledged)) return acknowledged;
  const auto known = std::ranges::find(table.entries, receiver, &Acker::receiver);
  Acker& entry = known != table.entries.end() ? *known : table.entries[table.cursor];
  entry = {receiver, laterOf(entry.acknowledged, acknowledged)};
  moveCursor(table);
  return table.earliest();
}

AckerTable resizedAckerTable(const AckerTable& table, std::size_t places, SequenceNumber start) {
  AckerTable resized = table;
  if (places < table.entries.size()) shrink_acker_table(resized.entries, places);
  resized.entries.resize(places, {0, (table.entries.empty() ? start : table.earliest()) - 1});
  moveCursor(resized);
  return resized;
}

}  // namespace kx::twb::tx
