/*
 * Owns the table of shared requests and runs one machine for prefix segments and one for adjacency
 * segments on it. Each of the two records in its own mapper which segment uses which request, and
 * the mappers can be read from outside.
 */
#include "MplsAgent/tilfa/CspfRequestSm.h"

#include "MplsAgent/tilfa/CspfAdjacencySegmentRequestSm.h"
#include "MplsAgent/tilfa/CspfPrefixSegmentRequestSm.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfRequestSm");

namespace MplsAgent::TiLfa {

CspfRequestSm::CspfRequestSm(Ptr<Zok::TaskScheduler> scheduler, Zonet::AddressFamily af,
                             Ptr<const SrIgpContext> srIgpCtx, Ptr<Cspf::Config> cspfConfig,
                             Ptr<const Cspf::Status> cspfStatus, uint32_t seqFloor)
    : scheduler_(std::move(scheduler)),
      af_(af),
      srIgpCtx_(std::move(srIgpCtx)),
      tiLfaDedupPathKeyTable_(
          Lumo::make<TiLfaDedupPathKeyTable>(std::move(cspfConfig), std::move(cspfStatus), seqFloor)) {}

void CspfRequestSm::handleInitialized() {
  TRACE_HANDLER(af_);
  // Both machines get the same table, which is what lets a prefix segment and an adjacency segment
  // share a request.
  builders_.run<CspfPrefixSegmentRequestSm>(scheduler_, af_, srIgpCtx_, prefixMapper_, tiLfaDedupPathKeyTable_);
  builders_.run<CspfAdjacencySegmentRequestSm>(scheduler_, af_, srIgpCtx_, adjMapper_, tiLfaDedupPathKeyTable_);
}

void CspfRequestSm::handleDelete() {
  TRACE_HANDLER(af_);
  tiLfaDedupPathKeyTable_->withdrawAll();
}

}  // namespace MplsAgent::TiLfa
