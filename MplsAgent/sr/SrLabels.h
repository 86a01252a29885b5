#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/sr/Status.h"
#include "platform/srstatus/Status.h"

// Under which label a router takes the packets of a prefix segment (RFC 8660). These labels are not signalled: each
// router works out its own and those of its neighbours from what the IGP floods. "No label" where there is none.
namespace MplsAgent::SrLabels {

using Mpls::SegmentRouting::PrefixAlgoKey;

// This router's label: the one that its SRGB gives the SID. For a prefix of its own it is implicit null, unless the
// segment's flags or the router's settings ask for explicit null or for that label.
Zonet::MplsLabel mplsLabel(const Mpls::SegmentRouting::Status& status, const PrefixAlgoKey& key,
                           Mpls::SegmentRouting::SegmentIdentifier sid);

// The same of a peer, by the peer's SRGB and flags; without an SRGB it has no labels. Only the originator of a prefix
// with a proxy segment, which need not know segment routing, has implicit null in any case.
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
