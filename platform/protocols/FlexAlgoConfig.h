#pragma once
#include "platform/kiv/Attributes.h"

namespace FlexAlgo {

// The flexible algorithms are those from 128 to 255.
using AlgoId = uint8_t;

class Definition final : public Kiv::Entity {
 public:
  explicit Definition(AlgoId algoId) : algoId_(algoId) {}
  KIV_KEY(AlgoId, algoId)
  // Routes of this colour are steered into the algorithm's tunnels.
  KIV_VALUE(uint32_t, color)
  KIV_VALUE(bool, colorDefined)
};

// What the operator says of the flexible algorithms.
class Config final : public Kiv::Entity {
  KIV_ENTRIES(Definition, definition)
};

}  // namespace FlexAlgo
