#pragma once
#include <tuple>

#include "platform/kiv/Dir.h"
#include "platform/kiv/EntityManager.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "platform/unread/Unread.h"
#include "platform/zok/TaskScheduler.h"

// Machines of the platform that the MPLS agent has to start with their inputs and to keep. The agent reads no output of
// theirs, and on this platform they have none: no label ranges or blocks are handed out, and agents share an LFIB
// without help. Inputs may be null.
namespace Mpls {
using Lumo::Ptr;

template <class... Inputs>
class PlatformSm : public Kiv::StateMachine {
 public:
  explicit PlatformSm(Ptr<Inputs>... inputs) : inputs_(std::move(inputs)...) {}

 private:
  void handleInitialized() override {}

  const std::tuple<Ptr<Inputs>...> inputs_;
};

using LabelRangeResolver = PlatformSm<const Config, Status>;
// The directory holds the requests for labels.
using LabelManagerSm =
    PlatformSm<Zok::TaskScheduler, Kiv::EntityManager, const Kiv::Dir, const Config, Api::LabelManagerStatus>;
// An LfibStatusConsumerSm runs on each LFIB that another agent writes, an LfibStatusProducerSm on each LFIB that other
// agents read.
using LfibStatusConsumerSm = PlatformSm<const LfibStatus>;
using LfibStatusProducerSm = PlatformSm<LfibStatus>;

}  // namespace Mpls
