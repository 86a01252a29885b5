// One router on which IS-IS, OSPF, LDP and BGP say anything in any order, while the agent works in small slices and now
// and then crashes. Its bindings, routes and tunnels are judged from what the protocols say.
//
// The judge knows the one right answer for every FEC, so no two FECs may have the same label, and all ways are sound.
// The players of testbed/random/ promise neither; agent/ has the tests that use them.
#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "testbed/Bgp.h"
#include "testbed/Fib.h"
#include "testbed/Igp.h"
#include "testbed/Ldp.h"
#include "testbed/Published.h"
#include "testbed/Seeds.h"
#include "testbed/random/Dice.h"

namespace MplsAgent {
namespace {

using Memtab::SegmentRouting::PrefixSegmentInfo;
using Mpls::FibVia;
using Mpls::FwdEqvClass;
using Mpls::RouterId;
using Mpls::LFib::Source;
using Mpls::SegmentRouting::PrefixAlgoKey;
using Testbed::Igp;
using Testbed::Lines;
using Testbed::nextHop;
using Testbed::text;
using Zonet::IpGenPrefix;
using Label = std::optional<uint32_t>;

constexpr uint8_t kNeighbours = 3, kSelf = 9;
// The first may be this router's own, and has no route.
const PrefixAlgoKey kKeys[] = {{IpGenPrefix("10.0.0.1")}, {IpGenPrefix("10.0.0.2")},      {IpGenPrefix("10.0.0.3")},
                               {IpGenPrefix("10.0.0.4")}, {IpGenPrefix("10.0.0.2"), 128}, {IpGenPrefix("2001:db8::2")}};

bool isV4(const PrefixAlgoKey& key) { return key.prefix.af() == Zonet::AddressFamily::ipv4; }
bool isIsis(const Igp& igp) { return igp.protocol == Mpls::Protocol::isis; }
RouterId idOf(const Igp& igp, uint8_t n) { return isIsis(igp) ? Igp::isis(n) : Igp::ospf(n); }
// The adjacency or via set with this number leads over the neighbours whose bits it has.
bool leadsOver(uint64_t way, uint8_t n) { return way >> (n - 1) & 1; }

struct World : Testbed::Router, Testbed::Dice {
  explicit World(std::mt19937& numbers) : Dice{numbers} {
    for (uint32_t way = 1; way < 1 << kNeighbours; ++way) {
      std::vector<FibVia> vias;
      for (uint8_t n = 1; n <= kNeighbours; ++n)
        if (leadsOver(way, n)) vias.push_back(nextHop(n));
      fib.adjacencyIs({way}, vias);
      bgp.lu.viaSetIs(way, vias);
    }
    for (uint8_t n = 1; n <= kNeighbours; ++n) ldp.neighbourIs(nextHop(n).nextHop, Testbed::Ldp::peer(n));
    config->mplsRoutingIs(true);
    host.scheduler()->sliceIs(1 + below(4));
    start();
  }

  bool mostly() { return below(4); }
  void change();
  void changeIgp(const Igp& igp, uint32_t index, uint8_t n);
  void changeOthers(uint32_t index, uint8_t n);

