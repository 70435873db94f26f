// The properties of one message as values of the language, each fetched once in an evaluation.
#pragma once

#include <forward_list>
#include <memory_resource>
#include <optional>
#include <vector>

#include "base/src/selection/selection_record.h"

namespace kx {

class MessageValues {
 public:
  MessageValues(const ksiSelection& selection, const PropertySources& message);

  // "Unknown" for a property that is missing, null or cannot be read. The identifiers of the descriptor are
  // bytes with `asIdentifier`, else text.
  const ksiValue& ksiFetchProperty(const ksiTokInfo& identifier, ValueType hint, bool asIdentifier);

 private:
  ksiValue ksiGetPropertyValue(std::string_view name, ValueType hint, bool asIdentifier);

  const ksiSelection& selection_;
  const PropertySources& message_;

  // Two places for each name, since it may be asked for in both forms. Those of a few names need no heap.
  using Place = std::optional<ksiValue>;
  alignas(Place) std::byte room_[2 * 16 * sizeof(Place)];
  std::pmr::monotonic_buffer_resource memory_{room_, sizeof room_, std::pmr::new_delete_resource()};
  std::pmr::vector<Place> table_;
  std::forward_list<std::string> convertedTexts_;
};

}  // namespace kx
