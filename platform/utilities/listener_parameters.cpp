/*
 * Writes a listener's settings to the trace and keeps nothing; the line with the NetBIOS fields
 * comes only when the session count is not zero.
 */
#include "platform/utilities/listener_parameters.h"

#include "platform/common/trace.h"

namespace kx {

void zupSetListenerParms(std::uint16_t transportType, const ListenerParameters& parameters) {
  xtr_parms("Listener of transport %d: address %s, port %d, backlog %d", transportType, parameters.address,
            parameters.port, parameters.backlog);
  if (parameters.sessions != 0)
    xtr_parms("Adapter %d: %d names, %d sessions, %d commands", parameters.adapter, parameters.names,
              parameters.sessions, parameters.commands);
}

}  // namespace kx
