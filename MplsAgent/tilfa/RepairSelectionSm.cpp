/*
 * Maps each event that can change a repair to the segments concerned and has the derived class
 * choose again. An index with its algorithm leads to path keys, a path key to segment keys, and
 * these end in handlePathConfigInfo(), which takes the segment out of withheld_ and calls
 * select(). Through withholds(), select() may put it back, and it then returns to the same
 * function when the validation tables change.
 */
#include "MplsAgent/tilfa/RepairSelectionSm.h"

#include "platform/kiv/system/Toggle.h"
#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

template <class SegmentKey>
RepairSelectionSm<SegmentKey>::RepairSelectionSm(CspfResponseInputs inputs, Ptr<const Mapper> mapper,
                                                 const Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap)
    : in_(std::move(inputs)),
      mapper_(std::move(mapper)),
      pathKeys_(pqIdxToPathKeyMap->pathKeys()),
      walks_(this, in_.scheduler, stringValue(in_.af) + "-withheldRepairs") {
  watch<typename Mapper::pcBySegmentAttr>(mapper_, [this](const SegmentKey& key) { handlePathConfigInfo(key); });
  watch<PathKeys::linkAttr>(pathKeys_, [this](const PathKeys::Link& link) { handlePathKey(link.value); });
  watch<PqStatus::repairViaAttr>(in_.pqStatus, [this](const PqIdxAlgoKey& key) { handleRepairVia(key); });
}

template <class SegmentKey>
void RepairSelectionSm<SegmentKey>::handleInitialized() {
  TRACE_HANDLER();
  const auto join = [this](const Cspf::TopoId&, const Ptr<const MvConfig>& now, const Ptr<const MvConfig>&) {
    watch<MvConfig::intfAttr>(now, [this, config = now.get()](Zonet::IntfId intf) {
      // An interface that joins the table can't release a segment, so only a removal leads to a
      // review.
      if (!config->intfHas(intf)) reviewWithheld();
    });
    reviewWithheld();
  };
  followEach<MvConfigMemtabTable::mvConfigAttr>(in_.mvConfigMemtabTable, join);
}

template <class SegmentKey>
void RepairSelectionSm<SegmentKey>::handleRepairVia(const PqIdxAlgoKey& key) {
  TRACE_HANDLER("{} pqIdx: {} algo: {}", in_.af, key.pqIdx, key.algo);
  for (const Cspf::PathKey& pathKey : pathKeys_->values(key)) handlePathKey(pathKey);
}

template <class SegmentKey>
void RepairSelectionSm<SegmentKey>::handlePathKey(const Cspf::PathKey& pathKey) {
  tracePathKey(pathKey);
  for (const SegmentKey& key : mapper_->segmentsByPk()->values(pathKey)) handlePathConfigInfo(key);
}

template <class SegmentKey>
void RepairSelectionSm<SegmentKey>::handlePathConfigInfo(const SegmentKey& key) {
  // The key goes before the choice, so that withheld_ keeps just the segments that their latest
  // select() held back.
  withheld_.take(key);
  select(key);
}

template <class SegmentKey>
bool RepairSelectionSm<SegmentKey>::withholds(const SegmentKey& key) {
  if (!Kiv::getToggleState("IgpAgnosticUloop", "IgpLib.json") || !isPrimaryPathIntfPresentInMvConfig(key)) return false;
  withheld_.add({key});
  return true;
}

template <class SegmentKey>
void RepairSelectionSm<SegmentKey>::reviewWithheld() {
  if (!withheld_.size()) return;
  // The walk takes each key out of withheld_ itself, and select() may put it back.
  walks_.addOnce(Kiv::SetRange<SegmentKey>(withheld_), [this](const SegmentKey& key) { handlePathConfigInfo(key); });
}

template <class SegmentKey>
bool RepairSelectionSm<SegmentKey>::listsIntfOfAdjacency(const MvConfig& config, Memtab::Fib::FecId fecId) const {
  // An FEC without an adjacency counts as not listed, so it gives no ground for withholding.
  const auto adjacency = in_.fecIdInfoTable->fecIdInfo(fecId);
  return adjacency && listsIntfOf(config, adjacency->via());
}

// The member definitions are in this .cpp, so other sources can link only with the key types named
// here.
template class RepairSelectionSm<Mpls::SegmentRouting::PrefixAlgoKey>;
template class RepairSelectionSm<Mpls::SegmentRouting::AdjacencySegmentKey>;

}  // namespace MplsAgent::TiLfa
