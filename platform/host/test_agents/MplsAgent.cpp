#include <unistd.h>

#include "platform/host/CAgent.h"
#include "platform/kiv/Kiv.h"
#include "platform/mpls/config/Config.h"
#include "platform/protocols/LdpStatusColl.h"

// Follows LDP with the MPLS settings of the box and with the driver, and tells an operator how often it had to.
namespace HostTest {

class MplsSm final : public Kiv::StateMachine {
 public:
  MplsSm(Kiv::Ptr<const Ldp::LdpStatusColl> ldp, Kiv::Ptr<Mpls::RoutingInfo> info,
         Kiv::Ptr<Zok::IoctlDrvInterface> driver)
      : ldp_(std::move(ldp)), info_(std::move(info)), driver_(std::move(driver)) {
    watch<Ldp::LdpStatusColl::grStatusAttr>(ldp_, [this](const L3::VrfName&) { handleLdp(); });
    watch<Ldp::LdpStatusColl::grStatusAttr, Ldp::LdpGrStatus::entropyLabelAttr>(
        ldp_, [this](const L3::VrfName&) { handleLdp(); });
  }
  void handleInitialized() override { handleLdp(); }
  int changes() const { return changes_; }

 private:
  void handleLdp() {
    ++changes_;
    driver_->command("mpls_enable " + std::to_string(ldp_->grStatuss()));
    if (!info_) return;
    info_->mplsRoutingIs(ldp_->grStatuss() > 0);
    for (const auto& status : ldp_->grStatus()) info_->entropyLabelPopIs(status.entropyLabel());
  }

  const Kiv::Ptr<const Ldp::LdpStatusColl> ldp_;
  const Kiv::Ptr<Mpls::RoutingInfo> info_;
  const Kiv::Ptr<Zok::IoctlDrvInterface> driver_;
  int changes_ = 0;
};

class Counter final : public Agent::AgentCommandCallback {
 public:
  explicit Counter(Kiv::Ptr<MplsSm> sm) : AgentCommandCallback("Cli", "debug"), sm_(std::move(sm)) {}
  void handleCommand(unsigned fd, const std::string& command) override {
    dprintf(static_cast<int>(fd), "%s: %d", command.c_str(), sm_->changes());
  }

 private:
  const Kiv::Ptr<MplsSm> sm_;
};

class MplsAgent final : public AgentBase::CAgent {
 public:
  using CAgent::CAgent;
  void doInit() override {
    info_ = corestore()->mount<Mpls::RoutingInfo>("routing/mpls/routingInfo/status", Kiv::Access::write);
    ldp_ = corestore()->mount<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl", Kiv::Access::read);
  }
  void doMountsComplete() override {
    sm_ = Kiv::machine<MplsSm>(ldp_, info_, driver());
    commandRequestDir().agentCommandCallbackIs(Lumo::make<Counter>(sm_));
  }

 private:
  Kiv::Ptr<Mpls::RoutingInfo> info_;
  Kiv::Ptr<Ldp::LdpStatusColl> ldp_;
  Kiv::Ptr<MplsSm> sm_;
};

}  // namespace HostTest

KIV_TYPE(HostTest::MplsAgent)
