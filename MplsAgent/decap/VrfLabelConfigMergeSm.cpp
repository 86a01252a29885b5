#include "MplsAgent/decap/VrfLabelConfigMergeSm.h"

#include "MplsAgent/state/LabelRoute.h"
#include "platform/kiv/system/Log.h"
#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("VrfLabelConfigMergeSm");

using Labels = Mpls::VrfLabelConfigInput::vrfLabelAttr;

static constexpr Kiv::LogHandle kVrfLabelConflict{"ROUTING_MPLS_VRF_LABEL_CONFLICT", Kiv::LogSeverity::warning,
                                                  "VRF label %u cannot be programmed",
                                                  "VRF label has configuration at multiple sources.",
                                                  "Remove configuration for this VRF label from all but one source."};

VrfLabelConfigMergeSm::VrfLabelConfigMergeSm(Ptr<Mpls::VrfLabelConfig> mergedConfig, Ptr<const Kiv::Dir> configDir,
                                             Input cliConfig, Ptr<Zok::TaskScheduler> scheduler)
    : mergedConfig_(std::move(mergedConfig)),
      configDir_(std::move(configDir)),
      cliConfig_(std::move(cliConfig)),
      walks_(this, std::move(scheduler), "VrfLabelConfigMergeSm") {
  handleConfigSource({cliConfig_->name()}, cliConfig_);
  followEach<Kiv::Dir::entityPtrAttr>(
      configDir_, [this](const std::string& name, const auto& now, const auto&) { handleConfigDirEntry(name, now); });
}

void VrfLabelConfigMergeSm::handleInitialized() {
  TRACE_HANDLER();
  LUMO_ASSERT(!mergedConfig_->vrfLabels() && "merged config should not have any routes on startup");
  LUMO_ASSERT(!mergedConfig_->ready() && "merged config should not be ready on startup");
  walks_.then([this] { mergedConfig_->readyIs(true); });
}

void VrfLabelConfigMergeSm::handleConfigDirEntry(const std::string& name, const Ptr<Kiv::Entity>& entity) {
  TRACE_HANDLER("name {}", name);
  const Source source{name, true};
  const bool registered = config_.contains(source);
  if (registered) configDel(source);
  if (const Input input = Lumo::cast<Mpls::VrfLabelConfigInput>(entity)) {
    handleConfigSource(source, input);
  } else if (entity) {
    TRACE_AT(1, "Incorrect type seen inside entityPtr collection with name {}", name);
  } else if (!registered) {
    TRACE_DECISION("Name {} is not actually present yet", name);
    TRACE_AT(1, "unhandled config-input removal of entry {}", name);
  }
}

void VrfLabelConfigMergeSm::handleConfigSource(const Source& source, const Input& input) {
  TRACE_HANDLER("source {}", source.name);
  config_[source] = input;
  const auto handle = [this, name = source.name](Zonet::MplsLabel label) { handleConfigEntry(name, label); };
  watch<Labels>(input, handle);
  walks_.add(ascendingLabels<Labels>(*input), handle);
}

// Looks again at all merged labels and at all conflicts. To go through the input's own labels would not do: it may be
// emptied before the walk reaches them.
void VrfLabelConfigMergeSm::configDel(const Source& source) {
  config_.erase(source);
  walks_.addOnce(mergedConfig_->vrfLabel(), [this](const Mpls::VrfLabel& entry) { setOutputForEntry(entry.label); });
  walks_.addOnce(Kiv::Range(conflicts_), [this](const auto& conflict) { setOutputForEntry(conflict.k); });
}

void VrfLabelConfigMergeSm::handleConfigEntry(const std::string& source, Zonet::MplsLabel label) {
  TRACE_HANDLER("source {} label {}", source, label);
  if (label.isOnWire())
    setOutputForEntry(label);
  else
    TRACE_AT(1, "no packet can carry label {} of source {}", label, source);
}

void VrfLabelConfigMergeSm::setOutputForEntry(Zonet::MplsLabel label) {
  TRACE_HANDLER("label {}", label);
  const Mpls::VrfLabel* priorityEntry = nullptr;
  const Source* chosen = nullptr;
  bool conflict = false;
  Entries entries;
  for (const auto& [source, input] : config_) {
    const Mpls::VrfLabel* entry = Labels::read(*input, label);
    if (!entry) continue;
    TRACE_DECISION("activeSource {} activeEntry {} !priorityEntry {} !dynamic {}", source.name, entry->vrfName,
                   !priorityEntry, !entry->dynamic);
    entries.emplace_back(input, *entry);
    conflict = priorityEntry && entry->dynamic;
    if (conflict) continue;
    priorityEntry = entry;
    chosen = &source;
    if (!entry->dynamic) break;
  }

  bool isNews = false;
  if (!conflict)
    conflicts_.take(label);
  else if (auto* known = conflicts_.find(label))
    isNews = std::exchange(known->value, entries) != entries;
  else
    isNews = conflicts_.add({label, entries});

  if (priorityEntry && !conflict) {
    TRACE_DECISION("add merged config entry for {} from source {}", label, chosen->name);
    mergedConfig_->vrfLabelIs(*priorityEntry);
  } else {
    TRACE_DECISION("removed entry for {}", label);
    mergedConfig_->vrfLabelDel(label);
    if (isNews) Kiv::log(kVrfLabelConflict, label.value());
  }
}

}  // namespace MplsAgent
