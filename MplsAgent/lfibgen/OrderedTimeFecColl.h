#pragma once
#include <deque>

#include "platform/kiv/Attributes.h"
#include "platform/lumo/Assert.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/zok/TaskScheduler.h"

namespace MplsAgent {

struct TimeFecPair {
  Kiv::Seconds time = 0;
  Mpls::FwdEqvClass fec;
  bool operator==(const TimeFecPair&) const = default;
};

// FECs whose label routes are to be removed, each at its own time. The delay is the same for all FECs, so they are
// added in the order of their times.
class OrderedTimeFecColl {
 public:
  // The FEC must not be in the collection yet.
  void addTimeFec(Kiv::Seconds time, const Mpls::FwdEqvClass& fec) {
    LUMO_ASSERT(!fecTimeHas(fec));
    fecTime_.insert({fec, time});
    timeFecPair_.push_back({time, fec});
  }
  void delFec(const Mpls::FwdEqvClass& fec) {
    fecTime_.take(fec);
    if (!fecTimes()) timeFecPair_.clear();  // it holds only removed FECs now
  }

  bool fecTimeHas(const Mpls::FwdEqvClass& fec) const { return fecTime_.find(fec); }
  // When the FEC's routes are to be removed; kNever for a FEC that is not in the collection.
  Kiv::Seconds fecTime(const Mpls::FwdEqvClass& fec) const {
    const auto* member = fecTime_.find(fec);
    return member ? member->value : Kiv::kNever;
  }
  uint32_t fecTimes() const { return fecTime_.size(); }
  // The FEC that is due first, with its time; the empty FEC and kNever when the collection is empty.
  TimeFecPair first() {
    while (!timeFecPair_.empty() && fecTime(timeFecPair_.front().fec) != timeFecPair_.front().time)
      timeFecPair_.pop_front();
    return timeFecPair_.empty() ? TimeFecPair{Kiv::kNever, {}} : timeFecPair_.front();
  }

 private:
  Kiv::Map<Mpls::FwdEqvClass, Kiv::Seconds> fecTime_;
  std::deque<TimeFecPair> timeFecPair_;  // a removed FEC stays in until first() meets it
};

}  // namespace MplsAgent
