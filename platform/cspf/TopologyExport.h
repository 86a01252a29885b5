#pragma once
#include <string>

#include "platform/cspf/Topology.h"
#include "platform/kiv/Attributes.h"
#include "platform/zonet/IntfId.h"

namespace Routing::Topology {

// "routing/topoDbExport/<name>": an IGP exports a topology for an address family.
class ExportPath final : public Kiv::Entity {
 public:
  explicit ExportPath(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_VALUE(Cspf::TopoId, topoId, Cspf::IgpSource::isis)
  KIV_VALUE(Zonet::AddressFamily, af)
  // The last part of the paths of what is exported, such as that of the MicroloopValidationConfig.
  KIV_VALUE(std::string, exportName)
  // The IGP changes this value last: by then all other values of this entity are complete.
  KIV_VALUE(bool, updateComplete)
};

}  // namespace Routing::Topology

namespace Cspf {

// "routing/<igp>/microloopValidationConfig/<ip or ip6>/<instance>/<level>/<export name>": the interfaces of a topology
// that are being checked for microloops.
class MicroloopValidationConfig final : public Kiv::Entity {
  KIV_SET(Zonet::IntfId, intf)
};

}  // namespace Cspf
