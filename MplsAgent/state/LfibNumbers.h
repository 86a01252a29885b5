#pragma once
#include <array>
#include <initializer_list>

#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/writer/LfibViaIndexAllocator.h"

namespace MplsAgent {

// Sees to it that no label source gives two vias, or two via sets, one number. When the LFIB of a source ends, or is
// lost in a crash, its entries are still in other LFIBs for a while. So the next one of the source goes on after them.
class LfibNumbers final : public Lumo::Object {
 public:
  using Source = Mpls::LFib::Source;

  // The outputs hold what an earlier run has left.
  explicit LfibNumbers(std::initializer_list<Ptr<Mpls::LfibStatus>> outputs);

  void handleLfibBegin(Source source, const Ptr<Mpls::LfibStatus>& lfib) const;
  void handleLfibEnd(Source source, const Ptr<Mpls::LfibStatus>& lfib);

 private:
  const std::vector<Ptr<const Mpls::LfibStatus>> outputs_;
  std::array<Mpls::LfibViaIndexAllocator::Numbers, 256> last_;  // by source
};

}  // namespace MplsAgent
