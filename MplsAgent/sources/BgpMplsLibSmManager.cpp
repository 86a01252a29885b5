#include "MplsAgent/sources/BgpMplsLibSmManager.h"

#include "MplsAgent/sources/BgpLuIntfIpToRouterIdSm.h"
#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("BgpLuMplsLibSm");

BgpLuMplsLibSmManager::BgpLuMplsLibSmManager(
    LabelBindings bindings, Ptr<const CommonLibMemtab::LabelBindingTable> bgpLuCommonLibLabelBindingTable,
    Ptr<const CommonLibMemtab::LabelBindingTable> bgpLuPeerCommonLibLabelBindingTable,
    Ptr<Zok::TaskScheduler> scheduler)
    : bindings_(std::move(bindings)),
      shared_(std::move(bgpLuCommonLibLabelBindingTable)),
      sharedOfPeers_(std::move(bgpLuPeerCommonLibLabelBindingTable)),
      scheduler_(std::move(scheduler)) {}

void BgpLuMplsLibSmManager::handleInitialized() {
  TRACE_HANDLER();
  LUMO_ASSERT(bindings_.local && "Internal Error - local table null");
  LUMO_ASSERT(bindings_.peers && "Internal Error - peer table null");
  LUMO_ASSERT(bindings_.intfIpToId && "Internal Error - intfIpToId table null");
  machines_.run<CommonLibMemtab::CommonLibConsumerSm>(shared_, bindings_.local, bindings_.peers, scheduler_,
                                                      sharedOfPeers_);
  machines_.run<BgpLuIntfIpToRouterIdSm>(bindings_.peers, bindings_.intfIpToId);
}

}  // namespace MplsAgent
