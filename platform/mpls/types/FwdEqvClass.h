#pragma once
#include "platform/zonet/IpGenPrefix.h"

namespace Mpls {

KIV_ENUM(FecType, uint8_t, prefix = 0, prefixAlgo = 3)
constexpr FecType prefixAlgoFec() { return FecType::prefixAlgo; }

// A forwarding equivalence class (FEC): the packets that share a label, here those to one prefix, or to one prefix
// along the paths of one algorithm. It is the key of the largest tables, so it takes 20 bytes and allocates nothing.
// The default, the FEC of the default prefix, stands for "no FEC".
class FwdEqvClass {
 public:
  static constexpr bool kTracedAsBytes = true;

  FwdEqvClass() = default;
  FwdEqvClass(const Zonet::IpGenPrefix& prefix) : prefix_(prefix) {}
  // From "10.0.0.1/32" or "10.0.0.1/32 algorithm 128". Anything else is a Kiv::RangeError.
  explicit FwdEqvClass(std::string_view text);
  static FwdEqvClass prefixAlgoFec(const Zonet::IpGenPrefix& prefix, uint8_t algorithm) {
    FwdEqvClass fec(prefix);
    fec.type_ = FecType::prefixAlgo;
    fec.algorithm_ = algorithm;
    return fec;
  }

  FecType fecType() const { return type_; }
  const Zonet::IpGenPrefix& prefix() const { return prefix_; }
  uint8_t algoId() const { return algorithm_; }
  explicit operator bool() const { return *this != FwdEqvClass(); }
  std::string stringValue() const;

  auto operator<=>(const FwdEqvClass&) const = default;
  size_t hash() const { return prefix_.hash(static_cast<uint64_t>(type_) << 8 | algorithm_); }

 private:
  FecType type_ = FecType::prefix;
  uint8_t algorithm_ = 0;
  Zonet::IpGenPrefix prefix_;
};

std::ostream& operator<<(std::ostream&, const FwdEqvClass&);

}  // namespace Mpls
