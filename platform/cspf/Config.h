#pragma once
#include "platform/cspf/Topology.h"
#include "platform/memtab/Table.h"
#include "platform/routing/VrfName.h"
#include "platform/zonet/IntfId.h"

// The CSPF service finds shortest paths that keep to a constraint. A client announces itself in "te/cspf/client",
// writes its requests into a Config for each address family and reads the answers from the Status beside it.
namespace Cspf {

// A neighbour, and the interface that leads to it.
struct ExcludeNode {
  NodeId nodeId;
  Zonet::IntfId intf;
  KIV_FIELDS(Cspf::ExcludeNode, nodeId, intf)
};

// What a path has to avoid, in which topology, and by which algorithm it is computed. The default asks for nothing.
struct PathConstraint {
  static constexpr uint32_t kRepairPath = 1;  // a value of requestType: the client wants a repair path

  Zonet::IntfId excludeIntf;
  ExcludeNode excludeNode;
  bool excludeSrlg = false;        // also avoid the links that share a risk with the excluded one
  std::optional<bool> srlgStrict;  // true: better no path than one that shares the risk
  TopoId topoId;
  uint32_t requestType = 0;
  uint8_t algo = 0;
  KIV_FIELDS(Cspf::PathConstraint, excludeIntf, excludeNode, excludeSrlg, srlgStrict, topoId, requestType, algo)
};

// Names a request and its answer. The client chooses the id.
struct PathKey {
  Destination dst;
  uint32_t id = 0;
  KIV_FIELDS(Cspf::PathKey, dst, id)
};

struct PathConfig {
  PathKey pathKey;
  PathConstraint constraint;
  uint32_t refreshReqSeq = 0;  // the answer repeats it as PathStatus::refreshRespSeq
  KIV_FIELDS(Cspf::PathConfig, pathKey, constraint, refreshReqSeq)

  const PathKey& key() const { return pathKey; }
};

// "te/cspf/config/vrf/default/<ipv4 or ipv6>/<client>"
class Config final : public Kiv::Entity {
  KIV_TABLE(PathConfig, pathConfig)
};

// "te/cspf/client/<client>"
class Client final : public Kiv::Entity {
  // The client needs the IGPs' data on traffic engineering.
  KIV_VALUE(bool, teRequired)
  KIV_MAP(L3::VrfName, bool, vrf)
  KIV_VALUE(bool, initialized)
  // The address families for which the client has requests.
  KIV_MAP(Zonet::AddressFamily, bool, addressFamily)
};

}  // namespace Cspf
