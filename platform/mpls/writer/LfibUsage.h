#pragma once
#include "platform/kiv/Kiv.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace Mpls {

// Counts how often each key is used. Nearly every key is in the LFIB and used once. Such a key takes no memory here,
// because only the surplus over that is stored.
template <class Key>
class UseCounts {
 public:
  // The number of uses, less one if the key is in the LFIB. So add() is called with -1 when a key enters the LFIB.
  int32_t surplus(const Key& key) const {
    const auto* entry = surplus_.find(key);
    return entry ? entry->value : 0;
  }
  int32_t add(const Key& key, int32_t change) {
    auto* entry = surplus_.find(key);
    if (!entry) return surplus_.insert({key, change})->value;
    const int32_t now = entry->value += change;
    if (now == 0) surplus_.take(key);
    return now;
  }

 private:
  Kiv::Map<Key, int32_t> surplus_;
};

// Finds the key of a via or a via set by its content. Only the content's hash is stored: the caller of find() compares
// the content itself.
template <class Key>
class ContentIndex {
 public:
  void insert(size_t hash, const Key& key) { places_.insert({{static_cast<uint32_t>(hash), key}}); }
  void remove(size_t hash, const Key& key) { places_.take({static_cast<uint32_t>(hash), key}); }
  // The key with this hash for which isIt(key) is true, or the default key.
  template <class Test>
  Key find(size_t hash, Test isIt) const {
    const auto* place = places_.find(static_cast<uint32_t>(hash), [&](const auto& p) {
      return p.k.contentHash == static_cast<uint32_t>(hash) && isIt(p.k.key);
    });
    return place ? place->k.key : Key();
  }

 private:
  struct Place {
    uint32_t contentHash;
    Key key;
    bool operator==(const Place&) const = default;
    size_t hash() const { return contentHash; }
  };
  Kiv::Set<Place> places_;
};

// Knows how many routes use each via set of an LFIB and which vias are in use, and finds vias and via sets by content.
// It watches the LFIB itself, so it is right whichever writers there are, and in whatever order they write.
class LfibUsage final : public Kiv::StateMachine {
 public:
  explicit LfibUsage(const Lumo::Ptr<LfibStatus>& lfib);

  // The number of routes that point to a via set of the LFIB.
  uint32_t routes(const LfibViaSetKey& key) const { return viaSetUses_.surplus(key) + 1; }
  // Whether a via set that has routes lists a via of the LFIB.
  bool used(const LfibViaKey& key) const { return viaUses_.surplus(key) + 1 > 0; }

  // The key of a via of the LFIB that has this content and the source and type of `kind`. viaSetKey() does the same for
  // a via set, with source and type from its own key. The default key: there is none.
  template <class Table>
  LfibViaKey viaKey(const LfibViaKey& kind, const typename Table::Before& via) const {
    return vias_.find(contentHash(kind, via), [&](const LfibViaKey& key) {
      if (key.source != kind.source || key.viaType != kind.viaType) return false;
      const auto* other = Table::read(lfib_, key);
      return other && sameContent(*other, via);
    });
  }
  LfibViaSetKey viaSetKey(const LfibViaSet& viaSet) const;

 private:
  void handleInitialized() override;
  void handleRoute(const RouteKey& key, const LfibRoute* before);
  void handleViaSet(const LfibViaSetKey& key, const LfibViaSet* before);
  template <class Table>
  void handleVia(const LfibViaKey& key, const typename Table::Before* before);

  void useViaSet(const LfibViaSetKey& key, int32_t change);
  void useVias(const LfibViaSet& viaSet, int32_t change);

  // Two contents may share a hash, since find() compares them. More important for a table of a million is that entries
  // written one after the other get neighbouring hashes. So a via adds its label, as peers give out their labels in a
  // row, and a via set the number of its via, as vias are numbered in the order of writing.
  static size_t contentHash(const LfibViaSet& viaSet);
  static size_t contentHash(const LfibViaKey& kind, const LfibMplsVia& via) {
    return Kiv::hashFields(kind.source, via.nextHop, via.intf, via.weight) + via.labelStack.top().value();
  }
  template <class Via>
  static size_t contentHash(const LfibViaKey& kind, const Via& via) {
    return via.withFields(
        [&](const LfibViaKey&, const auto&... field) { return Kiv::hashFields(kind.source, kind.viaType, field...); });
  }
  template <class Via>
  static bool sameContent(const Via& a, const Via& b) {
    return a.withFields([&](const LfibViaKey&, const auto&... fieldA) {
      return b.withFields([&](const LfibViaKey&, const auto&... fieldB) { return ((fieldA == fieldB) && ...); });
    });
  }

  const LfibStatus& lfib_;
  UseCounts<LfibViaSetKey> viaSetUses_;
  UseCounts<LfibViaKey> viaUses_;
  ContentIndex<LfibViaSetKey> viaSets_;
  ContentIndex<LfibViaKey> vias_;
};

}  // namespace Mpls
