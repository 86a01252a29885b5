#pragma once
#include <array>
#include <initializer_list>

#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/writer/LfibViaIndexAllocator.h"

namespace MplsAgent {

// Sees to it that no label source gives two vias, or two via sets, the same number. When the LFIB of a source ends, or
// is lost in a crash, copies of its entries stay in the output LFIBs for a while. So the source's next LFIB begins with
// the numbers after theirs.
class LfibNumbers final : public Lumo::Object {
 public:
  using Source = Mpls::LFib::Source;

  // `outputs` are the output LFIBs, with the entries that an earlier run has left there.
  explicit LfibNumbers(std::initializer_list<Ptr<Mpls::LfibStatus>> outputs);

  void handleLfibBegin(Source source, const Ptr<Mpls::LfibStatus>& lfib) const;
  void handleLfibEnd(Source source, const Ptr<Mpls::LfibStatus>& lfib);

 private:
  const std::vector<Ptr<const Mpls::LfibStatus>> outputs_;
  std::array<Mpls::LfibViaIndexAllocator::Numbers, 256> last_;  // the numbers that each source gave out last
};

}  // namespace MplsAgent
