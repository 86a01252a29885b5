#include "platform/cspf/Status.h"
#include "platform/cspf/TopologyExport.h"
#include "platform/kiv/TypeRegistry.h"

KIV_TYPE(Cspf::Client)
KIV_TYPE(Cspf::Config)
KIV_TYPE(Cspf::MicroloopValidationConfig)
KIV_TYPE(Cspf::Status)
KIV_TYPE(Routing::Topology::ExportPath)
