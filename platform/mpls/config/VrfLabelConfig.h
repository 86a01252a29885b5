#pragma once
#include "platform/memtab/Table.h"
#include "platform/routing/VrfName.h"
#include "platform/zonet/MplsLabel.h"

namespace Mpls {

// An incoming label that this router takes off, to look the packet up in the IP routes of a VRF.
struct VrfLabel {
  Zonet::MplsLabel label;
  L3::VrfName vrfName;
  bool dynamic = false;  // handed out by a protocol, not by the operator
  uint8_t flags = 0;     // for the producer's own use
  KIV_FIELDS(Mpls::VrfLabel, label, vrfName, dynamic, flags)
  const Zonet::MplsLabel& key() const { return label; }
};

// The VRF labels of one producer: "routing/mpls/vrfLabel/input/cli", each entry of ".../input/dynamic", and
// "routing/mpls/multicast/vrfLabel/input/cli".
class VrfLabelConfigInput final : public Kiv::Entity {
 public:
  explicit VrfLabelConfigInput(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_TABLE(VrfLabel, vrfLabel)
};

// The unicast VRF labels of all producers, each once. A label that several protocols have handed out, and that the
// operator has not configured, is left out.
class VrfLabelConfig final : public Kiv::Entity {
 public:
  explicit VrfLabelConfig(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_TABLE(VrfLabel, vrfLabel)
  // Set when the labels that the producers had at the start have been merged.
  KIV_VALUE(bool, ready)
};

}  // namespace Mpls
