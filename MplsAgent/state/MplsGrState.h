#pragma once
#include <iosfwd>

#include "platform/mpls/status/LfibProducerGrState.h"
#include "platform/mpls/status/LibProducerGrState.h"

namespace MplsAgent {

// The class of the stages after a switchover, and those that the agent takes part in.
inline constexpr char kSwitchover[] = "switchover";
inline constexpr char kRibInitialized[] = "RibInitialized";
inline constexpr char kTunnelTablesReady[] = "TunnelTablesReady";
inline constexpr char kSystemLfibReady[] = "SystemLfibReady";

// How far the agent has caught up after a switchover: the label sources whose bindings it turns into routes, those
// whose finished LFIBs it takes over, and the two stages that wait for them.
class MplsGrState final : public Kiv::Entity {
  // This start follows a switchover, and what an earlier run has published still stands. The rest matters only then.
  KIV_VALUE(bool, ssoGracefulRestart)
  // Start: the host has called for the stage. Completion: every producer that the stage waits for is ready.
  KIV_VALUE(bool, tunnelTablesReadyStart)
  KIV_VALUE(bool, tunnelTablesReadyCompletion)
  KIV_VALUE(bool, systemLfibReadyStart)
  KIV_VALUE(bool, systemLfibReadyCompletion)
  // Both stages are complete.
  KIV_VALUE(bool, ssoGrDone)
  // The FIB's routes have settled, and its adjacencies.
  KIV_VALUE(bool, routeStatusReady)
  KIV_VALUE(bool, forwardingStatusReady)
  KIV_ENTRIES(Mpls::LibProducerGrState, libProducerGrColl)
  KIV_ENTRIES(Mpls::LfibProducerGrState, lfibProducerGrColl)
  // How many changes the tables of the output LFIBs had seen at systemLfibReadyCompletion.
  KIV_VALUE(uint64_t, decapLfibRouteSeqNum)
  KIV_VALUE(uint64_t, decapViaSetSeqNum)
  KIV_VALUE(uint64_t, decapIpLookupViaSeqNum)
  KIV_VALUE(uint64_t, decapMulticastIpLookupViaSeqNum)
  KIV_VALUE(uint64_t, transitLfibRouteSeqNum)
  KIV_VALUE(uint64_t, transitViaSetSeqNum)
  KIV_VALUE(uint64_t, transitMplsViaSeqNum)
  KIV_VALUE(uint64_t, transitExtFecViaSeqNum)

 public:
  // Prints all of it, a line each, indented by so many blanks.
  void dumpState(std::ostream& out, unsigned indent) const;
};

}  // namespace MplsAgent
