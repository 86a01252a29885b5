#pragma once
#include "platform/memtab/Table.h"
#include "platform/mpls/lfib/LfibKeys.h"
#include "platform/mpls/types/RouteKey.h"

namespace Mpls {

struct RouteInfo {
  RouteKey routeKey;
  bool unprogrammed = false;
  KIV_FIELDS(Mpls::RouteInfo, routeKey, unprogrammed)
  const RouteKey& key() const { return routeKey; }
  bool isProgrammed() const { return !unprogrammed; }
};

// Whether a unicast via set is programmed.
struct LfibViaSetInfo {
  LfibViaSetKey viaSetKey;
  bool programmed = false;
  KIV_FIELDS(Mpls::LfibViaSetInfo, viaSetKey, programmed)
  const LfibViaSetKey& key() const { return viaSetKey; }
  bool isProgrammed() const { return programmed; }
};

// Each via of a multicast via set makes a copy of the packet, and is programmed on its own.
struct MulticastLfibViaInfoKey {
  LfibViaSetKey viaSetKey;
  LfibViaKey viaKey;
  KIV_FIELDS(Mpls::MulticastLfibViaInfoKey, viaSetKey, viaKey)
};

struct MulticastLfibViaInfo {
  MulticastLfibViaInfoKey infoKey;
  bool programmed = false;
  KIV_FIELDS(Mpls::MulticastLfibViaInfo, infoKey, programmed)
  const MulticastLfibViaInfoKey& key() const { return infoKey; }
  bool isProgrammed() const { return programmed; }
};

// How far the hardware has programmed an LFIB. What has no entry is not programmed.
class LfibHwStatus final : public Kiv::Entity {
  // In spite of its name it has programmed routes too: see RouteInfo::unprogrammed.
  KIV_TABLE(RouteInfo, unprogrammedRoute)
  KIV_TABLE(LfibViaSetInfo, viaSet)
  KIV_TABLE(MulticastLfibViaInfo, mcastVia)

 public:
  bool programmed(const RouteKey& key) const { return isProgrammed(unprogrammedRoute_.read(key)); }
  bool programmed(const LfibViaSetKey& key) const { return isProgrammed(viaSet_.read(key)); }
  bool programmed(const MulticastLfibViaInfoKey& key) const { return isProgrammed(mcastVia_.read(key)); }

 private:
  template <class Info>
  static bool isProgrammed(const Info* info) {
    return info && info->isProgrammed();
  }
};

}  // namespace Mpls
