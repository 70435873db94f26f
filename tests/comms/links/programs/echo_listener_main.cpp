// echo_listener TRANSPORT-TYPE: listens as QM1 and sends every segment back. It prints a line for each
// caller, and its failure.
#include <sys/prctl.h>

#include <csignal>
#include <cstdlib>

#include "lib/remote/inbound_conversation.h"
#include "tests/comms/links/link_conversation.h"

namespace {

std::int32_t echo(kx::Work* work, const char*, kx::CONV* conversation) {
  std::printf("%s\n", std::string(kx::fieldText(conversation->PeerName)).c_str());
  std::uint32_t length = 0;
  std::uint32_t transferState = 0;
  for (char* segment = nullptr; kx::cccReceive(work, conversation, &length, &segment, &transferState) == 0;) {
    kx::cccSend(work, conversation, length, segment, 0, &transferState);
    kx::ccxFreeMem(&conversation->Memory, segment);
  }
  return kx::cccFreeMem(work, conversation, kx::sessionEndFreeOptions);
}

}  // namespace

int main(int, char** arguments) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  setenv("KXNAME", "QM1", 1);
  kx::registerResponderStep(echo);
  LinkConversation listener(static_cast<kx::TransportKind>(std::atoi(arguments[1])));
  std::int32_t result = 0;
  while (result == 0 && (result = listener.listen()) == 0)
    result = listener.block->Transport.StartResponder(&listener.work, listener.block, &listener.config);
  std::printf("%08X\n", static_cast<unsigned>(result));
  return 1;
}
