#include "MplsAgent/fec/DownstreamMappingAvailSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::FwdEqvClass;
using Mpls::LFib::Source;

TRACE_MODULE("DownstreamMappingAvailSm");

DownstreamMappingAvailSm::DownstreamMappingAvailSm(Ptr<const LfibGenSourceColl> lfibGenSourceColl,
                                                   Ptr<Mpls::DownstreamMappingSourceColl> dsMappingSourceColl,
                                                   Ptr<Zok::TaskScheduler> scheduler)
    : lfibGenSourceColl_(std::move(lfibGenSourceColl)),
      dsMappingSourceColl_(std::move(dsMappingSourceColl)),
      entries_(this, std::move(scheduler), "DownstreamMappingAvailSm") {}

void DownstreamMappingAvailSm::handleInitialized() {
  TRACE_HANDLER();
  using Map = FecConfigMap;
  followEach<LfibGenSourceColl::lfibGenAttr>(
      lfibGenSourceColl_,
      [this](Source source, const Ptr<const LfibGenSource>& now, const Ptr<const LfibGenSource>& before) {
        if (now) {
          const Ptr<const Map> map = now->fecConfigMap();
          watch<Map::fecConfigAttr>(map, [=, this](const FwdEqvClass& fec, const FecConfig* gone) {
            if (gone) handleDsMappingAvail(source, fec);
          });
          watch<Map::fecConfigAttr, FecConfig::downstreamLsrMappingAvailAttr>(
              map, [=, this](const FwdEqvClass& fec) { handleDsMappingAvail(source, fec); });
          for (const FecConfig& fecConfig : map->fecConfig()) handleDsMappingAvail(source, fecConfig.fwdEqvClass());
        }
        if (before) reviewEntries();
      });
  reviewEntries();
}

void DownstreamMappingAvailSm::reviewEntries() {
  entries_.addOnce(dsMappingSourceColl_->dsMappingSource(), [this](const auto& entry) {
    for (const Source source : entry.value) handleDsMappingAvail(source, entry.k);
  });
}

void DownstreamMappingAvailSm::handleDsMappingAvail(Source mappingSource, const FwdEqvClass& fwdEqvClass) {
  TRACE_HANDLER(mappingSource, fwdEqvClass);
  const auto bundle = lfibGenSourceColl_->lfibGen(mappingSource);
  const auto fecConfig = bundle ? bundle->fecConfigMap()->fecConfig(fwdEqvClass) : nullptr;
  const bool mappingAvail = fecConfig && fecConfig->downstreamLsrMappingAvail();
  TRACE_AT(4, "FEC {}, mappingSource {}, mappingAvail is {}", fwdEqvClass, mappingSource, mappingAvail);
  auto sources = dsMappingSourceColl_->dsMappingSource(fwdEqvClass);
  if (mappingAvail) {
    TRACE_DECISION("Including mappingSource {}", mappingSource);
    sources.insert(mappingSource);
  } else if (sources.empty()) {
    TRACE_DECISION("Not updating: mappingAvail is false and no dsMappingSource for FEC {}", fwdEqvClass);
    return;
  } else {
    TRACE_DECISION("Removing mappingSource {}", mappingSource);
    sources.erase(mappingSource);
  }
  if (!sources.empty()) return dsMappingSourceColl_->dsMappingSourceIs(fwdEqvClass, sources);
  TRACE_DECISION("No sources left for FEC {}; removing FEC", fwdEqvClass);
  dsMappingSourceColl_->dsMappingSourceDel(fwdEqvClass);
}

}  // namespace MplsAgent
