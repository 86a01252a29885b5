/*
 * Turns what a router publishes into lines of text that can be compared, and can also wipe the
 * stores. snapshot() and flaws() begin with a Speller, whose constructor reads the repair tunnels,
 * and hand it to the helpers that go through tunnels, LFIBs and status tables. Numbers that the
 * agent may choose are blanked before an entry is printed, and the text of what they point to
 * takes their place, so two routers that differ just in such numbers give equal lines. flaws()
 * then searches that text for the Speller's two words of complaint.
 */
#include "testbed/Snapshot.h"

#include "platform/kiv/Cell.h"
#include "platform/kiv/value/Text.h"
#include "platform/mpls/hwstatus/LfibHwStatus.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "testbed/LfibProducer.h"

namespace Testbed {
namespace {

using namespace Mpls;
using namespace Tunnel::TunnelTable;
using LFib::Source;
using Words = std::multiset<std::string>;

constexpr const char* kIgpTunnelTables[] = {"ldp", "isisSr", "ospfSr", "isisFlexAlgo"};

std::array<Ptr<LfibStatus>, 4> outputsOf(const Router& router) {
  return {router.decap, router.transit, router.pseudowire, router.segmentFilter};
}

// A table that isn't there counts as an empty one, so callers need no special case for a protocol
// that isn't running.
template <class Table>
auto tunnelsIn(const Router& router, const std::string& name) {
  std::vector<typename Table::entryAttr::Before> all;
  if (const auto table = router.host.sharedMemory()->entity<Table>("tunnel/tunnelTable/" + name))
    for (const auto& tunnel : table->entry()) all.push_back(tunnel);
  return all;
}

// The repair tunnel that an adjacency or an interface stands for, if any.
TunnelId repairTunnel(uint64_t id) {
  // A tunnel of another type gives the empty TunnelId, which takeTunnel() reads as nothing to
  // replace.
  return TunnelId{id}.tunnelType() == TunnelType::tiLfaTunnel_ ? TunnelId{id} : TunnelId();
}
TunnelId repairTunnel(Memtab::Fib::FecId id) {
  // A tunnel's adjacency has 2 in its top byte. XOR with the adjacency of tunnel 0 takes away the
  // bits that the conversion adds and leaves the tunnel id; other adjacencies give 0.
  return repairTunnel(id.value >> 56 == 2 ? id.value ^ Memtab::Fib::FecId::tunnelIdToFecId(0).value : 0);
}
TunnelId repairTunnel(Zonet::IntfId intf) {
  // An interface can name the tunnel by way of a FEC or directly. The FEC is tried first, and the
  // dynamic tunnel id counts just when there is none.
  const Memtab::Fib::FecId adjacency{intf.numberOf(Zonet::IntfId::Kind::fecId)};
  return adjacency ? repairTunnel(adjacency) : repairTunnel(Zonet::DynamicTunnelIntfId::tunnelId(intf));
}

// Puts a space before each word, so the result can be appended as it is and is empty for no words.
// The multiset has sorted them: vias b and a give " a b" in whatever order the table held them.
std::string joined(const Words& words) {
  std::string all;
  for (const std::string& word : words) all += " " + word;
  return all;
}

// Spells out what the tables name, and says "MISSING" or "UNCARRIABLE" where something is wrong.
class Speller {
 public:
  // The repair texts are made once, so a Speller must be built after the last change to the
  // tunnels that it is to describe.
  explicit Speller(const Router& router) {
    for (const auto& tunnel : tunnelsIn<TiLfaTunnelTable>(router, "tiLfa"))
      repairs_[tunnel.tunnelId] = text(" into (", of(tunnel.via), " or ", of(tunnel.backupVia), ")");
  }

