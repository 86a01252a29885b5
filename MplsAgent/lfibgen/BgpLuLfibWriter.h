#pragma once
#include <array>

#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/writer/LfibWriter.h"

namespace MplsAgent {

// The writer of BGP labeled unicast. From its creation on, the LFIB holds for each address family one via that looks
// packets up in the default VRF, and one via set of that via alone. All routes that look packets up, at once or as
// their backup, share these, and they stay when no route uses them.
class BgpLuLfibWriter final : public Mpls::LfibWriter {
 public:
  BgpLuLfibWriter(Ptr<Mpls::LfibStatus> lfib, Mpls::LFib::Source source);

  Mpls::LfibViaSetKey maybeGetReservedViaSetKey(const Mpls::ConsolidatedLfibRoute& route, bool backup) override;
  Mpls::LfibViaKey maybeGetReservedIpLookupViaKey(const Mpls::LfibIpLookupVia& via) override;
  bool isReservedViaSetKey(const Mpls::LfibViaSetKey& key) const override;
  bool isReservedViaKey(const Mpls::LfibViaKey& key) const override;
  void reservedViaSetKeyDelAll() override { reservedVsk_ = {}; }
  void reservedViaKeyDelAll() override { reservedVk_ = {}; }

 private:
  // The keys of the shared via sets and vias: [0] is for IPv4, [1] for IPv6.
  std::array<Mpls::LfibViaSetKey, 2> reservedVsk_;
  std::array<Mpls::LfibViaKey, 2> reservedVk_;
};

}  // namespace MplsAgent
