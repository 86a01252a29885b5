#pragma once
#include <array>
#include <string>

#include "platform/kiv/value/Fields.h"

namespace Routing::Isis {

// Names a router in IS-IS. The default names none.
struct SystemId {
  std::array<uint8_t, 6> bytes{};
  KIV_FIELDS(Routing::Isis::SystemId, bytes)

  size_t hash() const;
  // "1720.1600.9009"
  std::string stringValue() const;
  void print(std::ostream& out) const;
};

}  // namespace Routing::Isis
