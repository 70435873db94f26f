// What comes before the creation of a tier's topic: its parameters are checked, its record is filled and
// entered, and the parameters are rewritten for the ordinary receiver or transmitter.
//
// Each gives 0, or -1 with the parameters as they were and the record not entered.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

struct ReceiverHandle {
  std::shared_ptr<PaxtReceiver> record;  // keep it until the receiver's topic is closed: callbacks name it
  bool keepsOnData = false;              // out: the application's own on_data stays in place
};

struct TransmitterHandle {
  std::shared_ptr<PaxtTransmitter> record;
  bool orders = false;  // out: each message is to begin with the block of paxtTierWriteOrderInfo
};

int paxtRxCheckTierTopicParams(ReceiverHandle& handle, vyrRxTopicParameters& parameters, int* error);
int paxtTxCheckTierTopicParams(TransmitterHandle& handle, vyrTxTopicParameters& parameters, int* error);

}  // namespace kx::twb::tier
