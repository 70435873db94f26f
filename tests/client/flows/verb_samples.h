// One call of every verb. Whatever it lets the flows write has a block of just its own length.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tests/client/flows/flow_session.h"
#include "tests/queuemanager/fault.h"

// What the calls name: a queue that is open for everything, and a subscription.
struct SampleHandles {
  std::int32_t queue = -1;
  std::int32_t subscription = -1;
};

struct VerbSample {
  std::string name;
  standin::Step step;
  // Gives what the application has got, apart from completion code and reason.
  std::function<std::string(FlowSession&, SampleHandles)> call;
  // So many bytes at the end of the reply may be missing: texts beside the structures, and what is never
  // read.
  std::size_t dispensable = 0;
};

const std::vector<VerbSample>& verbSamples();
