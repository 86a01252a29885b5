#pragma once
#include "platform/zonet/MplsLabel.h"

namespace Mpls {

namespace SegmentRouting {

// A SID: an index, to which each router adds the base of its own SRGB, or a label value that all routers use as it is.
struct SegmentIdentifier {
  uint32_t number = 0;
  bool isValue = false;
  KIV_FIELDS(Mpls::SegmentRouting::SegmentIdentifier, number, isValue)
};

}  // namespace SegmentRouting

// A block of labels, such as the one that a router keeps for global segments: its SRGB. The default is empty.
struct LabelRange {
  uint32_t base = 0;
  uint32_t size = 0;
  KIV_FIELDS(Mpls::LabelRange, base, size)

  // Returns "no label" for an index beyond the block, and for a sum beyond the highest label: both numbers come from
  // other routers, which may advertise any.
  Zonet::MplsLabel label(uint32_t index) const {
    const uint64_t sum = uint64_t{base} + index;
    if (index >= size || sum > Zonet::MplsLabel::maxOnWire) return {};
    return static_cast<uint32_t>(sum);
  }
  // For a SID that is a label value, returns the low 20 bits of that value, whatever the block.
  Zonet::MplsLabel label(SegmentRouting::SegmentIdentifier sid) const {
    return sid.isValue ? Zonet::MplsLabel(sid.number & Zonet::MplsLabel::maxOnWire) : label(sid.number);
  }
};

}  // namespace Mpls
