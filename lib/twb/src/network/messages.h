/*
 * Holds the error messages about network parameters as compile-time constants, each pairing a
 * number and a level with a text. The places {0}, {1} and so on are filled from the arguments
 * logged with the message, counted from zero. Renumbering a text therefore changes the order in
 * which its arguments must be passed.
 */
#pragma once

#include "lib/twb/src/foundation/log.h"

namespace kx::twb::network_messages {

// The text shows the value first, yet the parameter's name is argument 0. Each valid value takes
// two arguments, so a call passes six.
inline constexpr LogMessage notOneOfTwoValues{11066, Level::error,
                                              "The requested value {1} for configuration parameter {0} is "
                                              "not valid. The valid values are {2}({3}) or {4}({5})."};
inline constexpr LogMessage interfacesMissing{
    11169, Level::error,
    "The networkInterfaces configuration parameter must be provided for Protocol VYR_MULTI_PROTOCOL."};
inline constexpr LogMessage interfaceArrayMissing{
    11170, Level::error,
    "The networkInterfacesLength configuration parameter must be zero when networkInterfaces is NULL. The "
    "requested value was {0}."};
// The arguments are the positions of the two entries, not the repeated id.
inline constexpr LogMessage interfaceIdRepeated{
    11171, Level::error,
    "The networkInterfaces.net_if_id must be unique. The values on entries {0} and {1} are equal."};
inline constexpr LogMessage infiniBandWithIpv6{
    11188, Level::error,
    "An vyrNetworkIf entry ({0}) with protocol VYR_PGM_IB or VYR_PGM_IB_IP cannot be used with instance "
    "IPVersion of VYR_IPver_IPv6 or VYR_IPver_BOTH."};
inline constexpr LogMessage rawIpAmongProtocols{11189, Level::error,
                                                "An vyrNetworkIf entry ({0}) with protocol VYR_PGM_IP cannot "
                                                "be used with instance Protocol of VYR_MULTI_PROTOCOL."};
// One argument, the parameter's name, fills both places.
inline constexpr LogMessage textMissing{11191, Level::error,
                                        "The configuration parameter {0} is not valid. {0} cannot be NULL. "
                                        "Must be a valid pointer to a null terminated string."};
inline constexpr LogMessage protocolNotSupported{
    13043, Level::error, "VYR configuration parameter is not valid: Protocol={0}({1}) is not supported."};
// The arguments go name, value, lowest, highest.
inline constexpr LogMessage valueOutOfRange{
    13050, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are [{2} {3}]."};

}  // namespace kx::twb::network_messages
