#pragma once
#include "MplsAgent/state/LfibGenSource.h"
#include "MplsAgent/state/SrContext.h"
#include "platform/host/Mounts.h"
#include "platform/kiv/Dir.h"
#include "platform/mpls/config/Config.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/routing/ProtocolAgentModelStatus.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/TaskScheduler.h"

namespace MplsAgent {

// What the agent's root gives to segment routing, the same for every IGP.
struct SrInputs {
  // Shared memory, where the tables of an IGP are mounted when it comes.
  AgentBase::Mounts memtab;
  Kiv::Ptr<Zok::TaskScheduler> scheduler;
  Kiv::Ptr<Zok::SweepGate> sweepGate;
  bool ssoGracefulRestart = false;
  Kiv::Ptr<SrContext> srContext;
  Kiv::Ptr<const Mpls::Config> mplsConfig;
  Kiv::Ptr<const L3::ProtocolAgentModelStatus> protocolAgentModelStatus;
  Kiv::Ptr<const Routing::Hardware::Status> routingHwStatus;
  Memtab::Fib::Adjacencies adjacencies;
  // For repair paths: the FECs of the label sources, the backup tunnels, the clients of CSPF, the topologies.
  Kiv::Ptr<LfibGenSourceColl> lfibGenSourceColl;
  Kiv::Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnelTable;
  Kiv::Ptr<const Mpls::LfibStatus> transitLfib;  // with the routes that lead into them
  Kiv::Ptr<Kiv::Dir> cspfClientDir;
  Kiv::Ptr<const Kiv::Dir> topoDbExportDir;
};

}  // namespace MplsAgent
