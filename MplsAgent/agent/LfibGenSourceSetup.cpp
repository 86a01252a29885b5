/*
 * Starts the machines that turn the label bindings of two protocols into the routes of one
 * source's LFIB. The bundle's config is filled first, because later steps read tables from it. One
 * group of machines then puts the FECs and their next hops into fecConfigMap, and another makes
 * routes from that map and hands them to a writer on the LFIB. Work is split over separate
 * backlogs, so that a graceful restart can tell when the source has caught up. The machines belong
 * to the bundle and end with its machines.end().
 */
#include "MplsAgent/agent/LfibGenSourceSetup.h"

#include "MplsAgent/fec/EntropyLabelSm.h"
#include "MplsAgent/fec/FecConfigCreationSm.h"
#include "MplsAgent/fec/FecConfigSm.h"
#include "MplsAgent/fec/FecForwardingInfoSm.h"
#include "MplsAgent/fec/FibFecIdInfoSm.h"
#include "MplsAgent/gr/ProducerBacklogSm.h"
#include "MplsAgent/lfibgen/BgpLuLfibWriter.h"
#include "MplsAgent/lfibgen/LfibGenFecIdInfoSm.h"
#include "MplsAgent/lfibgen/SrLfibWriter.h"
#include "MplsAgent/sources/LdpLfibGenConfigSm.h"
#include "MplsAgent/sources/LdpLfibNexthopSmManager.h"
#include "MplsAgent/sources/LfibL3ViaSetInfoSm.h"
#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("Mpls");

using NextHops = LfibGenTraits::NextHops;

// Sets up one bundle: first the machines that find the next hops of its FECs, then those that make the FECs' routes.
struct BundleSetup {
  void configure() const;
  void runNextHops() const;
  void runResolvers() const;
  template <class Machine>
  void runFib(FibReader fib) const;
  void runEntropyLabel() const;
  void runGenerator() const;
  void runBacklogFlags() const;
  Ptr<Mpls::LfibWriter> makeWriter() const;
  std::vector<Ptr<const Zok::Backlog>> upstream() const;

  // The references are to the arguments of lfibGenSourceSetupAlt(), so a setup must not outlive
  // that call. Members are initialized in the order they are declared: bundle and ctx have to stay
  // ahead of the members below that are derived from them.
  LfibGenSource& bundle;
  const RootContext& ctx;
  const LfibGenInputs& inputs;
  const Ptr<Mpls::LfibStatus>& lfib;
  const Ptr<Mpls::LibProducerGrState>& grState;
  const LfibGenTraits& traits = lfibGenTraits(bundle.source());
  const Ptr<LfibGenConfig>& config = bundle.lfibGenConfig();
  const Ptr<FecConfigMap>& fecConfigMap = bundle.fecConfigMap();
  Kiv::Machines& machines = bundle.machines;
  // Creates the source's entry as soon as the setup is constructed. LabelSources::switchOff()
  // deletes it again.
  const Ptr<Mpls::ExtraForwardingInfo> forwardingInfo = ctx.mplsApiStatus->extraForwardingInfoIs(bundle.source());
  // nextHops counts the waiting work on the FECs and their next hops, generation that on their routes. A graceful
  // restart waits until both are empty (ProducerBacklogSm).
  const Ptr<Zok::Backlog> nextHops = Lumo::make<Zok::Backlog>(ctx.scheduler);
  const Ptr<Zok::Backlog> generation = Lumo::make<Zok::Backlog>(ctx.scheduler);
  // The work on next hops over RSVP tunnels, for which no graceful restart waits.
  const Ptr<Zok::Backlog> hopsOverRsvp = Lumo::make<Zok::Backlog>(ctx.scheduler);
};

