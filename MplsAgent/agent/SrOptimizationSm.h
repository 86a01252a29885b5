#pragma once
#include "MplsAgent/state/LfibGenSource.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace MplsAgent {

// Tells the label sources of segment routing whether their tunnels, and their routes, may point to an adjacency of the
// FIB instead of listing its vias. The operator has a setting for tunnels and one for routes; for tunnels, `bgpLuLfib`
// must also have no routes.
//
// The row of a source in LfibGenTraits says which changes reach it, and whether it starts with the flags as they stand.
class SrOptimizationSm final : public Kiv::StateMachine {
 public:
  SrOptimizationSm(Ptr<const Mpls::Config> mplsConfig, Ptr<const Mpls::LfibStatus> bgpLuLfib,
                   Ptr<const LfibGenSourceColl> lfibGenSourceColl);

 private:
  void handleInitialized() override;
  void handleLfibGen(Mpls::LFib::Source source);
  bool wantsOptimizedTunnels() const;
  void updateOptimiseSrTunnels();
  void updateEnableLfibOptimizations();

  const Ptr<const Mpls::Config> mplsConfig_;
  const Ptr<const Mpls::LfibStatus> bgpLuLfib_;
  const Ptr<const LfibGenSourceColl> lfibGenSourceColl_;
  bool optimizeSrTunnels_ = true, enableLfibOptimizations_ = true;
};

}  // namespace MplsAgent
