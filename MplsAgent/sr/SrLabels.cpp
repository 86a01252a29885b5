/*
 * Works out the label of a prefix segment from SRGB, SID and flags, for this router in mplsLabel()
 * and for a neighbour in peerLabel(), and writes a result into a binding table with bind(). The
 * two calculations only read their arguments and keep no state. bind() does give notices while it
 * works, so it checks its binding again halfway.
 */
#include "MplsAgent/sr/SrLabels.h"

#include "platform/trace/Trace.h"

namespace MplsAgent::SrLabels {
namespace {

TRACE_MODULE("SrLabelBindingTableSm");

using Mpls::RouterId;
using Mpls::SegmentRouting::PfxSegmentFlags;
using Mpls::SegmentRouting::Status;
using Zonet::MplsLabel;

MplsLabel explicitNull(const Zonet::IpGenPrefix& prefix) {
  return prefix.af() == Zonet::AddressFamily::ipv4 ? MplsLabel::ipv4ExplicitNull : MplsLabel::ipv6ExplicitNull;
}

// Null unless the router originates the segment.
const PfxSegmentFlags* flagsOf(const Status& status, const RouterId& router, const PrefixAlgoKey& key) {
  const auto table = status.pfxSegmentFlagsTable(router);
  return table ? table->pfxSegmentFlagDataFind(key) : nullptr;
}

// Should this router have flags under several of its ids, the lowest id counts.
PfxSegmentFlags ownFlags(const Status& status, const PrefixAlgoKey& key) {
  RouterId lowest;
  // The comparison finds the lowest id in whatever order the set gives them; an empty `lowest`
  // means that no id with flags has been met yet.
  for (const RouterId& id : status.routerId())
    if (flagsOf(status, id, key) && (!lowest || id < lowest)) lowest = id;
  return lowest ? *flagsOf(status, lowest, key) : PfxSegmentFlags();
}

// `upstream` has the peer's flags if the peer originates the segment.
MplsLabel computeLabel(const Zonet::IpGenPrefix& prefix, const PfxSegmentFlags* upstream, MplsLabel srgbLabel) {
  if (!upstream) {
    TRACE_DECISION(" pfxSegmentFlagsTable has no entry for {}", prefix);
    TRACE_DECISION("   not an upstream router, so returning the SRGB ofsetted index");
    return srgbLabel;
  }
  // Tested ahead of explicitNull, so flags with explicitNull alone give implicit null here.
  // mplsLabel() tests the two in the other order, and for the same flags gives this router's own
  // prefix explicit null.
  if (!upstream->noPhp) {
    TRACE_DECISION("   return implicit NULL for upstream router, PHP");
    return MplsLabel::implicitNull;
  }
  if (upstream->explicitNull) {
    TRACE_DECISION("   noPhp and explicitNull set, returning explicit NULL for upstream");
    return explicitNull(prefix);
  }
  TRACE_DECISION("   noPhp set, but explicitNull reset, return SRGB offseted index for upstream");
  return srgbLabel;
}

}  // namespace

MplsLabel mplsLabel(const Status& status, const PrefixAlgoKey& key, Mpls::SegmentRouting::SegmentIdentifier sid) {
  if (!status.localReachability(key.prefix)) return status.srgb().label(sid);
  const PfxSegmentFlags flags = ownFlags(status, key);
  if (flags.explicitNull) return explicitNull(key.prefix);
  return flags.noPhp || status.localNoPhp() ? status.srgb().label(sid) : MplsLabel::implicitNull;
}

MplsLabel peerLabel(const Status& status, const RouterId& peer, const Memtab::SegmentRouting::GlobalBlock* peerGb,
                    const PrefixAlgoKey& key, const Memtab::SegmentRouting::PrefixSegmentInfo& info) {
  if (info.isProxy()) {
    const auto originated = status.peerOrigPfxTable(peer);
    if (originated && originated->peerOrigPfxListHas(key)) return MplsLabel::implicitNull;
  }
  // Has to follow the proxy case above, in which the originator gets implicit null even without an
  // SRGB.
  if (!peerGb) return {};
  const MplsLabel srgbLabel = peerGb->mplsLabel(info.sid);
  return info.isProxy() ? srgbLabel : computeLabel(key.prefix, flagsOf(status, peer, key), srgbLabel);
}

void bind(Mpls::LabelBindingTable& table, const Mpls::FwdEqvClass& fec, MplsLabel label) {
  const Mpls::MplsDynamicLabelStack stack{label};
  auto binding = table.binding(fec);
  if (binding ? binding->mplsLsHas(stack) : !label) return;
  // Either branch leaves a binding without labels and may give a notice. Take 100 that is to
  // become 200: the set is emptied, a watcher binds 300 within that notice, and the check below
  // finds the set filled and leaves 300 alone.
  if (binding)
    binding->mplsLsDelAll();
  else
    binding = table.bindingIs(fec);
  // A machine that watches the table may have changed the binding again within the notice of the step above. Then that
  // later change stands.
  if (table.binding(fec) != binding || !binding->mplsLs().empty()) return;
  if (label) {
    TRACE_DECISION("   Building MPLS label set with labelStack {}", label);
    binding->mplsLsIs(stack);
  } else {
    table.bindingDel(fec);
  }
}

}  // namespace MplsAgent::SrLabels
