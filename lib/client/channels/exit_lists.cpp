#include "lib/client/channels/exit_lists.h"

#include <algorithm>

namespace kx {

namespace {

constexpr char endOfItem = '\x02';
constexpr char endOfList = '\x01';

bool takeList(std::string_view* lists, std::vector<std::string>* items) {
  while (!lists->empty()) {
    if (lists->front() == endOfList) {
      lists->remove_prefix(1);
      return true;
    }
    const auto end = lists->find_first_of({"\x01\x02", 2});
    if (end == std::string_view::npos || (*lists)[end] != endOfItem) return false;
    items->emplace_back(lists->substr(0, end));
    lists->remove_prefix(end + 1);
  }
  return items->empty();
}

bool takeExits(std::string_view* lists, std::vector<ChannelExit>* exits) {
  std::vector<std::string> names;
  std::vector<std::string> userData;
  if (!takeList(lists, &names) || !takeList(lists, &userData)) return false;
  userData.resize(names.size());
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (!names[i].empty()) exits->push_back({std::move(names[i]), std::move(userData[i])});
  }
  return true;
}

// User data belongs to its exit by place, so an exit without any has an empty item when a later one has some.
void appendExits(std::string* lists, const std::vector<ChannelExit>& exits) {
  for (const auto& exit : exits) *lists += exit.Name + endOfItem;
  *lists += endOfList;
  const auto last =
      std::find_if(exits.rbegin(), exits.rend(), [](auto& exit) { return !exit.UserData.empty(); });
  for (auto exit = exits.begin(); exit != last.base(); ++exit) *lists += exit->UserData + endOfItem;
  *lists += endOfList;
}

}  // namespace

bool decodeExitLists(std::string_view lists, ChannelExits* exits) {
  return takeExits(&lists, &exits->Message) && takeExits(&lists, &exits->Send) &&
         takeExits(&lists, &exits->Receive);
}

std::string encodeExitLists(const ChannelExits& exits) {
  std::string lists;
  appendExits(&lists, exits.Message);
  appendExits(&lists, exits.Send);
  appendExits(&lists, exits.Receive);
  return lists;
}

}  // namespace kx