  const Igp igps[2] = {Igp(*this), Igp(*this, Mpls::Protocol::ospf)};
  const Testbed::Fib fib{*this};
  const Testbed::Ldp ldp{*this};
  const Testbed::Bgp bgp{*this};
};

void World::change() {
  const uint32_t index = below(std::size(kKeys)), choice = below(100);
  const auto n = static_cast<uint8_t>(1 + below(kNeighbours));
  if (choice < 70) changeIgp(igps[below(2)], index, n);
  if (choice >= 70 && choice < 96) changeOthers(index, n);
  if (choice == 96) config->mplsRoutingIs(mostly());
  if (choice == 97 || choice == 98) config->srProxySegDefaultPopIs(mostly());
  if (choice == 99) crash(), start();
  for (uint32_t turns = below(4); turns; --turns) runNext();
  if (!below(20)) runFor(0.1);
}

void World::changeIgp(const Igp& igp, uint32_t index, uint8_t n) {
  const PrefixAlgoKey& key = kKeys[index];
  Mpls::SegmentRouting::Status& status = *igp.status;
  const RouterId self = idOf(igp, kSelf), peer = idOf(igp, n);
  const bool is = mostly();
  // SRGBs overlap their predecessors, and some are too small.
  const auto srgb = [&](uint32_t base) { return Mpls::LabelRange{base + below(3), mostly() ? 100 : below(12)}; };
  const auto flags = [&] { return Mpls::SegmentRouting::PfxSegmentFlags{!below(2), !below(2)}; };
  switch (below(16)) {
    case 0:
      return status.igpRtrIdIs(is ? self : RouterId());
    case 1:
      return status.srgbIs(srgb(isIsis(igp) ? 16000 : 24000));
    case 2:
      return is ? igp.globalBlockIs(peer, srgb(30000 + 1000 * n)) : void(igp.tables->globalBlockDel(peer));
    case 3:
      return is ? igp.neighbourIs(nextHop(n), idOf(igp, 1 + below(kNeighbours))) : status.nhIpTableIs(nullptr);
    case 4:
      return is ? igp.originatorIs(key, peer, flags()) : void(status.pfxSegmentFlagsTableDel(peer));
    case 5:
      return is ? status.peerOrigPfxTableIs(peer)->peerOrigPfxListIs(key) : void(status.peerOrigPfxTableDel(peer));
    case 6:
      status.pfxSegmentFlagsTableIs(peer)->pfxSegmentFlagDataDel(key);
      return void(status.peerOrigPfxTableIs(peer)->peerOrigPfxListDel(key));
    case 7:
      return below(2) ? status.localReachabilityIs(kKeys[0].prefix, is) : status.localNoPhpIs(!is);
    case 8:
      return below(2) ? igp.originatorIs(kKeys[0], self, flags())
             : is     ? status.routerIdIs(self)
                      : void(status.routerIdDel(self));
    case 9:
    case 10:
    case 11:
      return is && index ? igp.routeIs(key, {1 + below(7)}) : igp.routeDel(key);
    default:
      if (!is) return igp.prefixSegmentDel(key);
      igp.prefixSegmentIs(key,
                          {.sid = {2 * index + below(2)}, .flags = below(2) ? PrefixSegmentInfo::kProxy : uint8_t()});
  }
}

void World::changeOthers(uint32_t index, uint8_t n) {
  const IpGenPrefix& prefix = kKeys[index].prefix;
  if (index == 0) return ldp.runningIs(mostly());
  if (kKeys[index].algorithm) return;
  const bool is = below(3);
  const auto toggle = [&]<class Table>(const auto& table, const typename Table::Before& entry) {
    is ? Table::is(*table, entry) : void(Table::del(*table, entry.key()));
  };
  using Shared = CommonLibMemtab::LabelBindingTable;
  switch (below(7)) {
    case 0:
      return toggle.operator()<Shared::localLbtLabelAttr>(ldp.bindings, {prefix, {100 + index}});
    case 1:
      return toggle.operator()<Shared::peerLbtLabelAttr>(ldp.bindings, {Testbed::Ldp::peer(n), prefix, {200u + n}});
    case 2:
      return is ? fib.routeIs(prefix, {1 + below(7)}) : fib.routeDel(prefix);
    case 3:
      return toggle.operator()<Shared::localLbtLabelAttr>(bgp.lu.bindings, {prefix, {300 + index}});
    case 4:
      return bgp.lu.bindings->localLbtFecLabelSetFlagsIs({prefix, {.fecSrcProtoIsisSr = is}});
    case 5:
      return toggle.operator()<Shared::peerLbtLabelAttr>(
          bgp.luPeerBindings, {RouterId::fromAddress(nextHop(n).nextHop), prefix, {400u + n}});
    default:
      return is ? bgp.lu.viaSetOfIs(prefix, 1 + below(7)) : void(bgp.lu.prefixes->prefixViaSetIndexDel(prefix));
  }
}

// What must be published for one FEC.
class Judge {
 public:
  Judge(const World& world, const PrefixAlgoKey& key, Lines& lines) : w_(world), key_(key), lines_(lines) {}

