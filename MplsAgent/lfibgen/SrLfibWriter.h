#pragma once
#include "platform/mpls/writer/ExtFecLfibWriter.h"

namespace MplsAgent {

// The writer of the prefix segments. As with any writer, all routes that point to one adjacency with one label action
// share a via set. This writer never rewrites such a via set: a route that moves to another adjacency gets another via
// set, even when it was the last route on the former one.
class SrLfibWriter final : public Mpls::ExtFecLfibWriter {
 public:
  using ExtFecLfibWriter::ExtFecLfibWriter;

  // The route has at most one external-FEC via.
  void lfibRouteIs(const Mpls::ConsolidatedLfibRoute& route) override;
  void lfibRouteDel(const Mpls::RouteKey& key) override;
  bool shouldCreateNewViaSet(const Mpls::ConsolidatedLfibRoute& route, const Mpls::LfibViaSet& present) const override;
};

}  // namespace MplsAgent
