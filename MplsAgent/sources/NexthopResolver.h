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
  // `config` is not mounted, so the resolver never sees it. `status` has the answers to the requests of another label
  // source, and only those for the addresses in `config` are read.
  bool overheard = false;
};

}  // namespace MplsAgent