// Incoming labels come from the local protocol and outgoing ones from the peers of the other:
// ldpToIsisSr takes the local bindings of LDP and the peer bindings of IS-IS. The peer's
// intfIpToId is not set here, since LabelSources puts it into the config before the setup and
// renews it while the bundle runs.
void BundleSetup::configure() const {
  config->localLabelBindingTableIs(inputs.local.bindings.local);
  config->peerLabelBindingTableIs(inputs.peer.bindings.peers);
  if (traits.tiLfa) {
    config->pqStatusIs(inputs.local.pqStatus);
    config->dedupTiLfaTunnelTableIs(inputs.local.dedupTiLfaTunnelTable);
  }
  // What follows is for sources with tunnels only; a setting that every source needs has to go
  // above this line.
  if (traits.tunnels == LfibGenTraits::Tunnels::none) return;
  config->srTunnelTableIs(inputs.local.srTunnelTable);
  config->srTunnelIdxAllocIs(inputs.local.srTunnelIdxAlloc);
  config->flexAlgoTunnelTableIs(inputs.local.flexAlgoTunnelTable);
  config->flexAlgoTunnelIdxAllocIs(inputs.local.flexAlgoTunnelIdxAlloc);
  if (inputs.local.flexAlgoTunnelTable) config->flexAlgoConfigIs(ctx.flexAlgoConfig);
}

// Next hops are those of the peer protocol, as that is where the packets go. One kind of machine
// runs for each source, or none at all. FibSm serves two cases, which differ only in the field of
// FibReader that names the routes to read.
void BundleSetup::runNextHops() const {
  switch (traits.nextHops) {
    case NextHops::resolvers:
    case NextHops::resolverAnswers:
      return runResolvers();
    case NextHops::viaSets:
      machines.run<LfibL3ViaSetInfoSm>(inputs.peer.prefixViaSetIndexInfo, inputs.peer.l3ViaSetInfo, fecConfigMap,
                                       nextHops->scheduler());
      return;
    case NextHops::fibRoutes:
      return runFib<FibSm>({.routeStatus = ctx.routeStatus});
    case NextHops::srRoutes:
      return runFib<FibSm>({.srStatus = inputs.peer.srStatus});
    case NextHops::srAdjacencies:
      return runFib<FibFecIdInfoSm>({.srStatus = inputs.peer.srStatus});
    case NextHops::none:
      return;
  }
}

// Callers fill in only where the routes come from; the adjacencies are the same for all and are
// added here. The machine gets fecIdInfoTable too, which runGenerator() passes on when the next
// hops are srAdjacencies.
template <class Machine>
void BundleSetup::runFib(FibReader fib) const {
  fib.adjacencies = ctx.adjacencies;
  config->forwardingGenStatusIs(ctx.forwardingGenStatus);
  machines.run<Machine>(nextHops->scheduler(), fecConfigMap, std::move(fib), bundle.fecIdInfoTable());
}

// A source with resolverAnswers listens to answers that others have asked for. It gets an empty
// NexthopConfig of its own in place of the mounted one, so its requests don't get out, while the
// answers are still read from the mounted status.
void BundleSetup::runResolvers() const {
  const bool overheard = traits.nextHops == NextHops::resolverAnswers;
  const auto requests = [&](const auto& mounted) { return overheard ? Lumo::make<Routing::NexthopConfig>() : mounted; };
  const NexthopResolver ldp{requests(ctx.ldpNexthopConfig), ctx.ldpNexthopStatus, ctx.nexthopResolverForwardingStatus,
                            overheard};
  const NexthopResolver ldpOverRsvp{requests(ctx.ldpLdpOverRsvpNexthopConfig), ctx.ldpLdpOverRsvpNexthopStatus,
                                    ctx.ldpOverRsvpNexthopResolverForwardingStatus, overheard};
  // The two schedulers keep the work over RSVP apart from the rest. With nextHops for both, a
  // graceful restart would wait for RSVP tunnels as well.
  machines.run<LdpLfibNexthopSmManager>(fecConfigMap, ldp, ldpOverRsvp, nextHops->scheduler(),
                                        hopsOverRsvp->scheduler(), ctx.sweepGate);
}

// Needs configure() to have run, as it reads the peer bindings from the config. The forwardingInfo
// used here is the one that the generator gets.
void BundleSetup::runEntropyLabel() const {
  machines.run<FecForwardingInfoSm>(fecConfigMap, forwardingInfo, generation->scheduler());
  machines.run<EntropyLabelSm>(fecConfigMap, config->peerLabelBindingTable(), forwardingInfo);
  machines.run<LdpLfibGenConfigSm>(ctx.ldpStatusColl, config);
}

