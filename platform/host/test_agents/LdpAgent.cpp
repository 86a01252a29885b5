#include "platform/host/CAgent.h"
#include "platform/kiv/Kiv.h"
#include "platform/protocols/LdpStatusColl.h"

// Publishes that LDP runs in the default VRF and, a minute later, that its neighbours have agreed to entropy labels.
namespace HostTest {

class LdpSm final : public Kiv::StateMachine {
 public:
  LdpSm(Kiv::Ptr<Zok::TaskScheduler> scheduler, Kiv::Ptr<Ldp::LdpStatusColl> status)
      : status_(std::move(status)), agreed_(this, std::move(scheduler), "agreed", [this] {
          status_->grStatusIs(L3::DEFAULT_NS)->entropyLabelIs(true);
        }) {}
  void handleInitialized() override {
    status_->grStatusIs(L3::DEFAULT_NS);
    agreed_.scheduleTaskDelay(60);
  }
  void handleDelete() override { status_->grStatusDelAll(); }

 private:
  const Kiv::Ptr<Ldp::LdpStatusColl> status_;
  Zok::TimerTask agreed_;
};

class LdpAgent final : public AgentBase::CAgent {
 public:
  using CAgent::CAgent;
  void doInit() override {
    status_ = corestore()->mount<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl", Kiv::Access::write);
  }
  void doMountsComplete() override {
    if (status_) sm_ = Kiv::machine<LdpSm>(scheduler(), status_);
  }

 private:
  Kiv::Ptr<Ldp::LdpStatusColl> status_;
  Kiv::Ptr<LdpSm> sm_;
};

}  // namespace HostTest

KIV_TYPE(HostTest::LdpAgent)
