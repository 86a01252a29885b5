#pragma once
#include <compare>
#include <cstdint>
#include <iosfwd>

#include "platform/kiv/value/Enum.h"
#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Fields.h"

namespace Zonet {

// A label of an MPLS packet, or one of two values that no packet carries: the default, "no label", and `luWithdraw`, by
// which BGP labeled unicast withdraws a label. A number beyond luWithdraw is a Kiv::RangeError.
class MplsLabel {
 public:
  static constexpr uint32_t ipv4ExplicitNull = 0;
  static constexpr uint32_t ipv6ExplicitNull = 2;
  static constexpr uint32_t implicitNull = 3;
  static constexpr uint32_t maxOnWire = 0xfffff;
  static constexpr uint32_t null = 0x100000;
  static constexpr uint32_t luWithdraw = 0x800000;

  static constexpr bool kTracedAsBytes = true;

  constexpr MplsLabel() = default;
  constexpr MplsLabel(uint32_t value) : value_(value) { Kiv::checkRange(value, 0, luWithdraw, "Zonet::MplsLabel"); }

  constexpr uint32_t value() const { return value_; }
  // Whether the label fits into the 20 bits that a packet has for it. Reserved labels do, implicitNull included.
  constexpr bool isOnWire() const { return value_ <= maxOnWire; }
  // Whether it differs from "no label".
  constexpr explicit operator bool() const { return value_ != null; }

  constexpr auto operator<=>(const MplsLabel&) const = default;
  // Labels are given out in a row. As their own hashes, they get neighbouring places in hashed tables.
  constexpr size_t hash() const { return value_; }

 private:
  uint32_t value_ = null;
};

// Writes the number, or "none".
std::ostream& operator<<(std::ostream&, MplsLabel);

// What happens to the label stack of a packet. `forward` leaves the incoming label in place.
KIV_ENUM(MplsLabelAction, uint8_t, push = 0, pop = 1, swap = 2, forward = 3, none = 15)

}  // namespace Zonet