  std::string of(MplsVia via) const {
    const std::string tunnel = takeTunnel(via.intf);
    return text(via, tunnel, verdict(via.labelOperation.labelStack));
  }
  std::string ofAll(const auto& vias) const {
    Words words;
    for (const MplsVia& via : vias) words.insert(of(via));
    return joined(words);
  }
  std::string of(const LfibStatus& lfib, const LfibViaKey& key) const {
    // Stands unless the table for this type of via has the key.
    std::string words = "MISSING";
    LfibStatus::viaTable(key.viaType, [&]<class Table>() {
      auto via = Table::find(lfib, key);
      if (!via) return;
      // The index is a number of the agent's choice, and would make equal vias look different.
      via->viaKey.index = 0;
      words.clear();
      // The via types have different fields, and each table compiles the branches that fit its
      // own. A type with none of them is printed with nothing added.
      if constexpr (requires { via->labelStack; }) words = takeTunnel(via->intf) + verdict(via->labelStack);
      if constexpr (requires { via->fecId; }) words = takeTunnel(via->fecId);
      if constexpr (requires { via->dot1qTagToVlanKey; }) words = describe(lfib, key);
      words = text(*via, words);
    });
    return words;
  }
  std::string of(const LfibStatus& lfib, const LfibViaSetKey& key) const {
    const auto viaSet = lfib.viaSetFind(key);
    if (!viaSet) return "MISSING";
    Words words;
    for (const LfibViaKey& via : viaSet->viaKey()) words.insert("via " + of(lfib, via));
    for (const LfibViaKey& via : viaSet->backupViaKey()) words.insert("backup " + of(lfib, via));
    return text(key.source, ' ', key.viaSetType, joined(words));
  }
  std::string of(const LfibStatus& lfib, LfibRoute route) const {
    // The key is taken out of this copy of the route, so the route prints without it and the via
    // set's text stands in its place.
    const std::string vias = of(lfib, std::exchange(route.viaSetKey, {}));
    return text(route, route.routeKey.label.isOnWire() ? " " : " UNCARRIABLE ", vias);
  }

 private:
  // Blanks name if it stands for a repair tunnel and returns the tunnel's text instead; otherwise
  // leaves it alone and returns nothing. Callers print name afterwards, so this has to come first.
  std::string takeTunnel(auto& name) const {
    const TunnelId id = repairTunnel(name);
    if (!id) return "";
    name = {};
    return repairs_.contains(id) ? repairs_.at(id) : " MISSING";
  }
  static std::string verdict(const auto& stack) {
    return std::ranges::all_of(stack, &Zonet::MplsLabel::isOnWire) ? "" : " UNCARRIABLE";
  }

