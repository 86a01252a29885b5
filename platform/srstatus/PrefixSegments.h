#pragma once
#include "platform/srstatus/Status.h"

namespace Memtab::SegmentRouting {

// Joins the two tables of prefix segments, Status::prefixSegment for algorithm 0 and Status::prefixSegmentWithAlgo for
// all others, into one by PrefixAlgoKey. Should prefixSegmentWithAlgo have a segment of algorithm 0 too, find() prefers
// the one in prefixSegment, findLast() the one in prefixSegmentWithAlgo, and a walk meets both.
//
//   segments.find(key)
//   for (const PrefixSegmentWithAlgo& segment : segments) ...
//   PrefixSegments::tables([&]<class Table>() {
//     watch<Table>(status, [this](const auto& key) { handleSegment(PrefixAlgoKey::of(key)); });
//   });
class PrefixSegments {
 public:
  explicit PrefixSegments(Kiv::Ptr<const Status> status) : status_(std::move(status)) {}

  // Null when there is no such segment; valid until the tables next change.
  const PrefixSegmentInfo* find(const PrefixAlgoKey& key) const {
    const PrefixSegmentInfo* plain = key.algorithm ? nullptr : entry(key.prefix);
    return plain ? plain : entry(key);
  }
  const PrefixSegmentInfo* findLast(const PrefixAlgoKey& key) const {
    const PrefixSegmentInfo* withAlgo = entry(key);
    return withAlgo || key.algorithm ? withAlgo : entry(key.prefix);
  }
  // The entry in the one table that has keys of this type.
  const PrefixSegmentInfo* entry(const Zonet::IpGenPrefix& prefix) const {
    const PrefixSegment* segment = Status::prefixSegmentAttr::read(*status_, prefix);
    return segment ? &segment->info : nullptr;
  }
  const PrefixSegmentInfo* entry(const PrefixAlgoKey& key) const {
    const PrefixSegmentWithAlgo* segment = Status::prefixSegmentWithAlgoAttr::read(*status_, key);
    return segment ? &segment->info : nullptr;
  }

  // Calls f<Table>() with the attribute of each table.
  template <class F>
  static void tables(F f) {
    f.template operator()<Status::prefixSegmentAttr>();
    f.template operator()<Status::prefixSegmentWithAlgoAttr>();
  }

  // The tables may change during the walk, and the walk may pause between turns of the event loop.
  struct End {};
  class Iterator {
   public:
    explicit Iterator(const Status& status)
        : plain_(status.prefixSegment().begin()), withAlgo_(status.prefixSegmentWithAlgo().begin()) {}
    PrefixSegmentWithAlgo operator*() const {
      if (!plain_.walk.valid()) return *withAlgo_;
      return {{(*plain_).prefix}, (*plain_).info};
    }
    void operator++() {
      if (plain_.walk.valid()) return ++plain_;
      ++withAlgo_;
    }
    bool operator!=(End) const { return plain_.walk.valid() || withAlgo_.walk.valid(); }

   private:
    KivMemtab::TableRange<PrefixSegment>::Iterator plain_;
    KivMemtab::TableRange<PrefixSegmentWithAlgo>::Iterator withAlgo_;
  };
  Iterator begin() const { return Iterator(*status_); }
  End end() const { return {}; }

 private:
  Kiv::Ptr<const Status> status_;
};

}  // namespace Memtab::SegmentRouting
