#pragma once
#include "platform/mpls/writer/ConsolidatedLfibRoute.h"
#include "platform/mpls/writer/LfibViaIndexAllocator.h"

// How a source of label routes fills its LFIB.
//
// The source hands over whole routes. The writer looks in the LFIB for the same vias and the same via set, writes what
// is missing (vias, then the via set, then the route, so that readers who follow a route find all of it), and takes
// away what no route uses any more. So a million routes over a handful of next hops need a handful of via sets.
//
// An LfibUsage, which lives as long as the LFIB, counts the uses of vias and via sets and finds them by content. It
// watches the LFIB itself, so a writer may be replaced at any time while its routes stay.

namespace Mpls {

class LfibUsage;

class LfibWriter : public Lumo::Object {
 public:
  explicit LfibWriter(Lumo::Ptr<LfibStatus> lfib);
  ~LfibWriter() override;

  const Lumo::Ptr<LfibStatus>& lfib() const { return lfib_; }

  // Afterwards the LFIB holds under the route's key exactly this route. An equal one writes nothing. Of more than 599
  // vias, the first 599 count.
  virtual void lfibRouteIs(const ConsolidatedLfibRoute& route);
  // An absent key changes nothing.
  virtual void lfibRouteDel(const RouteKey& key);
  // Empties the LFIB: also of the entries of other writers and of reserved vias and via sets.
  void lfibRouteDelAll();

  Lumo::Ptr<LfibViaIndexAllocator> indexAllocator(LFib::Source source) const;

  // Delete a via set or a via, unless it is reserved or a route uses it.
  void maybeDelLfibViaSet(const LfibViaSetKey& key);
  void maybeDelLfibVia(const LfibViaKey& key);

  // What a derived writer may decide. It may reserve vias and via sets: these stay in the LFIB even when no route uses
  // them. This writer reserves none.

  // The via set that a route is to use for its vias or, with `backup`, whose vias it is to use as backups. The default
  // key: none is reserved.
  virtual LfibViaSetKey maybeGetReservedViaSetKey(const ConsolidatedLfibRoute&, bool /*backup*/) { return {}; }
  virtual LfibViaKey maybeGetReservedIpLookupViaKey(const LfibIpLookupVia&) { return {}; }
  // A via or via set is neither changed nor deleted while it is reserved. lfibRouteDelAll() calls the two DelAll
  // functions to end all reservations, and then deletes these entries too.
  virtual bool isReservedViaSetKey(const LfibViaSetKey&) const { return false; }
  virtual bool isReservedViaKey(const LfibViaKey&) const { return false; }
  virtual void reservedViaSetKeyDelAll() {}
  virtual void reservedViaKeyDelAll() {}
  // Whether a route that is alone on a via set must leave it when its vias change, rather than have it rewritten.
  virtual bool shouldCreateNewViaSet(const ConsolidatedLfibRoute&, const LfibViaSet& /*present*/) const {
    return false;
  }
  // Whether a via set goes when its last route has left it.
  virtual bool canDeleteOldViaSet(const LfibViaSetKey&) const { return true; }

 private:
  // The via set for a route that now has `present`: an existing one with the same vias, `present` with its vias
  // replaced, or a new one.
  LfibViaSetKey viaSetFor(const ConsolidatedLfibRoute& route, const LfibViaSetKey& present);
  // Writes those vias of a route that the LFIB lacks, and returns all of them as a via set that has no number yet.
  LfibViaSet viasOf(const ConsolidatedLfibRoute& route);
  template <class Table, class Vias>
  void addVias(const Vias& vias, LfibViaType type, LfibViaSet& viaSet);
  template <class Table, class Via>
  LfibViaKey viaKeyFor(const Via& via, LfibViaKey kind);
  // To be called when a route has left the via set: deletes what no route uses any more.
  void leaveViaSet(const LfibViaSetKey& key);
  void dropVias(const LfibViaSet& gone);

  const Lumo::Ptr<LfibStatus> lfib_;
  const Lumo::Ptr<LfibUsage> usage_;
};

// A writer that reserves nothing.
Lumo::Ptr<LfibWriter> lfibWriterFactory(const Lumo::Ptr<LfibStatus>& lfib);

}  // namespace Mpls
