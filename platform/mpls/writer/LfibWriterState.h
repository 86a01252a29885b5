#pragma once
#include <map>

#include "platform/mpls/writer/LfibUsage.h"
#include "platform/mpls/writer/LfibViaIndexAllocator.h"

namespace Mpls {

// What all writers of an LFIB share. It lives as long as the LFIB.
struct LfibWriterState final : Lumo::Object {
  static LfibWriterState& of(const Lumo::Ptr<LfibStatus>& lfib);

  std::map<LFib::Source, Lumo::Ptr<LfibViaIndexAllocator>> allocators;
  Lumo::Ptr<LfibUsage> usage;  // null until the first LfibWriter
};

}  // namespace Mpls
