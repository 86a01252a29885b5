#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/Source.h"

namespace Mpls {

class FecForwardingInfo final : public Kiv::Entity {
 public:
  explicit FecForwardingInfo(const FwdEqvClass& fec) : fec_(fec) {}
  KIV_KEY(FwdEqvClass, fec)
  // Every router to which packets of the FEC go next takes an entropy label.
  KIV_VALUE(bool, downstreamElc)
};

// What a label source says about its FECs.
class ExtraForwardingInfo final : public Kiv::Entity {
 public:
  explicit ExtraForwardingInfo(LFib::Source source) : source_(source) {}
  KIV_KEY(LFib::Source, source)
  KIV_ENTRIES(FecForwardingInfo, fecForwardingInfo)
};

// For each FEC, the label sources for which a router behind its next hops has sent a label.
class DownstreamMappingSourceColl final : public Kiv::Entity {
 public:
  using Sources = Kiv::SmallSet<LFib::Source, 8>;

  KIV_MAP(FwdEqvClass, Sources, dsMappingSource)
};

namespace Api {

// "mpls/status". It outlives the agent, which finds there what it said before.
class Status final : public Kiv::Entity {
  KIV_ENTRIES(ExtraForwardingInfo, extraForwardingInfo)
  KIV_VALUE(Kiv::Ptr<DownstreamMappingSourceColl>, dsMappingSourceColl, Lumo::make<DownstreamMappingSourceColl>())
};

}  // namespace Api

}  // namespace Mpls
