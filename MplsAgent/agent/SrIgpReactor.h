#pragma once
#include <functional>

#include "MplsAgent/agent/LabelProtocols.h"
#include "MplsAgent/state/SrContext.h"

namespace MplsAgent {

// What the IGPs whose segment routing is on offer to the label sources.
std::map<LabelProtocol, ProtocolTables> igpProtocolTables(const SrContext& srContext);

// Joins the IGPs to the rest of the agent. The LFIBs of an IGP's adjacency segments take part in the merge while it has
// a context, and handleProtocolStatus() is called whenever igpProtocolTables() may have changed.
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
