#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"

namespace MplsAgent {

// What a label source asks one next-hop resolver, and what that one answers.
struct NexthopResolver {
  Ptr<Routing::NexthopConfig> config;
  Ptr<const Routing::NexthopStatus> status;
  Ptr<const Routing::NexthopResolverForwardingStatus> forwardingStatus;
  // The requests reach nobody: the answers are to those of another source, and few of them matter here.
  bool overheard = false;
};

}  // namespace MplsAgent