  std::map<TunnelId, std::string> repairs_;
};

// Repair tunnels show where they are named: a FEC that has lost its route may keep one.
Words tunnelsOf(const Router& router, const Speller& spell) {
  Words lines;
  for (const char* name : kIgpTunnelTables)
    for (auto tunnel : tunnelsIn<IgpTunnelTable>(router, name)) {
      const std::string vias = spell.ofAll(std::exchange(tunnel.via, {}));
      const TunnelId id = std::exchange(tunnel.tunnelId, {});
      // Subtracting the index leaves the rest of the id, so index 5 and index 9 of one tunnel type
      // print alike.
      lines.insert(text(name, " tunnel ", TunnelId{id.value - id.index()}, tunnel, vias));
    }
  for (const auto& tunnel : tunnelsIn<StaticTunnelTable>(router, "static"))
    lines.insert(text("static tunnel ", tunnel.name, " to ", tunnel.tep, spell.ofAll(tunnel.via), " backup",
                      spell.ofAll(tunnel.backupVia)));
  return lines;
}

// Via sets and vias get lines of their own besides those within routes, so one that no route uses
// shows up too.
Words entriesOf(const LfibStatus& lfib, const Speller& spell) {
  Words lines;
  const auto add = [&](const auto&... what) { lines.insert(text(lfib.name(), ' ', what...)); };
  for (const LfibRoute& route : lfib.lfibRoute()) add("route ", spell.of(lfib, route));
  for (const LfibViaSet& viaSet : lfib.viaSet()) add("via set ", spell.of(lfib, viaSet.key()));
  LfibStatus::viaTables([&]<class Table>() {
    for (const auto& via : Table::of(lfib)) add("via ", spell.of(lfib, via.key()));
  });
  for (const auto& entry : lfib.dot1qTagToVlanColl()) add("tags ", entry.kivKey());
  return lines;
}

Words statusOf(const Router& router, const Speller& spell) {
  Words lines;
  const auto status = router.central<Api::Status>("mpls/status");
  for (const auto& source : status->extraForwardingInfo())
    for (const auto& info : source.fecForwardingInfo())
      lines.insert(text(source.source(), " entropy label for ", info.fec(), ' ', info.downstreamElc()));
  for (const auto& [fec, sources] : status->dsMappingSourceColl()->dsMappingSource())
    for (const Source source : sources) lines.insert(text(source, " has a downstream label for ", fec));
  for (const auto& [name, lfib] : {std::pair{"decap", router.decap}, {"system", router.transit}}) {
    const auto reports = router.shared<LfibHwStatus>(text("mpls/", name, "LfibHwStatus"));
    for (const auto& info : reports->unprogrammedRoute()) lines.insert(text(name, " status ", info));
    for (const auto& info : reports->viaSet())
      lines.insert(text(name, " status ", info.isProgrammed(), ' ', spell.of(*lfib, info.key())));
    for (const auto& info : reports->mcastVia())
      lines.insert(text(name, " status ", info.isProgrammed(), " of a copy of ", info.key().viaKey.source));
  }
  return lines;
}

Words routingInfoOf(const Router& router) {
  const auto info = router.central<RoutingInfo>("routing/mpls/routingInfo/status");
  Words lines{text("MPLS ", info->mplsRouting(), ", look-ups ", info->mplsLookupLabelCount(), ' ',
                   info->mplsLookupFallbackIp(), ", pop of entropy labels ", info->entropyLabelPop()),
              text("PHP ", info->labelPhpTtlMode(), ' ', info->labelPhpDscpMode(), ", termination ",
                   info->labelTerminationTtlMode(), ' ', info->labelTerminationDscpMode()),
              text("encapsulation ", info->labelEncapsulationModeVersion(), ": ", info->labelEncapsulationTtlMode(),
                   ' ', info->labelEncapsulationTtlValue(), ' ', info->labelEncapsulationExpMode(), ' ',
                   info->labelEncapsulationExpValue())};
  for (const Zonet::IntfId intf : info->mplsRoutingDisabledIntf()) lines.insert(text("no MPLS on ", intf));
  return lines;
}

// Splits at the last slash: "te/cspf" deletes "cspf" from the directory "te". The path needs a
// slash, and if the directory doesn't exist nothing happens.
void remove(const Kiv::EntityManager& store, const std::string& path) {
  const size_t slash = path.rfind('/');
  if (const auto dir = store.entity<Kiv::Dir>(path.substr(0, slash))) dir->deleteEntity(path.substr(slash + 1));
}

}  // namespace

Words snapshot(const Router& router) {
  const Speller spell(router);
  Words lines = tunnelsOf(router, spell);
  for (const auto& lfib : outputsOf(router)) lines.merge(entriesOf(*lfib, spell));
  lines.merge(statusOf(router, spell));
  lines.merge(routingInfoOf(router));
  for (const auto show : {srBindings, requests, protectedSegments, labelSources}) lines.merge(show(router));
  for (std::string line : cspfRequests(router)) {
    // Cuts from the word to the next "o" or colon, which takes the number along: "request 12: up"
    // becomes ": up". Without either, the rest of the line goes.
    for (const char* number : {"request ", "sequence "})
      if (const size_t at = line.find(number); at != line.npos) line.erase(at, line.find_first_of("o:", at) - at);
    lines.insert(line);
  }
  return lines;
}

Lines flaws(const Router& router) {
  const Speller spell(router);
  const auto isGiven = [](Source source) {
    return source == Source::debug ||
           std::ranges::any_of(kLfibProducers, [=](auto& producer) { return producer.second == source; });
  };
  // Tunnels are checked whatever their source; of the LFIBs just the routes, whose text includes
  // their via sets and vias.
  Words lines = tunnelsOf(router, spell);
  for (const auto& lfib : outputsOf(router))
    for (const LfibRoute& route : lfib->lfibRoute())
      if (!isGiven(route.source)) lines.insert(spell.of(*lfib, route));
  Lines found;
  for (const std::string& line : lines)
    if (line.find("MISSING") != line.npos || line.find("UNCARRIABLE") != line.npos) found.insert(line);
  return found;
}

void forgetAgent(const Router& router) {
  // From the top down: routes go before the via sets that they name, and those before their vias.
  // The LFIBs are emptied and not deleted, so pointers to them stay good.
  for (const auto& lfib : outputsOf(router)) {
    lfib->lfibRouteDelAll();
    lfib->viaSetDelAll();
    lfib->dot1qTagToVlanCollDelAll();
    LfibStatus::viaTables([&]<class Table>() {
      for (const auto& via : Table::of(*lfib)) Table::del(*lfib, via.key());
    });
  }
  for (const char* path : {"tunnel/tunnelTable", "te/cspf", "segmentrouting/protectedSegments",
                           "mpls/decapLfibHwStatus", "mpls/systemLfibHwStatus", "mpls/labelBindingTables/isisV4",
                           "mpls/labelBindingTables/isisV6", "mpls/labelBindingTables/ospf"})
    remove(*router.host.sharedMemory(), path);
  for (const char* path : {"mpls/status", "routing/mpls/routingInfo", "te/cspf", "l3/nexthop-resolver/config",
                           "l3/ldp-over-rsvp-resolver/config"})
    remove(*router.host.corestore(), path);
  for (const char* path : {"agent/startupStatus", "stageAgentStatus/switchover"})
    remove(*router.host.corestore(), Cell::path(path, 0));
}

}  // namespace Testbed
