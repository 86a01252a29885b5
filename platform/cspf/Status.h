#pragma once
#include "platform/cspf/Config.h"
#include "platform/cspf/PqIdx.h"
#include "platform/kiv/value/SmallArray.h"

namespace Cspf {

namespace Lfa {

// A repair path. From the next hop a packet gets to the P node on shortest paths that all avoid the failure, as it does
// from the Q node to the destination; between the two it has to be steered. Many requests share one result.
struct PqInfo {
  PqIdx pqIdx = kNoPqIdx;
  Zonet::IpGenAddr nextHop;
  Zonet::IntfId nextHopIntf;
  TopoId topoId;
  Kiv::SmallArray<IgpRouterId, 2> path;  // from P to Q; one router when they are the same
  Kiv::SmallArray<LinkKey, 1> link;      // link[i] leads from path[i] to path[i + 1]
  KIV_FIELDS(Cspf::Lfa::PqInfo, pqIdx, nextHop, nextHopIntf, topoId, path, link)

  const PqIdx& key() const { return pqIdx; }
};

}  // namespace Lfa

// The answer to the request with this key and sequence number. It may come before or after the PqInfo that it names.
struct PathStatus {
  PathKey pathKey;
  Lfa::PqIdx pqIdx = Lfa::kNoPqIdx;
  uint32_t refreshRespSeq = 0;
  KIV_FIELDS(Cspf::PathStatus, pathKey, pqIdx, refreshRespSeq)

  const PathKey& key() const { return pathKey; }
};

// "te/cspf/status/vrf/default/<ipv4 or ipv6>/<client>"
class Status final : public Kiv::Entity {
  KIV_TABLE(Lfa::PqInfo, pqInfo)
  KIV_TABLE(PathStatus, pathStatus)
};

}  // namespace Cspf
