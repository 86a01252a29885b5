#include "MplsAgent/fec/DownstreamMappingAvailSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::FwdEqvClass;
using Mpls::LFib::Source;

TRACE_MODULE("DownstreamMappingAvailSm");

DownstreamMappingAvailSm::DownstreamMappingAvailSm(Ptr<const LfibGenSourceColl> lfibGenSourceColl,
                                                   Ptr<Mpls::DownstreamMappingSourceColl> dsMappingSourceColl)
    : lfibGenSourceColl_(std::move(lfibGenSourceColl)), dsMappingSourceColl_(std::move(dsMappingSourceColl)) {}

void DownstreamMappingAvailSm::handleInitialized() {
  TRACE_HANDLER();
  using Map = FecConfigMap;
  followEach<LfibGenSourceColl::lfibGenAttr>(
      lfibGenSourceColl_,
      [this](Source source, const Ptr<const LfibGenSource>& now, const Ptr<const LfibGenSource>& before) {
        if (now) {
          const Ptr<const Map> map = now->fecConfigMap();
          watch<Map::fecConfigAttr>(map, [=, this](const FwdEqvClass& fec) { handleDsMappingAvail(source, fec); });
          watch<Map::fecConfigAttr, FecConfig::downstreamLsrMappingAvailAttr>(
              map, [=, this](const FwdEqvClass& fec) { handleDsMappingAvail(source, fec); });
        }
        for (const auto& bundle : {before, now})
          if (bundle)
            for (const FecConfig& fecConfig : bundle->fecConfigMap()->fecConfig())
              handleDsMappingAvail(source, fecConfig.fwdEqvClass());
      });
  for (const auto& entry : dsMappingSourceColl_->dsMappingSource())
    for (const Source source : entry.source()) handleDsMappingAvail(source, entry.fec());
}

void DownstreamMappingAvailSm::handleDsMappingAvail(Source mappingSource, const FwdEqvClass& fwdEqvClass) {
  TRACE_HANDLER(mappingSource, fwdEqvClass);
  const auto bundle = lfibGenSourceColl_->lfibGen(mappingSource);
  const auto fecConfig = bundle ? bundle->fecConfigMap()->fecConfig(fwdEqvClass) : nullptr;
  const bool mappingAvail = fecConfig && fecConfig->downstreamLsrMappingAvail();
  TRACE_AT(4, "FEC {}, mappingSource {}, mappingAvail is {}", fwdEqvClass, mappingSource, mappingAvail);
  if (mappingAvail) {
    TRACE_DECISION("Including mappingSource {}", mappingSource);
    dsMappingSourceColl_->dsMappingSourceIs(fwdEqvClass)->sourceIs(mappingSource);
    return;
  }
  const auto dsMappingSource = dsMappingSourceColl_->dsMappingSource(fwdEqvClass);
  if (!dsMappingSource) {
    TRACE_DECISION("Not updating: mappingAvail is false and no dsMappingSource for FEC {}", fwdEqvClass);
    return;
  }
  TRACE_DECISION("Removing mappingSource {}", mappingSource);
  dsMappingSource->sourceDel(mappingSource);
  if (dsMappingSource->sources()) return;
  TRACE_DECISION("No sources left for FEC {}; removing FEC", fwdEqvClass);
  dsMappingSourceColl_->dsMappingSourceDel(fwdEqvClass);
}

}  // namespace MplsAgent
