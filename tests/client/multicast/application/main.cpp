// multicast_application CONNECTION-NAME CONFIGURATION-FILE DIRECTORY
#include <cstdlib>
#include <iomanip>
#include <iostream>
#include <sstream>

#include "application.h"

namespace application {
namespace {

std::string connectionName;

// The Command objects of the other files register themselves before main runs, in an order between
// files that the language leaves open. A map inside a function is built at its first use, so it
// exists whichever file comes first.
auto& commands() {
  static std::map<std::string, std::string (*)(const Line&)> known;
  return known;
}

}  // namespace

// The first word picks the command, and the rest are words or settings, split at the first equals
// sign. So "selector=colour = = 1" in quotes becomes the setting selector with the value colour =
// = 1.
std::string carryOut(const std::string& text) {
  std::istringstream in(text);
  std::string command, word;
  in >> command;
  Line line;
  while (in >> std::quoted(word)) {
    const std::size_t sign = word.find('=');
    if (sign == word.npos)
      line.words.push_back(word);
    else
      line.settings[word.substr(0, sign)] = word.substr(sign + 1);
  }
  // Asks first, since the index alone would add a null function for an unknown command and then
  // call it.
  return commands().contains(command) ? commands()[command](line) : "no such command";
}

Command::Command(const char* name, std::string (*carryOut)(const Line&)) {
  commands()[name] = carryOut;
}

Outcome connect(KXHCONN* hconn, std::int32_t options) {
  KXCD channel = KXCD_DEFAULT;
  channel.ChannelType = KXCHT_CLIENT_CONNECTION;
  channel.TransportType = KXTRANSPORT_TCP;
  channel.MaxMsgLength = 104857600;
  std::string("APPLICATION").copy(channel.ChannelName, sizeof channel.ChannelName);
  connectionName.copy(channel.ConnectionName, sizeof channel.ConnectionName);
  KXCNO cno = KXCNO_DEFAULT;
  cno.Version = 5;
  cno.Options = options;
  // Only the address is stored, so channel has to last until KXCONNX returns.
  cno.ClientConnPtr = &channel;
  Outcome outcome;
  KXCONNX("", &cno, hconn, &outcome.compCode, &outcome.reason);
  return outcome;
}

}  // namespace application

int main(int argc, char** argv) {
  if (argc != 4) return 2;
  application::connectionName = argv[1];
  setenv("KXCLNTCF", argv[2], 1);
  setenv("ZVT_DATA_DIRECTORY", argv[3], 1);
  setenv("HOME", argv[3], 1);
  // One line of answer for each line of input. endl flushes it, so that a program at the other end
  // of a pipe can wait for the answer before it sends more.
  for (std::string line; std::getline(std::cin, line);) std::cout << application::carryOut(line) << std::endl;
}
