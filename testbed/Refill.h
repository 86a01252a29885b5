#pragma once
#include <vector>

#include "platform/fib/ForwardingStatus.h"
#include "platform/fib/RouteStatus.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/srstatus/Status.h"
#include "testbed/Router.h"

namespace Testbed {

// What the writer of a table says after a switchover, of the collections that the agent waits for.
struct Refill {
  using Control = KivMemtab::CollectionControl;

  explicit Refill(const CommonLibMemtab::LabelBindingTable& t)
      : controls{&t.localLbtLabelControl(),      &t.localLbtAdvertisedToControl(), &t.localLbtFilteredFecControl(),
                 &t.localLbtLastUpdateControl(), &t.peerLbtLabelControl(),         &t.peerLbtFilteredFecControl(),
                 &t.peerLbtLastUpdateControl()} {}
  explicit Refill(const Memtab::SegmentRouting::Status& t)
      : controls{&t.prefixSegmentControl(), &t.globalBlockControl(), &t.srRouteControl()} {}
  explicit Refill(const Mpls::LfibStatus& t)
      : controls{&t.lfibRouteControl(), &t.viaSetControl(), &t.ipLookupViaControl()} {}
  explicit Refill(const Memtab::Fib::RouteTable& t) : controls{&t.routeControl()} {}
  explicit Refill(const Memtab::Fib::AdjacencyTable& t) : controls{&t.fecControl()} {}

  // It is going to fill them.
  void begin() const {
    for (Control* control : controls) {
      control->controlReadyIs(false);
      control->quiescedIs(false);
      control->existsIs(true);
    }
  }
  // It has filled them, but for the last so many.
  void complete(size_t butFor = 0) const {
    for (size_t i = 0; i + butFor < controls.size(); ++i) {
      controls[i]->controlReadyIs(true);
      controls[i]->quiescedIs(true);
    }
  }

  std::vector<Control*> controls;
};

}  // namespace Testbed
