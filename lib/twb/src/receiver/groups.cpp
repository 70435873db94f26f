/*
 * Keeps the list of multicast groups that an instance has joined in step with the memberships of
 * its port sockets. vyrRDoJoinLeaveGroup looks the group up in the list, goes to the ports where a
 * change is due, and has the group's streams marked as left or not. Joining and leaving run under
 * the API mutex and so read the list freely; groupsLock is taken for changes to it, and by
 * isJoined, which relies on that lock alone.
 */
#include "lib/twb/src/receiver/groups.h"

#include <cerrno>
#include <map>

#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// Identifier 0 picks the ports that are not unicast, while another identifier is compared with the
// port's interface alone: a unicast port on interface 3 carries a group joined with 3, but not one
// joined with 0.
bool carries(const RxPort& port, const JoinedGroup& group) {
  if (port.isTcp() || port.isSharedMemory()) return false;
  return group.interfaceId == 0 ? !port.unicast : port.interface->id == group.interfaceId;
}

// A socket is a member once, for however many interface identifiers the group was joined.
bool isKeptByAnother(const VyrRxInstance& instance, const RxPort& port, const JoinedGroup& group) {
  return std::ranges::any_of(instance.groups, [&](const JoinedGroup& other) {
    return other.address == group.address && other.interfaceId != group.interfaceId && carries(port, other);
  });
}

enum class PortOutcome {
  notConcerned,  // the port carries no groups, or not this one
  otherFamily,
  changed,  // or was joined already
  failed,
};

PortOutcome changeOnPort(Logger logger, RxPort& port, const JoinedGroup& group, Membership change) {
  if (!carries(port, group)) return PortOutcome::notConcerned;
  const std::vector<VyrIfInfo>& interfaces = port.interface->local;
  const int family = group.address.family();
  if (std::ranges::none_of(interfaces, [family](const VyrIfInfo& one) { return one.has(family); }))
    return PortOutcome::otherFamily;

  const bool joins = change == Membership::join;
  NetworkError error;
  if ((joins ? vyrJoinGroup : vyrLeaveGroup)(port.socket, group.address, interfaces, error))
    return PortOutcome::changed;
  // EADDRINUSE means that the socket is a member already, as when one address is joined with 0 and
  // with the port's own interface. The membership is there, so this is logged but counts as
  // changed.
  const bool joinedAlready = joins && error.code == EADDRINUSE;
  vyr_log(logger,
          joinedAlready ? message::socketJoinedAlready
          : joins       ? message::socketJoinFailed
                        : message::socketLeaveFailed,
          vyr_ntop(group.address), error.text);
  return joinedAlready ? PortOutcome::changed : PortOutcome::failed;
}

// Every port is tried, whatever the others answer. A join that only meets ports of the other family fails,
// too.
bool ports_join_leave_group(const VyrRxInstance& instance, const JoinedGroup& group, Membership change) {
  std::map<PortOutcome, int> ports;
  for (const PortRef& port : instance.ports)
    if (change == Membership::join || !isKeptByAnother(instance, *port, group))
      ++ports[changeOnPort(instance.logger, *port, group, change)];
  // Outcomes that did not occur read as 0. A join that meets two ports of the other family and
  // changes none gives false; one that concerns no port gives true, and the entry stays listed for
  // joinPortToGroups.
  if (ports[PortOutcome::failed] > 0) return false;
  return change == Membership::leave || ports[PortOutcome::changed] > 0 ||
         ports[PortOutcome::otherFamily] == 0;
}

// A stream whose group is left drops its packets until it times out, or the group is joined again.
void markStreams(VyrRxInstance& instance, const JoinedGroup& group, bool left) {
  RwHold table(instance.streams.lock, RwHold::shared);
  // The copied references keep the streams alive, so the table's lock is free before a stream's
  // lock is waited for. A stream may be removed in between, hence the look at removed below.
  const std::vector<StreamRef> streams = instance.streams.inOrder;
  table.release();
  for (const StreamRef& stream : streams) {
    if (stream->address.group != group.address) continue;
    const StreamHold hold(stream->lock);
    if (stream->removed || (group.interfaceId != 0 && stream->route.port->interface->id != group.interfaceId))
      continue;
    if (left && isKeptByAnother(instance, *stream->route.port, group)) continue;
    stream->groupLeft = left;
    refresh_stream_response_mark(instance, *stream);
    if (left) vyr_log(instance.logger, message::streamOfLeftGroup, stream->idText, vyr_ntop(group.address));
  }
}

