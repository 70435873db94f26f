// The exits of a stored channel definition: six lists of texts, one after another.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lib/client/channels/channel_definition.h"

namespace kx {

// The exits of one kind as they are stored and typed. User data belongs to its exit by place, so an exit
// without any has an empty item when a later one has some.
struct ExitLists {
  std::vector<std::string> Names;
  std::vector<std::string> UserData;
};

ExitLists listsOf(const std::vector<ChannelExit>& exits, const std::vector<std::string>& spareData);
// An empty name in front of another one is left out with its user data.
void pairExits(ExitLists lists, std::vector<ChannelExit>* exits, std::vector<std::string>* spareData);

// False for a text with one of the bytes that end items and lists.
bool canStandInExitList(std::string_view text);

// False when a list is not closed. Lists that are missing altogether are empty.
bool decodeExitLists(std::string_view lists, ChannelExits* exits);
std::string encodeExitLists(const ChannelExits& exits);

}  // namespace kx
