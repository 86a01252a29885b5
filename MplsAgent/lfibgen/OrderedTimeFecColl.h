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
  // The FEC must not be in.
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
  // kNever for a FEC that is not in.
  Kiv::Seconds fecTime(const Mpls::FwdEqvClass& fec) const {
    const auto* member = fecTime_.find(fec);
    return member ? member->value : Kiv::kNever;
  }
  uint32_t fecTimes() const { return fecTime_.size(); }
  // The one that is due first: kNever and no FEC when none is in.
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