using GroupPlace = std::vector<JoinedGroup>::iterator;

void forget(VyrRxInstance& instance, GroupPlace place) {
  const std::lock_guard hold(instance.groupsLock);
  instance.groups.erase(place);
}

int join(VyrRxInstance& instance, const JoinedGroup& group, const char* text) {
  // Entered first: the group's packets may come before the call returns.
  {
    const std::lock_guard hold(instance.groupsLock);
    instance.groups.push_back(group);
  }
  if (!ports_join_leave_group(instance, group, Membership::join)) {
    // The API mutex has kept others from the list since push_back, so the last entry is still this
    // group's.
    forget(instance, std::prev(instance.groups.end()));
    vyr_log(instance.logger, message::joinFailed, text);
    return VYR_ERR_SOCKET;
  }
  vyr_log(instance.logger, message::groupJoined, text);
  markStreams(instance, group, false);
  flush_rejected_streams(instance, "vyrRxJoinGroup");
  return VYR_SUCCESS;
}

int leave(VyrRxInstance& instance, GroupPlace place, const char* text) {
  // With UseJoinRefCount, a group joined three times needs three leaves: the first two only lower
  // joins to 2 and 1. Without it, the first leave goes to the sockets.
  if (instance.advanced.UseJoinRefCount != 0 && place->joins > 1) {
    vyr_log(instance.logger, message::groupStillJoined, text, --place->joins);
    return VYR_SUCCESS;
  }
  // A copy, because forget erases the element that place points to, and markStreams still needs
  // the group.
  const JoinedGroup group = *place;
  const bool left = ports_join_leave_group(instance, group, Membership::leave);
  // Whatever the sockets answered, so that the next join goes to them again.
  forget(instance, place);
  markStreams(instance, group, true);
  vyr_log(instance.logger, left ? message::groupLeft : message::leaveFailed, text);
  flush_rejected_streams(instance, "vyrRxLeaveGroup");
  return left ? VYR_SUCCESS : VYR_ERR_SOCKET;
}

}  // namespace

int vyrRDoJoinLeaveGroup(VyrRxInstance& instance, const char* text, std::int32_t interfaceId,
                         Membership change) {
  const VyrAddr address = text != nullptr ? string_to_addr(AF_UNSPEC, text) : VyrAddr{};
  if (!address) {
    vyr_log(instance.logger, message::badGroup, text);
    return VYR_ERR_BAD_ADDRESS;
  }
  if (!is_multicast_addr(address)) return VYR_SUCCESS;

  // Address and interface identifier together name an entry: the same address joined with 0 and
  // with 3 is listed twice, and each entry is left by itself.
  const auto place = std::ranges::find_if(instance.groups, [&](const JoinedGroup& group) {
    return group.address == address && group.interfaceId == interfaceId;
  });
  const bool joined = place != instance.groups.end();
  if (change == Membership::join) {
    if (!joined) return join(instance, {address, interfaceId, 1}, text);
    vyr_log(instance.logger, message::groupJoinedAgain, text, place->joins++);
    return VYR_SUCCESS;
  }
  if (joined) return leave(instance, place, text);
  vyr_log(instance.logger, message::groupNotJoined, text);
  return VYR_ERR_GROUP_NOT_JOINED;
}

void joinPortToGroups(VyrRxInstance& instance, RxPort& port) {
  for (const JoinedGroup& group : instance.groups)
    changeOnPort(instance.logger, port, group, Membership::join);
}

void leaveAllGroups(VyrRxInstance& instance) {
  for (const JoinedGroup& group : instance.groups) ports_join_leave_group(instance, group, Membership::leave);
  const std::lock_guard hold(instance.groupsLock);
  instance.groups.clear();
}

bool isJoined(VyrRxInstance& instance, const VyrAddr& group) {
  const std::lock_guard hold(instance.groupsLock);
  // Matches the address, whatever interface identifier it was joined with.
  return std::ranges::find(instance.groups, group, &JoinedGroup::address) != instance.groups.end();
}

}  // namespace kx::twb::rx
