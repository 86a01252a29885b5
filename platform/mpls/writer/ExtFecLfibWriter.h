#pragma once
#include "platform/mpls/writer/LfibWriter.h"

namespace Mpls {

// The writer of a source whose routes either list their vias or point to an adjacency of the FIB. The hardware keeps
// the two forms in different tables, so a route that changes its form gets another via set.
class ExtFecLfibWriter : public LfibWriter {
 public:
  using LfibWriter::LfibWriter;

  bool shouldCreateNewViaSet(const ConsolidatedLfibRoute& route, const LfibViaSet& present) const override {
    return (route.extFecVias() > 0) != (present.viaKeys() > 0 && present.viaKey()[0].viaType == LfibViaType::extFec);
  }
};

}  // namespace Mpls