  void expect() {
    if (!w_.config->mplsRouting()) return;
    const Igp &isis = w_.igps[0], &ospf = w_.igps[1];
    const Vias byIsis = bySr(isis), byOspf = bySr(ospf), none;
    const Vias& v4ByIsis = isV4(key_) ? byIsis : none;
    segment(isis, isV4(key_) ? "isisV4" : "isisV6", key_.algorithm ? "isisFlexAlgo" : "isisSr",
            {{Source::isisSrToBgpLu, isV4(key_) ? byLu() : none},
             {isV4(key_) ? Source::isisSrV4Prefix : Source::isisSrV6Prefix, byIsis},
             {Source::isisSrToLdp, byLdp()},
             {Source::isisProxySegment, byDefaultPop(isis)}});
    segment(ospf, "ospf", key_.algorithm ? nullptr : "ospfSr",
            {{Source::ospfSrV4Prefix, byOspf},
             {Source::ospfSrToLdp, byLdp()},
             {Source::ospfProxySegment, byDefaultPop(ospf)}});
    if (w_.ldp.status->grStatuss())
      route(labelIn(*w_.ldp.bindings),
            {{Source::ldpToIsisSr, v4ByIsis}, {Source::ldpToOspfSr, isV4(key_) ? byOspf : none}});
    const bool stitched = w_.bgp.lu.bindings->localLbtFecLabelSetFlags(fec_).flags.fecSrcProtoIsisSr;
    route(labelIn(*w_.bgp.lu.bindings), {{Source::bgpLu, byLu()}, {Source::bgpLuToIsisSr, stitched ? v4ByIsis : none}});
  }

 private:
  using Vias = std::map<uint8_t, uint32_t>;  // the label for each neighbour
  using Candidates = std::map<Source, Vias>;

  static Label inBlock(Mpls::LabelRange srgb, uint32_t index) {
    return index < srgb.size ? srgb.base + index : Label();
  }
  static Vias over(uint64_t way, auto labelOf) {
    Vias vias;
    for (uint8_t n = 1; n <= kNeighbours; ++n)
      if (const Label label = leadsOver(way, n) ? labelOf(n) : Label()) vias[n] = *label;
    return vias;
  }
  static std::string words(const Vias& vias, bool isTunnel) {
    Lines sorted;
    for (const auto& [n, label] : vias)
      sorted.insert(text(isTunnel     ? text("push ", label)
                         : label == 3 ? "pop"
                                      : text("swap ", label),
                         " to ", nextHop(n).nextHop, " on ", nextHop(n).intf));
    return Testbed::listed(sorted);
  }

  std::optional<PrefixSegmentInfo> info(const Igp& igp) const {
    if (!igp.status->igpRtrId()) return {};
    if (key_.algorithm && igp.tables->prefixSegmentWithAlgoHas(key_))
      return igp.tables->prefixSegmentWithAlgo(key_).info;
    if (!key_.algorithm && igp.tables->prefixSegmentHas(key_.prefix))
      return igp.tables->prefixSegment(key_.prefix).info;
    return {};
  }
  const Mpls::SegmentRouting::PfxSegmentFlags* flags(const Igp& igp, const RouterId& router) const {
    const auto table = igp.status->pfxSegmentFlagsTable(router);
    return table ? table->pfxSegmentFlagDataFind(key_) : nullptr;
  }
  Label ownLabel(const Igp& igp) const {
    const RouterId self = idOf(igp, kSelf);
    const auto* own = igp.status->routerIdHas(self) ? flags(igp, self) : nullptr;
    if (igp.status->localReachability(key_.prefix)) {
      if (own && own->explicitNull) return 0;
      if (!igp.status->localNoPhp() && !(own && own->noPhp)) return 3;
    }
    return inBlock(igp.status->srgb(), info(igp)->sid.number);
  }
  Label peerLabel(const Igp& igp, const RouterId& peer) const {
    const auto originated = igp.status->peerOrigPfxTable(peer);
    if (info(igp)->isProxy() && originated && originated->peerOrigPfxListHas(key_)) return 3;
    if (!igp.tables->globalBlockHas(peer)) return {};
    const auto* its = info(igp)->isProxy() ? nullptr : flags(igp, peer);
    if (its && !its->noPhp) return 3;
    if (its && its->explicitNull) return isV4(key_) ? 0 : 2;
    return inBlock(igp.tables->globalBlock(peer).labelRange, info(igp)->sid.number);
  }
  Label labelIn(const CommonLibMemtab::LabelBindingTable& table, const RouterId& peer = {}) const {
    for (const auto& label : table.localLbtLabel())
      if (!peer && label.fec == fec_) return label.stack.top().value();
    for (const auto& label : table.peerLbtLabel())
      if (label.routerId == peer && label.fec == fec_) return label.stack.top().value();
    return {};
  }

