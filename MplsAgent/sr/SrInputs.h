#pragma once
#include "MplsAgent/state/SrContext.h"
#include "platform/host/Mounts.h"
#include "platform/mpls/config/Config.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/routing/ProtocolAgentModelStatus.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/TaskScheduler.h"

namespace MplsAgent {

// What the agent's root gives to segment routing, the same for every IGP.
struct SrInputs {
  // The shared memory, from which the tables of each IGP are mounted.
  AgentBase::Mounts memtab;
  Ptr<Zok::TaskScheduler> scheduler;
  Ptr<Zok::SweepGate> sweepGate;
  Ptr<SrContext> srContext;
  Ptr<const Mpls::Config> mplsConfig;
  Ptr<const L3::ProtocolAgentModelStatus> protocolAgentModelStatus;
  Ptr<const Routing::Hardware::Status> routingHwStatus;
  Memtab::Fib::Adjacencies adjacencies;
};

}  // namespace MplsAgent
