#pragma once
#include <vector>

#include "platform/mpls/types/FwdEqvClass.h"

namespace MplsAgent {

// Remembers FECs in one megabyte, however many, to spare a search for those that were never added. It never forgets
// one. Of the others it takes about one in eight for added when it holds a million.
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
