#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/sr/Status.h"
#include "platform/srstatus/Status.h"

// Under which label a router takes the packets of a prefix segment (RFC 8660). These labels are not signalled: each
// router works out its own and those of its neighbours from what the IGP floods. mplsLabel() and peerLabel() return "no
// label" when the router has none for the segment.
namespace MplsAgent::SrLabels {

using Mpls::SegmentRouting::PrefixAlgoKey;

// This router's label for the segment: the one that its SRGB gives the SID. For a prefix of this router it is implicit
// null, unless the segment's flags ask for explicit null, or these flags or localNoPhp() switch PHP off.
Zonet::MplsLabel mplsLabel(const Mpls::SegmentRouting::Status& status, const PrefixAlgoKey& key,
                           Mpls::SegmentRouting::SegmentIdentifier sid);

// The label that `peer` has for the segment, by the peer's SRGB and flags. A peer's flag for explicit null counts only
// if its flags also switch PHP off. A peer without an SRGB has no labels, except that the originator of a prefix with a
// proxy segment always has implicit null for it: the originator need not know segment routing.
Zonet::MplsLabel peerLabel(const Mpls::SegmentRouting::Status& status, const Mpls::RouterId& peer,
                           const Memtab::SegmentRouting::GlobalBlock* peerGb, const PrefixAlgoKey& key,
                           const Memtab::SegmentRouting::PrefixSegmentInfo& info);

// Makes the label the only one of the FEC; "no label" removes the binding. A binding that stays is changed in place,
// and an equal label changes nothing.
void bind(Mpls::LabelBindingTable& table, const Mpls::FwdEqvClass& fec, Zonet::MplsLabel label);

// The binding tables for IPv4 and for IPv6 prefixes. Both may be the same one; v6 is null for an IGP without IPv6.
template <class Table>
struct ByFamily {
  Ptr<Table> v4, v6;

  // Null for a family that has none.
  Table* of(const Zonet::IpGenPrefix& prefix) const {
    if (prefix.af() == Zonet::AddressFamily::ipv4) return v4.get();
    return prefix.af() == Zonet::AddressFamily::ipv6 ? v6.get() : nullptr;
  }
};

}  // namespace MplsAgent::SrLabels
