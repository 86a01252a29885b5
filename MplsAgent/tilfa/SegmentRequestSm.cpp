/*
 * Reviews a segment whenever something that its requests were worked out from has changed. Changes
 * of FIB adjacencies and of the routers behind next hops go through queue() to reviewQueue_, which
 * calls review() and so the derived class's addOrDeletePathConfig(). That uses waitsForFib(),
 * findFec() and findRouter(), which link the segment to what they read, and requestIs(), which
 * replaces its request in mapper_. The change handlers find segments by those links alone, so a
 * review that reads either input by another way would miss later changes.
 */
#include "MplsAgent/tilfa/SegmentRequestSm.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfRequestSm");

namespace MplsAgent::TiLfa {

using Memtab::Fib::FecId;
using Mpls::SegmentRouting::ProtectionSrlg;

template <class SegmentKey>
SegmentRequestSm<SegmentKey>::SegmentRequestSm(const Ptr<Zok::TaskScheduler>& scheduler, const std::string& name,
                                               Zonet::AddressFamily af, Ptr<const SrIgpContext> srIgpCtx,
                                               Ptr<PathKeyMapper<SegmentKey>> mapper,
                                               Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable)
    : af_(af),
      srIgpCtx_(std::move(srIgpCtx)),
      walks_(this, scheduler, name + "Scan"),
      mapper_(std::move(mapper)),
      tiLfaDedupPathKeyTable_(std::move(tiLfaDedupPathKeyTable)),
      reviewQueue_(this, scheduler, name, [this](const SegmentKey& key) { review(key); }) {
  reviewQueue_.endOfRunIs([this] { traceProcessed(reviewQueue_.reviewed()); });
  for (const auto& table : srIgpCtx_->adjacencies().tables())
    watch<Memtab::Fib::AdjacencyTable::fecAttr>(table, [this](const FecId& id) { handleFecChange(id); });
  followNeighbours(
      srIgpCtx_->srCorestoreStatus(), [this](const Zonet::IpGenAddr& nextHop) { handleFibViaToId(nextHop); },
      [this] {
        // This callback names no next hop, so every segment that has read some next hop's router
        // is queued.
        for (const auto& link : nextHops_.forward()->links()) queue(link.key);
      });
}

template <class SegmentKey>
void SegmentRequestSm<SegmentKey>::handleFecChange(FecId fecId) {
  if (!fecs_.valueHas(fecId)) return;
  TRACE_HANDLER(fecId.value);
  for (const SegmentKey& key : fecs_.keys(fecId)) {
    trace(Cause::fecChange, key);
    // queue() leaves fecs_ alone. queueIfRequested() would delete links that this loop is going
    // through.
    queue(key);
  }
}

template <class SegmentKey>
void SegmentRequestSm<SegmentKey>::handleFibViaToId(const Zonet::IpGenAddr& nextHop) {
  TRACE_HANDLER(nextHop);
  for (const SegmentKey& key : nextHops_.keys(nextHop)) {
    // A segment that is already queued will read the router anew in its review, so a second cause
    // needs no trace.
    if (reviewQueue_.has(key)) continue;
    trace(Cause::nextHopRouter, key);
    queue(key);
  }
}

template <class SegmentKey>
void SegmentRequestSm<SegmentKey>::queue(const SegmentKey& key) {
  if (!reviewQueue_.pending()) TRACE_DECISION("{}: Scheduling walk", af_);
  reviewQueue_.add(key);
}

template <class SegmentKey>
bool SegmentRequestSm<SegmentKey>::queueIfRequested(const SegmentKey& key) {
  // The links go even if the segment isn't queued, so later changes of its former adjacency or
  // next hop no longer reach it.
  forget(key);
  // The segment under review counts too: a reader of its new request may change the segment before mapper_ has that
  // request.
  if (!mapper_->pcBySegmentHas(key) && underReview_ != key) return false;
  queue(key);
  return true;
}

template <class SegmentKey>
void SegmentRequestSm<SegmentKey>::review(const SegmentKey& key) {
  // Only what this review reads may stay linked. After a move from adjacency 5 to 7, a change of 5
  // must not queue the segment again.
  forget(key);
  underReview_ = key;
  addOrDeletePathConfig(key);
  underReview_.reset();
}

template <class SegmentKey>
void SegmentRequestSm<SegmentKey>::forget(const SegmentKey& key) {
  fecs_.keyDel(key);
  nextHops_.keyDel(key);
}

template <class SegmentKey>
bool SegmentRequestSm<SegmentKey>::waitsForFib(const SegmentKey& key, FecId fecId) {
  if (!fecId) return false;
  // The link comes before the lookup and doesn't depend on its result: if the adjacency is still
  // missing, its arrival must queue the segment through handleFecChange().
  fecs_.linkIs(key, fecId);
  const Memtab::Fib::Fec* fec = srIgpCtx_->adjacencies().find(fecId);
  return !fec || fec->via.empty();
}

template <class SegmentKey>
const Memtab::Fib::Fec* SegmentRequestSm<SegmentKey>::findFec(const SegmentKey& key, FecId fecId) {
  if (!fecId) return nullptr;
  fecs_.linkIs(key, fecId);
  // Where the FIB has a table for each address family, only an adjacency of the segment's own family is protected.
  const auto& [both, ipv4, ipv6] = srIgpCtx_->adjacencies().tables();
  const auto& table = both ? both : af_ == Zonet::AddressFamily::ipv4 ? ipv4 : ipv6;
  return table ? Memtab::Fib::AdjacencyTable::fecAttr::read(*table, fecId) : nullptr;
}

template <class SegmentKey>
Mpls::RouterId SegmentRequestSm<SegmentKey>::findRouter(const SegmentKey& key, const Mpls::FibVia& via) {
  // Linked even if no router is found, so that the segment is reviewed again once the next hop
  // gets one.
  nextHops_.linkIs(key, via.nextHop);
  return srIgpCtx_->srCorestoreStatus()->routerIdFromVia(via);
}

// `old` holds the former request to the end, so the CSPF service gets the new one before the former is withdrawn.
template <class SegmentKey>
void SegmentRequestSm<SegmentKey>::requestIs(const SegmentKey& key, Mode mode, const TiLfaDedupKeyContent& content) {
  const auto old = mapper_->request(key, mode);
  // With a former request A, content A keeps it, content B deletes A and adds B, and default
  // content only deletes A. With no former request, default content does nothing.
  if (old && old->content() == content) return trace(Outcome::kept, key, *old);
  if (old) {
    trace(Outcome::deleted, key, *old);
    mapper_->delPathConfigInfo(key, mode);
  }
  if (!content) return;
  const auto request = tiLfaDedupPathKeyTable_->dedup(content);
  trace(Outcome::added, key, *request);
  mapper_->addPathConfigInfo(key, mode, request);
}

// The member templates are defined in this .cpp, so a segment key of another type needs its own
// instantiation here, or its users won't link.
template class SegmentRequestSm<Mpls::SegmentRouting::PrefixAlgoKey>;
template class SegmentRequestSm<Mpls::SegmentRouting::AdjacencySegmentKey>;

void addSrlgSettings(Cspf::PathConstraint& constraint, ProtectionSrlg srlg) {
  if (srlg != ProtectionSrlg::none) constraint.excludeSrlg = true;
  // `strict` sets both fields to true; another value than `none` sets excludeSrlg to true and
  // srlgStrict to false. `none` leaves excludeSrlg as it is and only turns a srlgStrict that is
  // already set to false.
  if (srlg != ProtectionSrlg::none || constraint.srlgStrict) constraint.srlgStrict = srlg == ProtectionSrlg::strict;
}

}  // namespace MplsAgent::TiLfa
