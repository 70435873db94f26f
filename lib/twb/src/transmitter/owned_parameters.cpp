#include "lib/twb/src/transmitter/owned_parameters.h"

#include <cstring>

#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/transmitter/structure_defaults.h"

namespace kx::twb::tx {
namespace {

// Each copies what the pointer points to, and points it at the copy.

void keep(const char*& text, std::string& copy) {
  if (text == nullptr) return;
  copy = text;
  text = copy.c_str();
}

void keep(const void*& bytes, std::int32_t length, std::vector<std::uint8_t>& copy) {
  const auto* first = static_cast<const std::uint8_t*>(bytes);
  if (length > 0) copy.assign(first, first + length);
  bytes = length > 0 ? copy.data() : nullptr;
}

void keep(vyrShmInfo*& info, vyrShmInfo& copy) {
  if (info == nullptr) return;
  copy = *info;
  copyText(copy.name, textOf(info->name));
  info = &copy;
}

}  // namespace

void copy_destination_info(const vyrTxDestination& source, OwnedDestination& copy) {
  copy.value = source;
  copyText(copy.value.dest_address, textOf(source.dest_address));
  copyText(copy.value.network_interface, textOf(source.network_interface));
  keep(copy.value.shm_info, copy.shmInfo);
  keep(copy.value.backup_network_interface, copy.backupInterface);
}

void copyTopicParameters(const vyrTxTopicParameters& source, OwnedTopicParameters& copy) {
  vyrTxTopicParameters& value = copy.value = source;
  keep(value.network_interface, copy.interface);
  keep(value.backup_network_interface, copy.backupInterface);
  keep(value.display_name, copy.displayName);
  keep(value.authentication_message, value.authentication_message_length, copy.authentication);
  keep(value.p2pId, value.p2pId_length, copy.p2pId);
  keep(value.shm_info, copy.shmInfo);
  value.lb_params = nullptr;
  value.destination_info = nullptr;
  // An MBU topic may come with a destination that was never initialised.
  if (source.destination_info == nullptr || source.destination_info->header.marker != VYR_STRUCT_MARKER)
    return;
  copy_destination_info(*source.destination_info, copy.destination);
  value.destination_info = &copy.destination.value;
}

vyrTxTopicParameters inCurrentLayout(const vyrTxTopicParameters* parameters) {
  vyrStructHeader header;
  std::memcpy(&header, parameters, sizeof header);
  vyrTxTopicParameters copy{};
  std::memcpy(&copy, parameters, txTopicParametersSize(header.api_version));
  return copy;
}

vyrTxDestination get_tx_topic_dest_info(const vyrTxTopicParameters& parameters) {
  if (parameters.destination_info != nullptr) return *parameters.destination_info;
  vyrTxDestination destination{};
  destination.header = parameters.header;
  copyText(destination.dest_address, textOf(parameters.dest_address));
  destination.dest_data_port = parameters.dest_data_port;
  destination.dest_repair_port = parameters.dest_repair_port;
  destination.backup_network_interface = parameters.backup_network_interface;
  if (parameters.transport == VYR_TRANSPORT_SHM) {
    destination.use_shared_memory = 1;
    destination.shm_info = parameters.shm_info;
  } else if (parameters.network_interface != nullptr) {
    copyText(destination.network_interface, parameters.network_interface);
  }
  return destination;
}

}  // namespace kx::twb::tx
