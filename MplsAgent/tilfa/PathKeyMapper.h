#pragma once
#include <array>

#include "MplsAgent/tilfa/TiLfaDedupPathKeyTable.h"
#include "platform/kiv/Relation.h"
#include "platform/mpls/sr/Segments.h"

namespace MplsAgent::TiLfa {

// The requests of one segment, by protection mode: the one that avoids the neighbour, then the one that avoids only the
// link. That is also the order in which their repairs are preferred. Null where the segment has no request of that
// mode.
using PathConfigByConstraint = std::array<Ptr<const TiLfaDedupPathKey>, 2>;

// Which protected segments have which requests, both ways. Its references keep the requests from being withdrawn.
template <class SegmentKey>
class PathKeyMapper final : public Kiv::Entity {
 public:
  using Mode = Mpls::SegmentRouting::FrrProtectionMode;
  using SegmentsByPk = Kiv::Relation<Cspf::PathKey, SegmentKey>;

  // A link is added after the request is in pcBySegment, and removed after the request has left it. When a watch hears
  // of a new key, the key's first segment is already linked.
  Ptr<const SegmentsByPk> segmentsByPk() const { return segmentsByPk_; }
  Ptr<const TiLfaDedupPathKey> request(const SegmentKey& key, Mode mode) const {
    return pcBySegment(key)[static_cast<size_t>(mode)];
  }

  // The segment must have no request of this mode.
  void addPathConfigInfo(const SegmentKey& key, Mode mode, const Ptr<const TiLfaDedupPathKey>& added) {
    PathConfigByConstraint requests = pcBySegment(key);
    requests[static_cast<size_t>(mode)] = added;
    pcBySegmentIs(key, std::move(requests));
    segmentsByPk_->linkIs(added->pathKey(), key);
  }
  // The request itself is withdrawn last, unless another segment has it too.
  void delPathConfigInfo(const SegmentKey& key, Mode mode) {
    PathConfigByConstraint requests = pcBySegment(key);
    const auto gone = std::exchange(requests[static_cast<size_t>(mode)], nullptr);
    if (!gone) return;
    const bool stillHeld = requests[0] == gone || requests[1] == gone;
    if (!requests[0] && !requests[1])
      pcBySegmentDel(key);
    else
      pcBySegmentIs(key, std::move(requests));
    if (!stillHeld) segmentsByPk_->linkDel(gone->pathKey(), key);
  }
  void delAllPathConfigInfo() {
    pcBySegmentDelAll();
    for (const auto& link : segmentsByPk_->links()) segmentsByPk_->linkDel(link.key, link.value);
  }

  // Only the segments that have a request.
  KIV_MAP(SegmentKey, PathConfigByConstraint, pcBySegment)

  const Ptr<SegmentsByPk> segmentsByPk_ = Lumo::make<SegmentsByPk>("segmentsByPk");
};

using PrefixAlgoKeyPathKeyMapper = PathKeyMapper<Mpls::SegmentRouting::PrefixAlgoKey>;
using AdjSegmentKeyPathKeyMapper = PathKeyMapper<Mpls::SegmentRouting::AdjacencySegmentKey>;

}  // namespace MplsAgent::TiLfa
