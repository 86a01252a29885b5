/*
 * Drives the agent through random changes, restarts and pauses, and compares its outputs, status
 * and driver mappings with results worked out afresh from the inputs. World makes the changes,
 * Expected and ExpectedInDriver derive what should follow, and Judge watches each removal as it
 * happens and checks the rest when the world is idle. Time limits count from the agent's last
 * start, so step() must tell the judge of a restart before the agent runs again. After the random
 * steps of a seed, settle() brings everything to rest for a last check.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "testbed/LfibProducer.h"
#include "testbed/Seeds.h"
#include "testbed/random/RandomDecap.h"

// The running agent among sources that move their labels between the outputs, and a hardware that reports late, in
// part or never. It is judged by rules that are computed here from what the others have published.
namespace {

using namespace Mpls;
using enum LfibViaType;
using Kiv::Ptr;
using LFib::Source;
using Testbed::Driver;
using Testbed::Lines;
using Testbed::text;

// Ranges this small make the sources meet on the same labels, and via sets share their vias and
// dot1q entries.
constexpr uint32_t kLabels = 14, kVias = 2, kDot1qKeys = 2, kTags = 3;

bool isMulticast(const LfibViaSetKey& key) { return key.viaSetType == LfibViaSetType::multicast; }
bool looksUp(const LfibViaKey& via) { return via.viaType == ipLookup || via.viaType == multicastIpLookup; }

std::vector<LfibViaKey> viasOf(const LfibStatus& lfib, const LfibViaSetKey& key) {
  const LfibViaSet viaSet = lfib.viaSet(key);
  return {viaSet.viaKey().begin(), viaSet.viaKey().end()};
}
// Vias of other types end up in the flood table too. Callers count on getting a key from there
// that tests false and finds no entry.
LfibDot1qTagToVlanKey dot1qOf(const LfibStatus& lfib, const LfibViaKey& via) {
  return via.viaType == evpnVlanAware ? lfib.evpnVlanAwareVia(via).dot1qTagToVlanKey
                                      : lfib.evpnVlanAwareFloodVia(via).dot1qTagToVlanKey;
}

// The entries of an LFIB by name. The tags of a dot1q entry are entries of their own, named as it is up to the comma.
using Entries = std::map<std::string, std::string>;
std::string nameOf(const RouteKey& key) { return text("route ", key); }
std::string nameOf(const LfibViaSetKey& key) { return text("via set ", key); }
std::string nameOf(const LfibViaKey& key) { return text("via ", key); }
std::string nameOf(const LfibDot1qTagToVlanKey& key) { return text("dot1q ", key.value); }

void add(Entries& entries, const LfibRoute& route) { entries[nameOf(route.key())] = text(route.viaSetKey); }
void add(Entries& entries, const LfibViaSet& viaSet) {
  // A via set without vias still gets an entry, with an empty text, so it differs from one that is
  // missing.
  std::string& vias = entries[nameOf(viaSet.key())] = "";
  for (const LfibViaKey& via : viaSet.viaKey()) vias += text(via, ';');
}
void add(Entries& entries, const LfibDot1qTagToVlan& entry) {
  // Tag 3 of key 20 becomes "dot1q 20, tag 3", and checkOutputs() cuts this back to "dot1q 20" to
  // look it up among the held names. An entry without tags leaves no trace here.
  for (const auto& [tag, vlan] : entry.dot1qTagToVlanId())
    entries[text(nameOf(entry.kivKey()), ", tag ", tag)] = text(vlan);
}
// Takes the vias of every type. For routes, via sets and dot1q entries the overloads above win,
// because a function that is no template is preferred on an equal match.
void add(Entries& entries, const auto& via) { entries[nameOf(via.key())] = text(via); }

Entries entriesOf(const LfibStatus& lfib) {
  Entries entries;
  for (const auto& route : lfib.lfibRoute()) add(entries, route);
  for (const auto& viaSet : lfib.viaSet()) add(entries, viaSet);
  for (const auto& entry : lfib.dot1qTagToVlanColl()) add(entries, entry);
  LfibStatus::viaTables([&]<class Table>() { Table::forEach(lfib, [&](const auto& via) { add(entries, via); }); });
  std::erase_if(entries, [](const auto& entry) { return entry.first.find("bgpLu") != std::string::npos; });  // reserved
  return entries;
}

// The router and all around it.
struct World : Testbed::Router, Testbed::Dice {
  explicit World(std::mt19937& numbers) : Dice{numbers} {}

  void changeLfib() {
    const Testbed::LfibProducer& producer = producers[below(4) == 0];
    const bool remove = below(5) == 0;
    // Keeps the keys of the sources apart: a source with the number 3 would use 30 and 31.
    const uint32_t dot1qKey = 10 * static_cast<uint32_t>(producer.source) + below(kDot1qKeys);
    const LfibViaSetKey viaSet{1 + below(viaSets), producer.source, static_cast<LfibViaSetType>(below(3) > 0)};
    switch (below(6)) {
      case 0:
      case 1:
        if (remove) return void(producer.lfib->lfibRouteDel({1 + below(kLabels)}));
        // A source publishes a route only to a via set that it has. The removal of via sets below
        // keeps the same rule from the other side.
        if (!producer.lfib->viaSetHas(viaSet)) return;
        // Once in six times 28 routes are drawn for one via set. Labels repeat among them, so
        // about 12 of the 14 labels end up there, enough for the crowded via sets that Met counts.
        for (uint32_t routes = below(6) ? 1 : 2 * kLabels; routes; --routes)
          producer.routeIs(1 + below(kLabels), viaSet);
        return;
      case 2:
      case 3:
        if (!remove) return void(producer.viaSetIs(viaSet.id, someVias(producer.source), viaSet.viaSetType));
        // A via set that a route still uses stays.
        for (const LfibRoute& route : producer.lfib->lfibRoute())
          if (route.viaSetKey == viaSet) return;
        return void(producer.lfib->viaSetDel(viaSet));
      case 4:
        // Vias come and go whether or not a via set names them, so a route can be there long
        // before its vias.
        for (const LfibViaKey& via : someVias(producer.source)) remove ? producer.viaDel(via) : viaIs(producer, via);
        return;
      default:
        if (!remove) return producer.tagIs(dot1qKey, 1 + below(kTags), below(4));
        if (below(2)) return void(producer.lfib->dot1qTagToVlanCollDel({dot1qKey}));
        producer.lfib->dot1qTagToVlanCollIs({dot1qKey})->dot1qTagToVlanIdDel(1 + below(kTags));
    }
  }
  std::vector<LfibViaKey> someVias(Source source) {
    // One row is drawn for a via set, and rows that appear twice are drawn twice as often. The mix
    // of vlan and mpls belongs in no output, and the last row gives a via set without vias. A row
    // with the same type twice may yield the same via twice.
    static const std::vector<std::vector<LfibViaType>> mixes{{multicastIpLookup},
                                                             {multicastIpLookup},
                                                             {multicastIpLookup, mpls},
                                                             {multicastIpLookup, mpls},
                                                             {mpls},
                                                             {ipLookup},
                                                             {ipLookup, ipLookup},
                                                             {ipLookup, mpls},
                                                             {vlan},
                                                             {evpnVlanFlood},
                                                             {evpnVlanAware},
                                                             {evpnVlanAware},
                                                             {evpnVlanAwareFlood},
                                                             {pw},
                                                             {vlan, mpls},
                                                             {}};
    std::vector<LfibViaKey> vias;
    for (const LfibViaType type : any(mixes)) vias.push_back({source, type, 1 + below(kVias)});
    return vias;
  }
  // One function serves all via types: the requires checks are settled at compile time for each
  // table, and only the fields that its entries have are filled in.
  void viaIs(const Testbed::LfibProducer& producer, const LfibViaKey& key) {
    LfibStatus::viaTable(key.viaType, [&]<class Table>() {
      typename Table::Before via{key};
      if constexpr (requires { via.vrfName; }) via.vrfName = others.kVrfs[below(2)];
      if constexpr (requires { via.payloadType; }) via.payloadType = static_cast<PayloadType>(below(6));
      if constexpr (requires { via.vlanId; }) via.vlanId = 50 + below(2), via.flags = below(4);
      if constexpr (requires { via.dot1qTagToVlanKey; })
        via.dot1qTagToVlanKey = {10 * static_cast<uint32_t>(producer.source) + below(kDot1qKeys)};
      Table::is(*producer.lfib, via);
    });
  }

  const uint32_t viaSets = 1 + below(3);
  // In one world out of five the hardware is left alone by change(), so it reports only when
  // settle() makes it.
  const bool hardwareReports = below(5);
  // Must stand before the references below, which point into it, and after the dice that it draws
  // from, which are a base class.
  Testbed::RandomDecap others{*this, random};
  const Testbed::Hardware& hardware = others.hardware;
  const Testbed::Vrfs& vrfs = others.vrfs;
  // The order matters. Expected merges the second after the first, so the second wins a label that
  // both have, and it picks a source's producer with the index source != Source::mldp.
  const Testbed::LfibProducer producers[2] = {{*this, "mldp", Source::mldp}, {*this, "bgpL2Evpn", Source::bgpL2Evpn}};
  const Ptr<LfibHwStatus> decapStatus = shared<LfibHwStatus>("mpls/decapLfibHwStatus");
  const Ptr<LfibHwStatus> systemStatus = shared<LfibHwStatus>("mpls/systemLfibHwStatus");
  const std::vector<Ptr<LfibStatus>> outputs{decap, transit, pseudowire, segmentFilter};
};

// What follows from what the others say at one moment.
struct Expected {
  explicit Expected(const World& itsWorld) : world(itsWorld) {
    for (const auto& producer : world.producers) {  // the lowest source last
      for (const auto& route : producer.lfib->lfibRoute()) merged->lfibRouteIs(route);
      for (const auto& viaSet : producer.lfib->viaSet()) merged->viaSetIs(viaSet);
    }
    std::map<Zonet::MplsLabel, std::vector<L3::VrfName>> claims;
    for (const auto& [name, input] : world.vrfs.producers->entityPtr())
      for (const auto& entry : Lumo::cast<VrfLabelConfigInput>(input)->vrfLabel())
        claims[entry.label].push_back(entry.vrfName);
    // The CLI replaces all other claims to a label. If red and blue both claim label 5, it gets no
    // VRF route, but if the CLI gives it to green, green has it alone.
    for (const auto& entry : world.vrfs.cli->vrfLabel()) claims[entry.label] = {entry.vrfName};
    for (const auto& [label, names] : claims) {
      // Claims are counted, not names: two inputs that give a label to the same VRF also exclude
      // each other. What a producer has published for the label then stays in force.
      if (names.size() > 1) continue;
      LfibViaSet viaSet({label.value(), Source::vrfLabel});
      viaSet.viaKeyIs(0, {Source::vrfLabel, ipLookup, label.value()});
      // Comes after the producers' routes and so replaces theirs for the same label.
      merged->lfibRouteIs({.routeKey = {label}, .viaSetKey = viaSet.key()});
      merged->viaSetIs(viaSet);
      merged->ipLookupViaIs({viaSet.viaKey()[0], names[0], PayloadType::automatic});
    }
  }

  // Null means that the via set belongs nowhere: MPLS routing is off, the set is missing, or it
  // mixes vlan with mpls. One mpls via is enough for transit, even beside a lookup. The segment
  // filter is never the answer, so nothing of these sources is wanted there.
  Ptr<LfibStatus> outputOf(const LfibViaSetKey& key) const {
    if (!world.config->mplsRouting() || !merged->viaSetHas(key)) return nullptr;
    std::set<LfibViaType> types;
    for (const LfibViaKey& via : viasOf(*merged, key)) types.insert(via.viaType);
    if (types.contains(vlan) && types.contains(mpls)) return nullptr;
    if (types.empty() || types.contains(mpls)) return world.transit;
    return types.contains(pw) ? world.pseudowire : world.decap;
  }

  Entries wantedIn(const Ptr<LfibStatus>& output) const {
    Entries entries;
    for (const auto& route : merged->lfibRoute())
      if (outputOf(route.viaSetKey) == output) add(entries, route);
    for (const auto& viaSet : merged->viaSet()) {
      // outputOf() sends routes with an empty via set to transit, but the set itself is wanted in
      // no output. A set with vias is wanted even if no route uses it.
      if (outputOf(viaSet.key()) != output || !viaSet.viaKeys()) continue;
      add(entries, viaSet);
      const Source source = viaSet.key().source;
      // The merged LFIB has vias for VRF labels only, so all others are read from the producer
      // that owns the set. A via that has not been published yet is simply not wanted.
      const LfibStatus& lfib = source == Source::vrfLabel ? *merged : *world.producers[source != Source::mldp].lfib;
      for (const LfibViaKey& key : viaSet.viaKey()) {
        LfibStatus::viaTable(key.viaType, [&]<class Table>() {
          if (const auto via = Table::find(lfib, key)) add(entries, *via);
        });
        if (const auto entry = lfib.dot1qTagToVlanColl(dot1qOf(lfib, key))) add(entries, *entry);
      }
    }
    return entries;
  }

  // A multicast route that is not yet programmed where it belongs.
  bool waits(const LfibRoute& route) const {
    const auto output = outputOf(route.viaSetKey);
    const auto vias = viasOf(*merged, route.viaSetKey);
    // Only transit and lookups in the decapsulation LFIB have a status to wait for. Any other
    // route never waits, and so holds nothing.
    const bool reportable = output == world.transit || (output == world.decap && std::ranges::any_of(vias, looksUp));
    if (!isMulticast(route.viaSetKey) || !reportable) return false;
    const LfibHwStatus& status = output == world.decap ? *world.decapStatus : *world.hardware.status;
    // The route alone is not enough: each of its lookup vias must be reported as programmed too,
    // under this via set.
    return !status.programmed(route.key()) || std::ranges::any_of(vias, [&](const LfibViaKey& via) {
      return looksUp(via) && !status.programmed(MulticastLfibViaInfoKey{route.viaSetKey, via});
    });
  }

  // The waiting routes, and all that their copies in the decapsulation and the transit LFIB lead to.
  Lines held() const {
    Lines names;
    const std::array copies{world.decap, world.transit};
    for (const auto& route : merged->lfibRoute()) {
      if (!waits(route)) continue;
      names.insert(nameOf(route.key()));
      for (const auto& withRoute : copies) {
        const LfibViaSetKey viaSet = withRoute->lfibRoute(route.key()).viaSetKey;
        names.insert(nameOf(viaSet));
        // While a route moves, its parts may be spread over both LFIBs: the route of one copy can
        // name a via set that stands in the other, and the same goes for vias and dot1q keys.
        // Hence every combination is followed.
        for (const auto& withViaSet : copies)
          for (const LfibViaKey& via : viasOf(*withViaSet, viaSet)) {
            names.insert(nameOf(via));
            for (const auto& withVia : copies) names.insert(nameOf(dot1qOf(*withVia, via)));
          }
      }
    }
    return names;
  }

  // The entry that the system status has for a key. counts(status): the entry of that status is looked at.
  template <class Table>
  void checkSystemStatus(auto counts) const {
    const std::array<const LfibHwStatus*, 2> inputs{world.hardware.status.get(), world.decapStatus.get()};
    std::map<typename Table::Key, typename Table::Before> expected, found;
    // The first entry for a key stays, since emplace() does not overwrite. Programmed entries go
    // before others, and the hardware goes before the decapsulation status. If the hardware says
    // no and the decapsulation status says yes, the latter's entry is expected.
    for (const bool programmed : {true, false})
      for (const LfibHwStatus* input : inputs)
        for (const auto& info : Table::of(*input))
          if (info.isProgrammed() == programmed && counts(*input, info.key())) expected.emplace(info.key(), info);
    for (const auto& info : Table::of(*world.systemStatus)) found[info.key()] = info;
    EXPECT_EQ(found, expected);
  }
  void checkSystemStatus() const {
    // A via set counts in a status only if that same status has one of its routes programmed. A
    // route that is programmed in the other status does not help.
    const auto hasProgrammedRoute = [&](const LfibHwStatus& status, const LfibViaSetKey& viaSet) {
      for (const auto& route : merged->lfibRoute())
        if (route.viaSetKey == viaSet && status.programmed(route.key())) return true;
      return false;
    };
    checkSystemStatus<LfibHwStatus::unprogrammedRouteAttr>([](auto&, auto&) { return true; });
    checkSystemStatus<LfibHwStatus::viaSetAttr>(hasProgrammedRoute);
    checkSystemStatus<LfibHwStatus::mcastViaAttr>([&](const LfibHwStatus& status, const MulticastLfibViaInfoKey& key) {
      return std::ranges::count(viasOf(*merged, key.viaSetKey), key.viaKey) &&
             hasProgrammedRoute(status, key.viaSetKey);
    });
  }

  const World& world;
  const Ptr<LfibStatus> merged = Lumo::make<LfibStatus>();  // with the vias of the VRF labels only
};

// The mappings that the driver may have for each label, and those that it must have for each label and tag.
struct ExpectedInDriver {
  explicit ExpectedInDriver(const World& itsWorld) : world(itsWorld) {
    // Labels 0 and 2 are the explicit null labels of MPLS for IPv4 and IPv6. They need no route:
    // they end in the default VRF as soon as routing is on for their family.
    if (world.others.routing[0]->routing()) addLookup(0, L3::DEFAULT_NS, PayloadType::ipv4_);
    if (world.others.routing[1]->routing()) addLookup(2, L3::DEFAULT_NS, PayloadType::ipv6_);
    const LfibStatus& lfib = *world.decap;
    for (const auto& route : lfib.lfibRoute()) {
      const uint32_t label = route.routeKey.label.value();
      for (const LfibViaKey& key : viasOf(lfib, route.viaSetKey)) {
        if (const auto via = lfib.ipLookupViaFind(key)) addLookup(label, via->vrfName, via->payloadType);
        if (const auto via = lfib.vlanViaFind(key)) addVlan(label, via->vlanId, via->flags & 1, false);
        if (const auto via = lfib.evpnVlanFloodViaFind(key)) addVlan(label, via->vlanId, via->flags & 1, false);
        // A label with a dot1q key gets a mapping with VLAN 0 that says to go by the tag, even
        // while the key has no entry. The VLANs themselves are expected for each label and tag,
        // except where the VLAN is 0.
        if (dot1qOf(lfib, key)) addVlan(label, 0, false, true);
        if (const auto entry = lfib.dot1qTagToVlanColl(dot1qOf(lfib, key)))
          for (const auto& [tag, vlanId] : entry->dot1qTagToVlanId())
            if (vlanId) vlans[{label, tag}] = vlanId;
      }
    }
  }
  void addLookup(uint32_t label, const L3::VrfName& vrf, PayloadType payload) {
    const auto status = world.vrfs.vlans->vrfStatus(vrf);
    const auto vlanFor = [&](PayloadType type, Routing::Fwd0RoutingEthType ethType) -> uint32_t {
      return status && (payload == type || payload == PayloadType::automatic) ? status->vlanId(ethType) : 0;
    };
    const uint32_t ipv4 = vlanFor(PayloadType::ipv4_, Routing::Fwd0RoutingEthType::ipv4);
    const uint32_t ipv6 = vlanFor(PayloadType::ipv6_, Routing::Fwd0RoutingEthType::ipv6);
    // No mapping is expected without a VLAN, be it that the VRF has no status or that the payload
    // is not IP.
    if (ipv4 || ipv6) labels[label].insert({.vlanIpv4 = ipv4, .vlanIpv6 = ipv6, .strip = true});
  }
  void addVlan(uint32_t label, uint32_t vlanId, bool cw, bool byTag) {
    labels[label].insert({vlanId, vlanId, cw, false, byTag, true, true});
  }

  const World& world;
  std::map<uint32_t, std::set<Driver::Mapping>> labels;
  decltype(Driver::vlans) vlans;
};

// How often the cases were met that the rules are about.
struct Met {
  // A rule that is never put to use would pass unnoticed, so the test demands more than 20 of each
  // over the usual seeds.
  size_t heldEntries = 0, programmedInDecap = 0, crowdedViaSets = 0, mappings = 0, tags = 0, stale = 0;
};

// Sees every change of the outputs as it happens.
class Judge final : public Kiv::StateMachine {
 public:
  Judge(World& world, Met& met) : world_(world), met_(met) {
    for (const auto& output : world.outputs) {
      const auto follow = [&]<class Table>() {
        // The callback outlives this loop, so it holds its own copy of the output pointer. It gets
        // a key only and reads the output to see whether the entry has gone.
        watch<Table>(output, [=, this](const auto& key) {
          if (!Table::read(*output, key)) checkNotHeld(nameOf(key));
          if (output == world_.decap) findTriples();
        });
      };
      follow.template operator()<LfibStatus::lfibRouteAttr>();
      follow.template operator()<LfibStatus::viaSetAttr>();
      LfibStatus::viaTables(follow);
      watch<LfibStatus::dot1qTagToVlanCollAttr, LfibDot1qTagToVlan::dot1qTagToVlanIdAttr>(
          output, [=, this](const LfibDot1qTagToVlanKey& key, uint16_t tag) {
            if (!output->dot1qTagToVlanColl(key)->dot1qTagToVlanIdHas(tag)) checkNotHeld(nameOf(key));
          });
      watch<LfibStatus::dot1qTagToVlanCollAttr>(output, [=, this](const LfibDot1qTagToVlanKey& key) {
        if (!output->dot1qTagToVlanCollHas(key)) checkNotHeld(nameOf(key));
      });
    }
  }

  // To be called while the agent is down. All waiting times begin anew, and what the decapsulation
  // status holds at this moment is the most that it may show until the new agent has filled it.
  void agentRestarts() {
    restarted_ = true;
    start_ = driverStart_ = world_.now();
    for (auto& [triple, since] : completeSince_) since = start_;
    leftInStatus_ = programmedInDecap();
  }
  void driverAsks() { driverStart_ = world_.now(); }

  void checkIdle() {
    const Expected expected(world_);
    if (world_.now() >= start_ + 5) checkOutputs(expected);
    checkDecapStatus();
    expected.checkSystemStatus();
    if (world_.hardware.capability->mplsDmaLabelToVlanMappingRequired()) checkDriver();
    std::map<LfibViaSetKey, size_t> routes;
    // Counts a via set once, when its ninth route comes up: twelve routes on one set add 1, eight
    // add nothing.
    for (const auto& route : expected.merged->lfibRoute()) met_.crowdedViaSets += ++routes[route.viaSetKey] == 9;
  }

 private:
  void handleInitialized() override {}

  // Nothing leaves an output that a waiting route may still use.
  void checkNotHeld(const std::string& name) {
    // Worked out anew for each removal, as the inputs and the hardware's reports may have changed
    // since the last one.
    EXPECT_FALSE(Expected(world_).held().contains(name)) << name << " has left an output";
  }

  // An output has what belongs there, and else only what is held.
  void checkOutputs(const Expected& expected) {
    const Lines held = expected.held();
    for (const auto& output : world_.outputs) {
      const Entries wanted = expected.wantedIn(output);
      Entries found = entriesOf(*output);
      // Only surplus entries are forgiven, and only if they are held. An entry that is wanted
      // stays in the comparison, so an outdated value for it still fails.
      met_.heldEntries += std::erase_if(found, [&](const auto& entry) {
        return !wanted.contains(entry.first) && held.contains(entry.first.substr(0, entry.first.find(',')));
      });
      EXPECT_EQ(found, wanted);
    }
  }

  void findTriples() {
    decltype(completeSince_) now;
    const LfibStatus& lfib = *world_.decap;
    for (const auto& route : lfib.lfibRoute())
      for (const LfibViaKey& via : viasOf(lfib, route.viaSetKey))
        if (isMulticast(route.viaSetKey) && (lfib.ipLookupViaHas(via) || lfib.multicastIpLookupViaHas(via))) {
          const std::tuple triple(route.key(), route.viaSetKey, via);
          // emplace() keeps the time of a triple that is already known. One that was complete at
          // 10, broke at 11 and came back at 12 counts from 12, because the assignment below drops
          // whatever is not complete now.
          now[triple] = completeSince_.emplace(triple, world_.now()).first->second;
        }
    completeSince_ = std::move(now);
  }
  Lines programmedInDecap() const {
    Lines lines;
    for (const auto& info : world_.decapStatus->unprogrammedRoute()) lines.insert(text(info));
    for (const auto& info : world_.decapStatus->mcastVia()) lines.insert(text(info));
    return lines;
  }
  void checkDecapStatus() {
    Lines expected;
    for (const auto& [triple, since] : completeSince_) {
      const auto& [route, viaSet, via] = triple;
      // Route, via set and via must have stood together in the decapsulation LFIB for two seconds
      // before the status may call them programmed, and by then it must.
      if (world_.now() >= since + 2)
        expected.insert({text(RouteInfo{route}), text(MulticastLfibViaInfo{{viaSet, via}, true})});
    }
    met_.programmedInDecap += expected.size();
    if (world_.now() >= start_ + 2)
      EXPECT_EQ(programmedInDecap(), expected);
    else
      EXPECT_THAT(programmedInDecap(), testing::IsSubsetOf(leftInStatus_));
  }

  // Until the sweep, the driver may have more.
  void checkDriver() {
    driver_.replay(world_);
    const ExpectedInDriver expected(world_);
    // A copy, so that forgiving stale entries does not change what is known of the driver.
    Driver found = driver_;
    // After a restart the driver may still have labels and tags from before, until the sweep.
    // Wrong mappings for expected labels are not forgiven even then.
    if (world_.now() < driverStart_ + 60 && restarted_) {
      met_.stale +=
          std::erase_if(found.labels, [&](const auto& entry) { return !expected.labels.contains(entry.first); });
      std::erase_if(found.vlans, [&](const auto& entry) { return !expected.vlans.contains(entry.first); });
    }
    // The sizes must be compared first, as the lookup by label below adds an empty mapping for any
    // label that the driver lacks. Where several mappings are possible for a label, any one of
    // them will do.
    EXPECT_EQ(found.labels.size(), expected.labels.size());
    for (const auto& [label, mappings] : expected.labels)
      EXPECT_THAT(mappings, testing::Contains(found.labels[label])) << "label " << label;
    EXPECT_EQ(found.vlans, expected.vlans);
    met_.mappings += expected.labels.size();
    met_.tags += expected.vlans.size();
  }

  World& world_;
  Met& met_;
  Kiv::Seconds start_ = 0, driverStart_ = 0;
  std::map<std::tuple<RouteKey, LfibViaSetKey, LfibViaKey>, Kiv::Seconds> completeSince_;
  Lines leftInStatus_;
  bool restarted_ = false;
  Driver driver_;
};

void change(World& world) {
  const uint32_t what = world.below(10);
  if (what < 6) return world.changeLfib();
  if (what < 8) return world.others.changeVrfs();
  if (world.hardwareReports) world.others.changeHardware();
}

void step(World& world, Judge& judge) {
  switch (const uint32_t what = world.below(120); what) {
    case 0:
    case 1:
      // Up to nine changes happen while the agent is down, so it starts on inputs that differ from
      // the state it left.
      what ? world.crash() : world.stop();
      for (uint32_t changes = world.below(10); changes; --changes) change(world);
      judge.agentRestarts();
      return world.start();
    case 2:
      world.idle();
      // Turns routing on whenever it is off, and off one time in four when it is on.
      world.config->mplsRoutingIs(!world.config->mplsRouting() || world.below(4));
      return world.idle();
    case 3:
      // The time until the sweep starts over only if the driver was not in use before.
      if (!world.hardware.capability->mplsDmaLabelToVlanMappingRequired()) judge.driverAsks();
      return world.hardware.capability->mplsDmaLabelToVlanMappingRequiredIs(true);
    case 4:
      // Long enough to pass the sweep, so this check of the driver forgives nothing.
      world.runFor(60);
      return judge.checkIdle();
    default:
      change(world);
      for (uint32_t turns = world.below(6); turns; --turns) world.runNext();
      // Four times in five the next change comes while the agent may still be busy. Otherwise it
      // gets 0 to 2.5 seconds, which falls on both sides of the two-second delay of the
      // decapsulation status.
      if (world.below(5)) return;
      world.runFor(0.5 * world.below(6));
      judge.checkIdle();
  }
}

// All vias come, and the hardware reports everything: then no route waits.
void settle(World& world, Judge& judge) {
  for (const auto& producer : world.producers)
    for (const auto& viaSet : producer.lfib->viaSet())
      for (const LfibViaKey& via : viaSet.viaKey()) world.viaIs(producer, via);
  world.idle();
  world.hardware.report();
  // The time that the decapsulation status needs for lookups that have just become complete. Any
  // shorter, and their routes would still wait.
  world.runFor(2);
  EXPECT_EQ(Expected(world).held(), Lines());
  world.runFor(60);
  judge.checkIdle();
}

TEST(DecapRandomTest, OutputsStatusAndDriverKeepTheRules) {
  Met met;
  Testbed::forEachSeed(15, [&](std::mt19937& random) {
    // Stands before the world so that it is destroyed after it and covers its whole life.
    const Lumo::ReportedLines conflicts;
    World world(random);
    const auto judge = Kiv::machine<Judge>(world, met);
    world.host.scheduler()->sliceIs(1 + world.below(5));
    world.config->mplsRoutingIs(true);
    world.hardware.capability->mplsDmaLabelToVlanMappingRequiredIs(world.below(4));
    world.start();
    // Ends at the first failure, since later steps would only add failures that follow from it.
    for (int i = 0; i < 400 && !testing::Test::HasFailure(); ++i) step(world, *judge);
    if (!testing::Test::HasFailure()) settle(world, *judge);
  });
  // Other seeds may meet some cases too rarely, so the counts are demanded of the usual ones only.
  if (!Testbed::usualSeeds()) return;
  EXPECT_THAT(
      (std::array{met.heldEntries, met.programmedInDecap, met.crowdedViaSets, met.mappings, met.tags, met.stale}),
      testing::Each(testing::Gt(20u)));
}

}  // namespace
