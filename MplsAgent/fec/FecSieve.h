#pragma once
#include <vector>

#include "platform/mpls/types/FwdEqvClass.h"

namespace MplsAgent {

// Remembers in one megabyte which FECs were added, however many, to spare a search for those that never were. mayHave()
// is true for each FEC that was added. When a million were, it is also true for about one in nine of the others.
class FecSieve {
 public:
  void add(const Mpls::FwdEqvClass& fec) {
    bits_.resize(kBits);
    bits_[fec.hash() % kBits] = true;
  }
  bool mayHave(const Mpls::FwdEqvClass& fec) const { return !bits_.empty() && bits_[fec.hash() % kBits]; }

 private:
  static constexpr size_t kBits = size_t{1} << 23;
  std::vector<bool> bits_;
};

}  // namespace MplsAgent
