#include "MplsAgent/state/MplsGrState.h"

#include <ostream>

namespace MplsAgent {

std::ostream& operator<<(std::ostream& out, const MplsGrState& state) {
  const auto yes = [](bool flag) { return flag ? "yes\n" : "no\n"; };
  out << "MplsGrState\n"
      << "  ssoGracefulRestart=" << yes(state.ssoGracefulRestart())
      << "  tunnelTablesReadyStart=" << yes(state.tunnelTablesReadyStart())
      << "  tunnelTablesReadyCompletion=" << yes(state.tunnelTablesReadyCompletion())
      << "  systemLfibReadyStart=" << yes(state.systemLfibReadyStart())
      << "  systemLfibReadyCompletion=" << yes(state.systemLfibReadyCompletion())
      << "  ssoGrDone=" << yes(state.ssoGrDone()) << "  routeStatusReady=" << yes(state.routeStatusReady())
      << "  forwardingStatusReady=" << yes(state.forwardingStatusReady());

  out << "  libProducerGrColl #" << state.libProducerGrColls() << '\n';
  for (auto& producer : state.libProducerGrColl())
    out << "    source=" << producer.source() << '\n'
        << "      tunnelProducer=" << yes(producer.tunnelProducer())
        << "      nexthopSmBacklogEmpty=" << yes(producer.nexthopSmBacklogEmpty())
        << "      lfibGenSmBacklogEmpty=" << yes(producer.lfibGenSmBacklogEmpty());
  out << "  lfibProducerGrColl #" << state.lfibProducerGrColls() << '\n';
  for (auto& producer : state.lfibProducerGrColl()) out << "    source=" << producer.source() << '\n';

  return out << "  decapLfibRouteSeqNum=" << state.decapLfibRouteSeqNum() << '\n'
             << "  decapViaSetSeqNum=" << state.decapViaSetSeqNum() << '\n'
             << "  decapIpLookupViaSeqNum=" << state.decapIpLookupViaSeqNum() << '\n'
             << "  decapMulticastIpLookupViaSeqNum=" << state.decapMulticastIpLookupViaSeqNum() << '\n'
             << "  transitLfibRouteSeqNum=" << state.transitLfibRouteSeqNum() << '\n'
             << "  transitViaSetSeqNum=" << state.transitViaSetSeqNum() << '\n'
             << "  transitMplsViaSeqNum=" << state.transitMplsViaSeqNum() << '\n'
             << "  transitExtFecViaSeqNum=" << state.transitExtFecViaSeqNum() << '\n';
}

}  // namespace MplsAgent
