#include "MplsAgent/sources/LdpLeftoversSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LdpMplsLibSm");

LdpLeftoversSm::LdpLeftoversSm(Inputs inputs, const Ptr<Zok::TaskScheduler>& scheduler, Ptr<Zok::SweepGate> sweepGate)
    : in_(std::move(inputs)),
      timer_(this, scheduler, std::move(sweepGate), "LdpLeftoverTask", [this] { withdraw(); }),
      walks_(this, scheduler, "LdpLeftovers") {
  watch<Mpls::Config::mplsRoutingAttr>(in_.mplsConfig, [this] { handleInputs(); });
  watch<LfibGenSourceColl::lfibGenAttr>(in_.lfibGenSourceColl, [this](Mpls::LFib::Source) { handleInputs(); });
}

void LdpLeftoversSm::handleInitialized() {
  timer_.start(Zok::kSweepDelay);
  handleInputs();
}

void LdpLeftoversSm::handleInputs() {
  if (in_.lfibGenSourceColl->lfibGenHas(Mpls::LFib::Source::ldp)) {
    timer_.stop();
    walks_.clear();
  } else if (timer_.pending() && !in_.mplsConfig->mplsRouting()) {
    withdraw();
  }
}

void LdpLeftoversSm::withdraw() {
  TRACE_HANDLER();
  timer_.stop();
  walks_.add(
      in_.tunnels->entry(), [this](const auto& tunnel) { in_.tunnels->entryDel(tunnel.key()); },
      [this] {
        for (const auto& requests : in_.requests) requests->vrfDel(L3::DEFAULT_NS);
      });
}

}  // namespace MplsAgent
