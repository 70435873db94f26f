// The defaults of the load balancer's public structures, and their check.
#include <cstring>

#include "lib/twb/src/cluster/balancer/messages.h"
#include "lib/twb/src/cluster/balancer/records.h"
#include "lib/twb/src/transmitter/parameter_check.h"

namespace kx::twb::tx {
namespace {

namespace refusal = says::balancer;

constexpr char transportName[] = "VYR_TRANSPORT_MBU_LB";
constexpr std::int32_t defaultPendingMessages = 1024;
constexpr std::int32_t defaultWindow = 50, largestWindow = 32000;
constexpr std::size_t longestPartitionName = 249;

// The memory must hold a whole Structure, and earlier contents are lost. Zeroing leaves pointers
// null and counts 0, and the returned reference lets the caller set the one default that is not
// zero.
template <typename Structure>
Structure& emptied(void* memory) {
  auto* structure = static_cast<Structure*>(std::memset(memory, 0, sizeof(Structure)));
  structure->header.marker = VYR_STRUCT_MARKER;
  return *structure;
}

// The results of the single checks are not used, so one call can report several wrong values. The
// verdict is taken from check.passed() at the end.
void checkSizes(ParameterCheck& check, const vyrLBParams& p) {
  const auto atLeast = [&](const char* name, std::int32_t value, std::int32_t least) {
    check.require(value >= least, refusal::belowMinimum, name, value, least);
  };
  // The pending queue needs room for at least one message, while a history size or a partition
  // count of 0 is accepted.
  atLeast("lb_params.pending_qsize", p.pending_qsize, 1);
  atLeast("lb_params.history_qsize", p.history_qsize, 0);
  atLeast("lb_params.partitions_length", p.partitions_length, 0);
  check.require(within(p.histclean_policy, VYR_LB_HISTCLEAN_AUTOMATIC, VYR_LB_HISTCLEAN_MANUAL),
                says::historyPolicyNotValid, "lb_params.histclean_policy", p.histclean_policy,
                "VYR_LB_HISTCLEAN_AUTOMATIC", VYR_LB_HISTCLEAN_AUTOMATIC, "VYR_LB_HISTCLEAN_MANUAL",
                VYR_LB_HISTCLEAN_MANUAL);
  // A partition is one bit in a 64-bit PartitionMask, so a larger count could not be represented.
  check.require(p.partitions_length <= mostPartitions, refusal::aboveMaximum, "lb_params.partitions_length",
                p.partitions_length, mostPartitions);
  // The array is required only for a positive length; a null pointer with length 0 passes.
  check.require(p.partitions_length <= 0 || p.partitions != nullptr, refusal::partitionsMissing,
                "lb_params.partitions", "lb_params.partitions_length", p.partitions_length);
}

void checkPartition(ParameterCheck& check, const vyrLBPartition* partitions, std::int32_t i) {
  const vyrLBPartition& p = partitions[i];
  // The search stops at the end of the field, so a name without a terminator is measured as the
  // full field size and nothing behind it is read.
  const std::size_t length = strnlen(p.topic_name, sizeof p.topic_name);
  check.require(length > 0 && length <= longestPartitionName, refusal::partitionNameNotValid,
                "partition.topic_name", length, i, longestPartitionName);
  check.require(p.partition_id >= 1, refusal::partitionIdTooLow, "partition.partition_id", p.partition_id, i,
                1);
  check.require(within(p.type, VYR_LB_PART_LOADBALANCED, VYR_LB_PART_BROADCAST),
                refusal::partitionTypeNotValid, "partition.type", i, p.type, VYR_LB_PART_LOADBALANCED,
                "VYR_LB_PART_LOADBALANCED", VYR_LB_PART_BROADCAST, "VYR_LB_PART_BROADCAST");
  check.require(within(p.window_size, 1, largestWindow), refusal::windowNotValid, "partition.window_size", i,
                p.window_size, 1, largestWindow);
  // Comparing with earlier entries only reports each equal pair once. For the ids 3, 4, 3 the
  // match is found at i = 2, j = 0.
  for (std::int32_t j = 0; j < i; ++j)
    check.require(partitions[j].partition_id != p.partition_id, refusal::partitionIdTaken,
                  "partition.partition_id", p.partition_id, i, j);
  // The first partition opens the list and later ones only add a comma. The caller closes the
  // bracket after the last.
  check.print(i == 0 ? ", partitions=[" : ", ");
  check.print("(topic_name={0}, partition_id={1}, type={2}, window_size={3})", textOf(p.topic_name),
              p.partition_id, p.type, p.window_size);
}

}  // namespace

int vyrLBInitStructure(int type, void* structure, int /*version*/, int* error) {
  // Checked before the switch, since the cases write to the memory at once.
  if (structure == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  switch (type) {
    // The other fields stay zero, so a fresh structure has no partitions and a history size of 0.
    case VYR_STRUCT_LB_PARAMS: emptied<vyrLBParams>(structure).pending_qsize = defaultPendingMessages; break;
    // The partition id stays 0 and the name empty, both of which checkPartition refuses, so the
    // application has to fill them in.
    case VYR_STRUCT_LB_PARTITION: emptied<vyrLBPartition>(structure).window_size = defaultWindow; break;
    case VYR_STRUCT_LB_RESERVED_PARAMS: emptied<vyrLBReservedParams>(structure); break;
    // An unknown type leaves the caller's memory untouched.
    default: return fail(error, VYR_ERR_BAD_PARAMETER);
  }
  setError(error, 0);
  return VYR_SUCCESS;
}

bool vyrLBCheckTopicParams(const vyrTxTopicParameters& parameters, Logger logger,
                           const VyrLogRecord& record) {
  ParameterCheck check(logger, record);
  // The one check that ends the function early, because everything after it reads through
  // lb_params.
  if (!check.require(parameters.lb_params != nullptr, refusal::parametersMissing, "lb_params", transportName,
                     VYR_TRANSPORT_MBU_LB)) {
    check.print("lb_params=NULL, ");
    return false;
  }
  const vyrLBParams& p = *parameters.lb_params;
  check.require(parameters.is_late_join == 0, refusal::notForTransport, "is_late_join",
                parameters.is_late_join, transportName, VYR_TRANSPORT_MBU_LB, 0);
  checkSizes(check, p);
  check.print("lb_params=[pending_qsize={0}, history_qsize={1}, histclean_policy={2}, partitions_length={3}",
              p.pending_qsize, p.history_qsize, p.histclean_policy, p.partitions_length);
  // A length that was refused may be longer than the array.
  const std::int32_t count =
      p.partitions != nullptr && p.partitions_length <= mostPartitions ? p.partitions_length : 0;
  // A negative length was refused in checkSizes but can still arrive here as count; the loop then
  // does not run.
  for (std::int32_t i = 0; i < count; ++i) checkPartition(check, p.partitions, i);
  // With partitions, two brackets close the list and lb_params; without them no list was opened,
  // so one is enough.
  check.print(count > 0 ? "]], " : "], ");
  return check.passed();
}

}  // namespace kx::twb::tx
