#pragma once
#include "MplsAgent/tilfa/CspfResponseInputs.h"
#include "platform/kiv/Machines.h"

// From the answers of the CSPF service to the repair of each protected segment.
//
// An answer comes in two pieces, in either order: a result, which is a repair path from a P node to a Q node, and a
// path status, which says that a request is served by that result. Many requests share a result, and many segments a
// request.
//
//   path statuses, results ─► PqInfoReverseMapper ────► who uses which result ─┐ (and a peer table for each Q node)
//   prefix segments ────────► NodeSegmentReverseMapper ─► node segments ───────┤
//   adjacency segments ─────► AdjacencySegmentMapper ───► connector maps ──────┤
//                                                                              ▼
//   FEC configs ◄──────── FecConfigUpdateSm ◄───────────┬─ repair vias ◄─ PqStatusBuilderSm
//   adjacency repairs ◄── AdjSegmentRepairViaUpdateSm ◄─┘
//
// Path statuses and label stacks wait in queues, and are worked off in slices. All else happens within the notice of
// its cause. That matters for the selection: LfibGenSm and SrAdjacencyLfibGenSm find a repair by the result's index,
// and the service uses indexes again. So no segment may go on naming an index whose repair has changed.
namespace MplsAgent::TiLfa {

// Holds the machines of one IGP and address family, and the maps between them. With its end no segment has a repair.
class CspfResponseSm final : public Kiv::StateMachine {
 public:
  explicit CspfResponseSm(CspfResponseInputs inputs) : in_(std::move(inputs)) {}

 private:
  void handleInitialized() override;

  const CspfResponseInputs in_;
  // selections_ ends first. Otherwise its machines would react to each change that those of builders_ make as they end.
  Kiv::Machines builders_, selections_;
};

}  // namespace MplsAgent::TiLfa
