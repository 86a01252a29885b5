#pragma once
#include <filesystem>

#include "platform/host/Host.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "testbed/Text.h"

// The MPLS agent does nothing alone: all it knows, other agents publish. The testbed plays them, for the stories in
// examples/, the tests of the whole agent and the benchmarks.
//
// A Router is a host with the agent in it. A player (Ldp, Resolver, ...) is made on a router and says in a line what
// its agent would publish; Published.h says what the MPLS agent has made of it. All of them know the router by its
// mounted paths only, so any number of routers can run in one process, each by its own clock.
//
//   Testbed::Router router;
//   Testbed::Ldp ldp(router);
//   router.start();
//   router.config->mplsRoutingIs(true);
//   ldp.localLabelIs(FwdEqvClass("10.0.0.1/32"), 100);
//   router.idle();
//
// A Story tells such steps in words. random/ has players that say anything, network/ whole networks of routers. Only
// TestAgent.h and TestLfibGen.h look inside the agent. Text.h, Seeds.h and Observer.h serve any test, also the
// platform's.
namespace Testbed {
using Kiv::Ptr;

class Router {
 public:
  static constexpr char kAgent[] = "Mpls";
  // Where the running program lies, beside the agent's library.
  static std::filesystem::path folder();

  // On: in folder(), unless the environment says otherwise. The routers of a process all do alike.
  enum class TraceFile { off, on };
  explicit Router(TraceFile traceFile = TraceFile::off, std::string agentType = "MplsAgent::Agent");

  void start();
  void stop() { host.stop(kAgent); }
  void crash() { host.crash(kAgent); }
  void restart() { stop(), start(); }
  Kiv::Seconds now() const { return host.scheduler()->currentTime(); }
  // One turn of the event loop; false when nothing is due.
  bool runNext() { return host.scheduler()->runNext(); }
  // Runs all that is due; lets time pass.
  void idle() { host.scheduler()->runUntilIdle(); }
  void runFor(Kiv::Seconds time) { host.scheduler()->runFor(time); }
  // The answer to the operator's command.
  std::string dump() { return host.command(kAgent, "MplsCli", "DUMP_GR_STATE").value_or(""); }

  // What is at a path of the central database, or of shared memory. It can be written, whoever owns it.
  template <class T>
  Ptr<T> central(const std::string& path) const {
    return host.corestore()->mount<T>(path, Kiv::Access::read);
  }
  template <class T>
  Ptr<T> shared(const std::string& path) const {
    return host.sharedMemory()->mount<T>(path, Kiv::Access::read);
  }
  // The LFIB that another agent makes: "rsvp", "bgpL3Vpn", ...
  Ptr<Mpls::LfibStatus> lfibOf(const std::string& agent) const {
    return shared<Mpls::LfibStatus>("mpls/protoLfibInputDir/" + agent);
  }

  AgentBase::Host host;
  // What the operator says.
  const Ptr<Mpls::Config> config = central<Mpls::Config>("routing/mpls/config");
  // What the hardware is given.
  const Ptr<Mpls::LfibStatus> decap = shared<Mpls::LfibStatus>("mpls/decapLfib");
  const Ptr<Mpls::LfibStatus> transit = shared<Mpls::LfibStatus>("mpls/transitLfib");
  const Ptr<Mpls::LfibStatus> pseudowire = shared<Mpls::LfibStatus>("mpls/pseudowireLfib");
  const Ptr<Mpls::LfibStatus> segmentFilter = shared<Mpls::LfibStatus>("mpls/evpnEthernetSegmentFilterLfib");

 private:
  const std::string agentType_;
};

}  // namespace Testbed
