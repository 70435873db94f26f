#include "lib/client/channels/exit_lists.h"

#include <algorithm>

namespace kx {

namespace {

constexpr char endOfItem = '\x02';
constexpr char endOfList = '\x01';
constexpr std::string_view endBytes = "\x01\x02";

bool takeList(std::string_view* lists, std::vector<std::string>* items) {
  while (!lists->empty()) {
    if (lists->front() == endOfList) {
      lists->remove_prefix(1);
      return true;
    }
    const auto end = lists->find_first_of(endBytes);
    if (end == std::string_view::npos || (*lists)[end] != endOfItem) return false;
    items->emplace_back(lists->substr(0, end));
    lists->remove_prefix(end + 1);
  }
  return items->empty();
}

bool takeExits(std::string_view* stored, std::vector<ChannelExit>* exits,
               std::vector<std::string>* spareData) {
  ExitLists lists;
  if (!takeList(stored, &lists.Names) || !takeList(stored, &lists.UserData)) return false;
  pairExits(std::move(lists), exits, spareData);
  return true;
}

void appendExits(std::string* stored, const ExitLists& lists) {
  for (const auto* list : {&lists.Names, &lists.UserData}) {
    for (const auto& item : *list) *stored += item + endOfItem;
    *stored += endOfList;
  }
}

void dropEmptyEnd(std::vector<std::string>* items) {
  while (!items->empty() && items->back().empty()) items->pop_back();
}

}  // namespace

ExitLists listsOf(const std::vector<ChannelExit>& exits, const std::vector<std::string>& spareData) {
  ExitLists lists;
  for (const auto& exit : exits) {
    lists.Names.push_back(exit.Name);
    lists.UserData.push_back(exit.UserData);
  }
  lists.UserData.insert(lists.UserData.end(), spareData.begin(), spareData.end());
  dropEmptyEnd(&lists.UserData);
  return lists;
}

void pairExits(ExitLists lists, std::vector<ChannelExit>* exits, std::vector<std::string>* spareData) {
  auto& [names, userData] = lists;
  dropEmptyEnd(&names);
  dropEmptyEnd(&userData);
  userData.resize(std::max(names.size(), userData.size()));
  exits->clear();
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (!names[i].empty()) exits->push_back({std::move(names[i]), std::move(userData[i])});
  }
  spareData->assign(userData.begin() + std::ssize(names), userData.end());
}

bool canStandInExitList(std::string_view text) {
  return text.find_first_of(endBytes) == std::string_view::npos;
}

bool decodeExitLists(std::string_view lists, ChannelExits* exits) {
  return takeExits(&lists, &exits->Message, &exits->SpareMessageData) &&
         takeExits(&lists, &exits->Send, &exits->SpareSendData) &&
         takeExits(&lists, &exits->Receive, &exits->SpareReceiveData);
}

std::string encodeExitLists(const ChannelExits& exits) {
  std::string lists;
  appendExits(&lists, listsOf(exits.Message, exits.SpareMessageData));
  appendExits(&lists, listsOf(exits.Send, exits.SpareSendData));
  appendExits(&lists, listsOf(exits.Receive, exits.SpareReceiveData));
  return lists;
}

}  // namespace kx
