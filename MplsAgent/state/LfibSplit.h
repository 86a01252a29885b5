#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/Relation.h"
#include "platform/mpls/lfib/LfibStatus.h"

// Which output LFIBs the entries of the merged LFIB belong to. Each output is a split.
//
// All records of splits are read alike, whatever else they hold: keyHas({viaKey, split}) tells whether the via belongs
// to the split, and keyAttr of each via that enters or leaves one. The records have a member for each route, via set
// and via: too many for each to be an Entity of its own.

namespace MplsAgent {

KIV_ENUM(LfibSplitType, uint8_t, unknownLfib, decap, transit, pseudowire, evpnEthernetSegmentFilter)

inline constexpr LfibSplitType lfibSplitTypes[] = {LfibSplitType::decap, LfibSplitType::transit,
                                                   LfibSplitType::pseudowire, LfibSplitType::evpnEthernetSegmentFilter};

// An entry, and a split to which it belongs. The hash is that of the entry alone: the pairs of one entry, and those of
// its neighbours, then lie side by side in a hashed table.

struct ViaSetKeyLfibSplitPair {
  Mpls::LfibViaSetKey viaSetKey;
  LfibSplitType lfibSplit = LfibSplitType::unknownLfib;
  KIV_FIELDS(MplsAgent::ViaSetKeyLfibSplitPair, viaSetKey, lfibSplit)
  const Mpls::LfibViaSetKey& key() const { return viaSetKey; }
  size_t hash() const { return viaSetKey.hash(); }
};

struct RouteKeyLfibSplitPair {
  Mpls::RouteKey routeKey;
  LfibSplitType lfibSplit = LfibSplitType::unknownLfib;
  KIV_FIELDS(MplsAgent::RouteKeyLfibSplitPair, routeKey, lfibSplit)
  const Mpls::RouteKey& key() const { return routeKey; }
  size_t hash() const { return routeKey.label.value(); }
};

struct ViaKeyLfibSplitPair {
  Mpls::LfibViaKey viaKey;
  LfibSplitType lfibSplit = LfibSplitType::unknownLfib;
  KIV_FIELDS(MplsAgent::ViaKeyLfibSplitPair, viaKey, lfibSplit)
  const Mpls::LfibViaKey& key() const { return viaKey; }
  size_t hash() const { return viaKey.hash(); }
};

struct Dot1qVlanKeyLfibSplitPair {
  Mpls::LfibDot1qTagToVlanKey dot1qVlanKey;
  LfibSplitType lfibSplit = LfibSplitType::unknownLfib;
  KIV_FIELDS(MplsAgent::Dot1qVlanKeyLfibSplitPair, dot1qVlanKey, lfibSplit)
  const Mpls::LfibDot1qTagToVlanKey& key() const { return dot1qVlanKey; }
};

// The routes that lead to each via set, the vias of each, and the mapping of VLAN tags that a via names.
using LfibViaSetKeyRouteKeyInfoColl = Kiv::Relation<Mpls::LfibViaSetKey, Mpls::RouteKey>;
using LfibViaSetKeyViaKeyInfoColl = Kiv::Relation<Mpls::LfibViaSetKey, Mpls::LfibViaKey>;
using LfibViaKeyDot1qVlanKeyInfoColl = Kiv::Relation<Mpls::LfibViaKey, Mpls::LfibDot1qTagToVlanKey>;

// The one split of each via set.
class LfibViaSetKeyLfibSplitInfoColl final : public Kiv::Entity {
 public:
  KIV_NOTICES(ViaSetKeyLfibSplitPair, key)

  explicit LfibViaSetKeyLfibSplitInfoColl(std::string name) : name_(std::move(name)) {}

  uint32_t keys() const { return splits_.size(); }
  bool keyHas(const ViaSetKeyLfibSplitPair& pair) const {
    const Member* member = splits_.find(pair.viaSetKey);
    return member && member->value == pair.lfibSplit;
  }
  auto viaSetKey() const { return Kiv::Range<Kiv::Collection<Member>, Kiv::ShowKey>(splits_); }
  // `unknownLfib` takes the via set out of its split.
  void lfibSplitIs(const Mpls::LfibViaSetKey& viaSetKey, LfibSplitType lfibSplit);

 private:
  using Member = Kiv::MapMember<Mpls::LfibViaSetKey, LfibSplitType>;
  Kiv::Collection<Member> splits_;

  KIV_KEY(std::string, name)
};

// The splits of each route and of each via, with the via sets because of which it is there.
using LfibRouteKeyLfibSplitInfoColl = Kiv::Relation<RouteKeyLfibSplitPair, Mpls::LfibViaSetKey>;
using LfibViaKeyLfibSplitInfoColl = Kiv::Relation<ViaKeyLfibSplitPair, Mpls::LfibViaSetKey>;
// The splits of each mapping of VLAN tags, with the vias because of which it is there.
using LfibDot1qVlanKeyLfibSplitInfoColl = Kiv::Relation<Dot1qVlanKeyLfibSplitPair, Mpls::LfibViaKey>;

// Whether entries may be removed from the outputs, for each kind of entry. At first they may not, for an earlier run of
// the agent has left some that are about to be written again. LfibSplitCleanupSm sets the flags, for good.
class LfibSplitCleanup final : public Kiv::Entity {
 public:
  explicit LfibSplitCleanup(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_VALUE(bool, cleanRoutes)
  KIV_VALUE(bool, cleanViaSets)
  KIV_VALUE(bool, cleanVias)
  KIV_VALUE(bool, cleanDot1qVlan)
};

// The LFIB of each split, from which the hardware is programmed.
class LfibOutput final : public Kiv::Entity {
 public:
  // In the order of lfibSplitTypes.
  using Lfibs = std::array<Ptr<Mpls::LfibStatus>, std::size(lfibSplitTypes)>;

  LfibOutput(std::string name, Lfibs lfibs) : lfibs_(std::move(lfibs)), name_(std::move(name)) {}

  // `split` must be one of lfibSplitTypes: `unknownLfib` has no LFIB.
  const Ptr<Mpls::LfibStatus>& lfib(LfibSplitType split) const { return lfibs_[static_cast<size_t>(split) - 1]; }

 private:
  const Lfibs lfibs_;

  KIV_KEY(std::string, name)
};

}  // namespace MplsAgent
