#pragma once
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"

namespace MplsAgent {

// What a label source asks one next-hop resolver, and what that one answers.
struct NexthopResolver {
  Kiv::Ptr<Routing::NexthopConfig> config;
  Kiv::Ptr<const Routing::NexthopStatus> status;
  Kiv::Ptr<const Routing::NexthopResolverForwardingStatus> forwardingStatus;
  // The requests reach nobody: the answers are to those of another source, and few of them matter here.
  bool overheard = false;
};

}  // namespace MplsAgent
