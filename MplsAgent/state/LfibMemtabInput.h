#pragma once
#include <string>

#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace MplsAgent {

// The LFIBs that are merged into one: that of each label source which takes part, whether this agent makes it or
// another one does. LabelSources and SrIgpReactor enter and withdraw them; none is ever null.
class LfibMemtabInput final : public Kiv::Entity {
 public:
  explicit LfibMemtabInput(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_MAP(Mpls::LFib::Source, Ptr<const Mpls::LfibStatus>, lfib)
};

}  // namespace MplsAgent
