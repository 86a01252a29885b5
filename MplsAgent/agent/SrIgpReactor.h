#pragma once
#include <functional>

#include "MplsAgent/agent/LabelProtocols.h"
#include "MplsAgent/state/SrContext.h"

namespace MplsAgent {

// The tables that each IGP offers to the label sources while its segment routing is on.
std::map<LabelProtocol, ProtocolTables> igpProtocolTables(const SrContext& srContext);

// Joins the IGPs to the rest of the agent. While an IGP has an SrIgpContext, the LFIBs of its adjacency segments take
// part in the merge. handleProtocolStatus() is called whenever igpProtocolTables() may have changed.
class SrIgpReactor final : public Kiv::StateMachine {
 public:
  SrIgpReactor(Ptr<const SrContext> srContext, Ptr<LfibMemtabInput> lfibMemtabInput,
               std::function<void()> handleProtocolStatus)
      : srContext_(std::move(srContext)),
        lfibMemtabInput_(std::move(lfibMemtabInput)),
        handleProtocolStatus_(std::move(handleProtocolStatus)) {}

 private:
  void handleInitialized() override;
  void handleSrEnabled(const std::string& igpName);
  void handleSrIgpAdjacencyLfib(const std::string& igpName, Zonet::AddressFamily af, Mpls::LFib::Source source);

  const Ptr<const SrContext> srContext_;
  const Ptr<LfibMemtabInput> lfibMemtabInput_;
  const std::function<void()> handleProtocolStatus_;
};

}  // namespace MplsAgent
