// Puts and gets whose descriptor, data and properties the test gives and sees whole, in hexadecimal.
#include <optional>
#include <sstream>

#include "../hexadecimal.h"
#include "application.h"

extern "C" void reqMultiBufKXPUT(KXHCONN, KXHOBJ, KXMD*, KXPMO*, std::int32_t count,
                                 const void* const* buffers, const std::int32_t* lengths,
                                 std::int32_t* compCode, std::int32_t* reason);

namespace application {
namespace {

using hexadecimal::bytesOf;
using hexadecimal::digitsOf;

// NAME:TYPE:VALUE:CCSID
void setProperty(KXHMSG handle, const std::string& word) {
  std::istringstream fields(word);
  std::string name, type, value, ccsid;
  for (std::string* field : {&name, &type, &value, &ccsid}) std::getline(fields, *field, ':');
  KXSMPO options = KXSMPO_DEFAULT;
  options.ValueCCSID = std::stoi(ccsid);
  KXPD descriptor = KXPD_DEFAULT;
  KXCHARV text = charv(name);
  value = bytesOf(value);
  Outcome outcome;
  KXSETMP(connection, handle, &options, &text, &descriptor, std::stoi(type), std::ssize(value), value.data(),
          &outcome.compCode, &outcome.reason);
}

// A blank and NAME:TYPE:VALUE for each.
std::string allProperties(KXHMSG handle) {
  const std::string anyName = "%";
  std::string all;
  for (std::int32_t step = KXIMPO_FIRST;; step = KXIMPO_NEXT) {
    char name[256], value[256];
    KXIMPO options = KXIMPO_DEFAULT;
    options.Options = step;
    options.ReturnedName.StringPtr = name;
    options.ReturnedName.BufferSize = sizeof name;
    KXPD descriptor = KXPD_DEFAULT;
    KXCHARV pattern = charv(anyName);
    std::int32_t type = 0, length = 0;
    Outcome outcome;
    KXINQMP(connection, handle, &options, &pattern, &descriptor, &type, sizeof value, value, &length,
            &outcome.compCode, &outcome.reason);
    if (!outcome.isDone()) return all;
    all += " " + std::string(name, options.ReturnedName.StringLength) + ":" + std::to_string(type) + ":" +
           digitsOf({value, static_cast<std::size_t>(length)});
  }
}

// put-whole NAME PROPERTY... md=BYTES data=BYTES options=N [version=N] [records=N] [cut=N]: the descriptor
// afterwards and the outcome. With a cut the data lie in three buffers, of which the second is empty.
const Command putWholeCommand("put-whole", [](const Line& line) {
  std::optional<MessageHandle> properties;
  if (line.words.size() > 1) properties.emplace();
  for (std::size_t index = 1; index < line.words.size(); ++index) setProperty(*properties, line[index]);
  KXPMO pmo = KXPMO_DEFAULT;
  pmo.Version = line.setting("version", 3);
  pmo.Options = line.setting("options");
  pmo.RecsPresent = line.setting("records");
  if (properties) pmo.OriginalMsgHandle = *properties;

  // No longer than it was given, so that a sanitizer sees what goes beyond.
  const std::string given = bytesOf(line.text("md")), data = bytesOf(line.text("data"));
  std::vector<char> descriptor(given.begin(), given.end());
  auto* md = reinterpret_cast<KXMD*>(descriptor.data());
  const KXHOBJ topic = handles.at(line[0]).object;
  const auto length = static_cast<std::int32_t>(data.size());
  Outcome outcome;
  if (const std::int32_t cut = line.setting("cut")) {
    const void* buffers[] = {data.data(), nullptr, data.data() + cut};
    const std::int32_t lengths[] = {cut, 0, length - cut};
    reqMultiBufKXPUT(connection, topic, md, &pmo, 3, buffers, lengths, &outcome.compCode, &outcome.reason);
  } else {
    KXPUT(connection, topic, md, &pmo, length, data.data(), &outcome.compCode, &outcome.reason);
  }
  return digitsOf({descriptor.data(), descriptor.size()}) + " " + std::string(outcome);
});

// get-whole NAME: descriptor, data and properties of the next message
const Command getWholeCommand("get-whole", [](const Line& line) -> std::string {
  const MessageHandle properties;
  KXMD md = KXMD_DEFAULT;
  md.Version = 2;
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Version = 4;
  gmo.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT | KXGMO_PROPERTIES_IN_HANDLE;
  gmo.WaitInterval = Patience;
  gmo.MsgHandle = properties;
  std::string data(10000, '\0');
  std::int32_t length = 0;
  Outcome outcome;
  KXGET(connection, handles.at(line[0]).object, &md, &gmo, std::ssize(data), data.data(), &length,
        &outcome.compCode, &outcome.reason);
  if (!outcome.isDone()) return outcome;
  return digitsOf({reinterpret_cast<const char*>(&md), sizeof md}) + " " + digitsOf(data.substr(0, length)) +
         allProperties(properties);
});

}  // namespace
}  // namespace application
