#pragma once
#include "platform/srstatus/Status.h"

namespace Memtab::SegmentRouting {

// Both tables of prefix segments as one, by PrefixAlgoKey: algorithm 0 is in the first, all others in the second.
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
    if (key.algorithm) return infoOf(Status::prefixSegmentWithAlgoAttr::read(*status_, key));
    return infoOf(Status::prefixSegmentAttr::read(*status_, key.prefix));
  }

  // Calls f<Table>() with the attribute of each table.
  template <class F>
  static void tables(F f) {
    f.template operator()<Status::prefixSegmentAttr>();
    f.template operator()<Status::prefixSegmentWithAlgoAttr>();
  }

  // Any change may be made during the walk, and the walk be put off.
  struct End {};
  class Iterator {
   public:
    explicit Iterator(const Status& status)
        : plain_(status.prefixSegment().begin()), withAlgo_(status.prefixSegmentWithAlgo().begin()) {
      skipMisplaced();
    }
    PrefixSegmentWithAlgo operator*() const {
      if (!plain_.walk.valid()) return *withAlgo_;
      return {{(*plain_).prefix}, (*plain_).info};
    }
    void operator++() {
      if (plain_.walk.valid()) return ++plain_;
      ++withAlgo_;
      skipMisplaced();
    }
    bool operator!=(End) const { return plain_.walk.valid() || withAlgo_.walk.valid(); }

   private:
    void skipMisplaced() {
      while (withAlgo_.walk.valid() && (*withAlgo_).prefixAlgo.algorithm == 0) ++withAlgo_;
    }

    KivMemtab::TableRange<PrefixSegment>::Iterator plain_;
    KivMemtab::TableRange<PrefixSegmentWithAlgo>::Iterator withAlgo_;
  };
  Iterator begin() const { return Iterator(*status_); }
  End end() const { return {}; }

 private:
  static const PrefixSegmentInfo* infoOf(const auto* segment) { return segment ? &segment->info : nullptr; }

  Kiv::Ptr<const Status> status_;
};

}  // namespace Memtab::SegmentRouting