  Label labelBehind(const Igp& igp, uint8_t n) const {
    return peerLabel(igp, igp.status->nhIpTable()->fibViaToId(nextHop(n)));
  }
  uint64_t wayOf(const Igp& igp) const {
    const auto route = info(igp) ? igp.tables->route(key_) : std::nullopt;
    return route ? route->fecId.value : 0;
  }
  Vias bySr(const Igp& igp) const {
    if (!isV4(key_) && !isIsis(igp)) return {};
    return over(wayOf(igp), [&](uint8_t n) { return labelBehind(igp, n); });
  }
  Vias byDefaultPop(const Igp& igp) const {
    if (!w_.config->srProxySegDefaultPop() || !info(igp) || !info(igp)->isProxy()) return {};
    return over(wayOf(igp), [&](uint8_t n) { return labelBehind(igp, n) ? Label() : 3; });
  }
  Vias byLdp() const {
    if (!w_.ldp.status->grStatuss() || !isV4(key_)) return {};
    return over(w_.fib.routes->route(key_.prefix).fecId.value,
                [&](uint8_t n) { return labelIn(*w_.ldp.bindings, Testbed::Ldp::peer(n)); });
  }
  Vias byLu() const {
    return over(w_.bgp.lu.prefixes->prefixViaSetIndex(key_.prefix).viaSetIndex,
                [&](uint8_t n) { return labelIn(*w_.bgp.luPeerBindings, RouterId::fromAddress(nextHop(n).nextHop)); });
  }

  // The lowest source that has a via wins the label.
  void route(Label label, const Candidates& candidates) {
    for (const auto& [source, vias] : candidates) {
      if (!label || vias.empty()) continue;
      lines_.insert(text("transit label ", *label, " (", source, ", ", fec_, "): ", words(vias, false)));
      return;
    }
  }
  void segment(const Igp& igp, const char* table, const char* tunnels, const Candidates& candidates) {
    if (!info(igp)) return;
    const Label label = ownLabel(igp);
    route(label, candidates);
    if (!isV4(key_) && !isIsis(igp)) return;
    if (label) lines_.insert(text(table, " label ", *label, " for ", fec_));
    for (const auto& [via, peer] : igp.status->nhIpTable()->fibViaToId())
      if (const Label its = peerLabel(igp, peer))
        lines_.insert(text(table, " label ", *its, " for ", fec_, " at ", peer));
    if (label && tunnels && !bySr(igp).empty())
      lines_.insert(text(tunnels, " tunnel to ", key_.prefix, ": ", words(bySr(igp), true)));
  }

  const World& w_;
  const PrefixAlgoKey key_;
  const FwdEqvClass fec_ = buildFec(key_);
  Lines& lines_;
};

Lines published(const World& world) {
  Lines lines = Testbed::labelRoutes(world);
  lines.merge(Testbed::srBindings(world));
  for (const std::string& tunnel : Testbed::tunnelsWithoutIds(world))
    EXPECT_TRUE(lines.insert(tunnel).second) << "twice: " << tunnel;
  return lines;
}

Lines without(Lines lines, const Lines& others) {
  std::erase_if(lines, [&](const std::string& line) { return others.contains(line); });
  return lines;
}

TEST(SrSourcesRandomTest, EveryLabelLeavesAsTheProtocolsSay) {
  std::set<Source> winners;
  Testbed::forEachSeed(12, [&](std::mt19937& random) {
    Lumo::ReportedLines conflicts;
    World world(random);
    for (int round = 0; round < 25 && !testing::Test::HasFailure(); ++round) {
      for (uint32_t changes = round ? 1 + world.below(60) : 300; changes; --changes) world.change();
      // Routes over a next hop whose router is unknown may stay as they were.
      for (const Igp& igp : world.igps)
        for (uint8_t n = 1; n <= kNeighbours; ++n)
          if (!igp.status->nhIpTable() || !igp.status->nhIpTable()->fibViaToIdHas(nextHop(n)))
            igp.neighbourIs(nextHop(n), idOf(igp, n));
      world.runFor(125);

      Lines expected;
      for (const PrefixAlgoKey& key : kKeys) Judge(world, key, expected).expect();
      const Lines actual = published(world);
      EXPECT_EQ(without(expected, actual), Lines()) << "missing in round " << round;
      EXPECT_EQ(without(actual, expected), Lines()) << "wrong in round " << round;
      for (const auto& route : world.transit->lfibRoute()) winners.insert(route.source);
    }
  });
  if (Testbed::usualSeeds()) {
    EXPECT_EQ(winners.size(), 12u) << "all that have to do with prefix segments, and BGP's own";
  }
}

}  // namespace
}  // namespace MplsAgent
