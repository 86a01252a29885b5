/*
 * Runs an LfibGenSm on tables that the test fills by hand, without a router around it. The
 * constructor makes the tables, fecIs() and peerLabelIs() fill them, start() builds the machines
 * on top, and routes() reads what has come out in lfib. The tables are held here and not just by
 * the machines, so they outlive a crash() and a second start() finds them as they were.
 */
#pragma once
#include <map>
#include <numeric>
#include <set>
#include <string>

#include "MplsAgent/lfibgen/LfibGenSm.h"
#include "platform/kiv/value/Text.h"
#include "platform/zok/Backlog.h"
#include "testbed/Vias.h"

namespace MplsAgent {

// A generator of label routes with all that it works on.
struct TestLfibGen {
  using Fec = Mpls::FwdEqvClass;
  using Source = Mpls::LFib::Source;

  explicit TestLfibGen(Source source = Source::ldp) {
    fecConfigMap->sourceIs(source);
    config->localLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTable>());
    config->peerLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTableColl>());
    config->srTunnelTableIs(Lumo::make<Tunnel::TunnelTable::SrTunnelTableBase>());
    config->srTunnelTable()->tableTypeIs(Tunnel::TunnelTable::TunnelType::isisSrTunnel_);
    config->srTunnelIdxAllocIs(Lumo::make<MplsHelper::SrTunnelIdxAllocator>());
  }

  void start() {
    // The tunnels come first, as the generator is given them. The source and lfib are read here,
    // so a change to either has to come before.
    tunnels = fecTunnelsFactory(fecConfigMap->source(), *config, tunnelTable, scheduler);
    generator = Kiv::machine<LfibGenSm>(config, fecConfigMap, forwardingInfo, hardware, backlog->scheduler(),
                                        Mpls::lfibWriterFactory(lfib), tunnels, nullptr,
                                        std::vector<Ptr<const Zok::Backlog>>{upstream});
  }
  void crash() {
    // The generator goes first, as it uses the tunnels. The members are null afterwards, so
    // start() can fill them again.
    Kiv::abandon(std::exchange(generator, nullptr));
    Kiv::abandon(std::exchange(tunnels, nullptr));
  }

  // router(2) has the id 2.2.2.2. fecIs() and peerLabelIs() both go through it, so the same number
  // in both means the same peer.
  static Mpls::RouterId router(uint8_t number) { return {.rtrIdValue = {number, number, number, number}}; }
  static Mpls::FibVia via(int number) { return Testbed::nextHop(number); }

  // What FecConfigSm does for a FEC: its labels, one via to one router, and whether that takes a label.
  Ptr<FecConfig> fecIs(const Fec& fec, const FecConfig::LabelStacks& labels, int number = 1) {
    const auto fecConfig = fecConfigMap->fecConfigIs(fec);
    fecConfig->mplsLsIs(labels);
    fecConfig->viaIs(via(number), router(number));
    fecConfig->downstreamLsrMappingAvailIs(true);
    // Comes last, when the labels and the via that the new number announces are in place.
    fecConfig->changeNumInc(1);
    return fecConfig;
  }
  void peerLabelIs(uint8_t number, const Fec& fec, const Mpls::MplsDynamicLabelStack& stack) {
    const auto binding = config->peerLabelBindingTable()->bindingTableIs(router(number))->bindingIs(fec);
    // Old stacks go first, so that the binding ends up with this one alone.
    binding->mplsLsDelAll();
    binding->mplsLsIs(stack);
  }

  // The label routes in readable form, by label: "10.0.0.1/32: 10.0.1.1 Ethernet1 swap 201".
  std::map<uint32_t, std::string> routes() const {
    std::map<uint32_t, std::string> result;
    for (const Mpls::LfibRoute& route : lfib->lfibRoute()) {
      const auto viaSet = lfib->viaSet(route.viaSetKey);
      std::string text = route.fec.stringValue() + ":" + textOf(viaSet.viaKey());
      if (viaSet.backupViaKeys()) text += " or" + textOf(viaSet.backupViaKey());
      // A second route with the same top label would take the place of the first.
      result[route.routeKey.topLabel().value()] = text;
    }
    return result;
  }

  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Ptr<LfibGenConfig> config = Lumo::make<LfibGenConfig>();
  const Ptr<FecConfigMap> fecConfigMap = Lumo::make<FecConfigMap>();
  const Ptr<Mpls::ExtraForwardingInfo> forwardingInfo = Lumo::make<Mpls::ExtraForwardingInfo>(Source::ldp);
  const Ptr<Routing::Hardware::Status> hardware = Lumo::make<Routing::Hardware::Status>();
  const Ptr<Zok::Backlog> backlog = Lumo::make<Zok::Backlog>(scheduler), upstream = Lumo::make<Zok::Backlog>(scheduler);
  const Ptr<Tunnel::TunnelTable::LdpTunnelTable> tunnelTable = Lumo::make<Tunnel::TunnelTable::LdpTunnelTable>();
  Ptr<Mpls::LfibStatus> lfib = Lumo::make<Mpls::LfibStatus>();
  Ptr<FecTunnels> tunnels;
  Ptr<LfibGenSm> generator;

 private:
  std::string textOf(std::span<const Mpls::LfibViaKey> vias) const {
    using Testbed::text;
    // The set sorts the texts, so the order of the keys doesn't matter, and equal vias show once.
    // A key that none of the three tables has adds nothing.
    Testbed::Lines texts;
    for (const Mpls::LfibViaKey& key : vias) {
      if (const auto mpls = lfib->mplsViaFind(key))
        texts.insert(text(' ', mpls->nextHop, ' ', mpls->intf, ' ', mpls->labelAction, ' ', mpls->labelStack));
      if (const auto lookup = lfib->ipLookupViaFind(key)) texts.insert(text(" lookup ", lookup->payloadType));
      if (const auto extFec = lfib->extFecViaFind(key))
        texts.insert(text(" adjacency ", extFec->fecId.value, ' ', extFec->labelAction));
    }
    return std::accumulate(texts.begin(), texts.end(), std::string());
  }
};

}  // namespace MplsAgent