// Each branch pairs a machine for the FECs with one for their routes. The first counts its work in
// nextHops and the second in generation, which is what ProducerBacklogSm relies on. The pairs
// aren't interchangeable: that for srAdjacencies works with fecIdInfoTable, which the other
// doesn't receive.
void BundleSetup::runGenerator() const {
  const auto tunnels = fecTunnelsFactory(bundle.source(), *config, ctx.ldpTunnelTable, ctx.scheduler, ctx.sweepGate);
  if (traits.nextHops == NextHops::srAdjacencies) {
    machines.run<FecConfigCreationSm>(config->localLabelBindingTable(), fecConfigMap, bundle.fecIdInfoTable(),
                                      ctx.mplsRoutingInfo, nextHops->scheduler());
    machines.run<LfibGenFecIdInfoSm>(bundle.fecIdInfoTable(), config, fecConfigMap, forwardingInfo, ctx.routingHwStatus,
                                     generation->scheduler(), makeWriter(), tunnels, grState);
  } else {
    machines.run<FecConfigSm>(config, fecConfigMap, ctx.mplsRoutingInfo, nextHops->scheduler());
    machines.run<LfibGenSm>(config, fecConfigMap, forwardingInfo, ctx.routingHwStatus, generation->scheduler(),
                            makeWriter(), tunnels, grState, upstream());
  }
}

// The backlogs ahead of route generation. Unlike ProducerBacklogSm, this includes hopsOverRsvp.
// The peer's binding backlog is added only if it has one, so there are two or three entries and
// none is null.
std::vector<Ptr<const Zok::Backlog>> BundleSetup::upstream() const {
  std::vector<Ptr<const Zok::Backlog>> result{nextHops, hopsOverRsvp};
  if (inputs.peer.bindingBacklog) result.push_back(inputs.peer.bindingBacklog);
  return result;
}

void BundleSetup::runBacklogFlags() const {
  ProducerBacklogSm::Inputs links{nextHops, generation};
  // Only these sources send resolver requests of their own, so only they give the machine the
  // answers and the ways to look at. With resolverAnswers both are left out.
  if (traits.nextHops == NextHops::resolvers) {
    links.answers = ctx.ldpNexthopStatus;
    links.ways = ctx.nexthopResolverForwardingStatus;
  }
  machines.run<ProducerBacklogSm>(std::move(links), grState);
}

// Whichever writer is chosen, it writes to the same LFIB, the one in the source's instance in
// Status.
Ptr<Mpls::LfibWriter> BundleSetup::makeWriter() const {
  if (traits.writer == LfibGenTraits::Writer::sr) return Lumo::make<SrLfibWriter>(lfib);
  if (traits.writer == LfibGenTraits::Writer::bgpLu) return Lumo::make<BgpLuLfibWriter>(lfib, traits.source);
  return Mpls::lfibWriterFactory(lfib);
}

}  // namespace

// To be called once for each new bundle: a second call would run another set of machines beside
// the first. A null grState means that no graceful restart waits for the source, and its backlogs
// are then not reported.
void lfibGenSourceSetupAlt(LfibGenSource& bundle, const RootContext& ctx, const LfibGenInputs& inputs,
                           const Ptr<Mpls::LfibStatus>& lfib, const Ptr<Mpls::LibProducerGrState>& grState) {
  TRACE_HANDLER(bundle.source());
  // Checked before the setup is constructed, which would already create the forwarding info of the
  // source.
  if (lfibGenTraits(bundle.source()).origin != LfibGenTraits::Origin::bindings)
    Lumo::fatal("!\"Unhandled source type\"");
  const BundleSetup setup{bundle, ctx, inputs, lfib, grState};
  setup.configure();
  setup.runNextHops();
  if (setup.traits.entropyLabel) setup.runEntropyLabel();
  setup.runGenerator();
  if (grState) setup.runBacklogFlags();
}

}  // namespace MplsAgent
