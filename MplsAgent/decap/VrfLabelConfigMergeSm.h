#pragma once
#include <map>
#include <vector>

#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/Dir.h"
#include "platform/mpls/config/VrfLabelConfig.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Merges the VRF labels of the command line and of the producers in a directory.
//
// If a label has entries that are not dynamic, the one whose source's name comes first wins. If all its entries are
// dynamic, there must be only one: several are a conflict, and the label is left out. A conflict is logged when it
// arises, and again whenever one of its entries comes, changes or goes.
//
// A single change is merged in its own notice; an input that comes, goes or is replaced, in slices of the event loop.
class VrfLabelConfigMergeSm final : public Kiv::StateMachine {
 public:
  // `mergedConfig` must be empty, and not ready: this machine makes it ready when all inputs have been merged.
  VrfLabelConfigMergeSm(Ptr<Mpls::VrfLabelConfig> mergedConfig, Ptr<const Kiv::Dir> configDir,
                        Ptr<const Mpls::VrfLabelConfigInput> cliConfig, Ptr<Zok::TaskScheduler> scheduler);

 private:
  // ofDirectory tells the command line apart from a producer in the directory that has the same name.
  struct Source {
    std::string name;
    bool ofDirectory = false;
    auto operator<=>(const Source&) const = default;
  };
  using Input = Ptr<const Mpls::VrfLabelConfigInput>;
  // The entries of one label, each with its input: those of a producer that has been replaced are new ones.
  using Entries = std::vector<std::pair<Input, Mpls::VrfLabel>>;

  void handleInitialized() override;
  void handleConfigDirEntry(const std::string& name, const Ptr<Kiv::Entity>& entity);
  void handleConfigSource(const Source& source, const Input& input);
  void handleConfigEntry(const std::string& source, Zonet::MplsLabel label);
  void configDel(const Source& source);
  void setOutputForEntry(Zonet::MplsLabel label);

  const Ptr<Mpls::VrfLabelConfig> mergedConfig_;
  const Ptr<const Kiv::Dir> configDir_;
  const Input cliConfig_;
  std::map<Source, Input> config_;
  Kiv::Map<Zonet::MplsLabel, Entries> conflicts_;  // with the entries last logged
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
