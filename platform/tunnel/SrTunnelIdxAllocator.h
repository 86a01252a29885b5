#pragma once
#include <algorithm>
#include <cstdint>

#include "platform/lumo/Ptr.h"

namespace MplsHelper {

// Numbers the tunnels of a table. All machines that write to the table share one allocator, so no number comes twice.
class SrTunnelIdxAllocator final : public Lumo::Object {
 public:
  uint64_t getIdx() { return ++idx_; }
  // Makes getIdx() return only numbers above `idx` from now on.
  void setIdx(uint64_t idx) { idx_ = std::max(idx_, idx); }

 private:
  uint64_t idx_ = 0;
};

}  // namespace MplsHelper
