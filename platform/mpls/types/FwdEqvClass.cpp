/*
 * Converts a FEC to text and back, with one separator shared by both directions.
 */
#include "platform/mpls/types/FwdEqvClass.h"

#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Number.h"
#include "platform/trace/Arguments.h"

TRACE_BYTES_OF(Mpls::FwdEqvClass)

namespace Mpls {

constexpr std::string_view kAlgorithm = " algorithm ";

FwdEqvClass::FwdEqvClass(std::string_view text) {
  auto end = text.find(kAlgorithm);
  prefix_ = Zonet::IpGenPrefix(text.substr(0, end));
  if (end == text.npos) return;
  text.remove_prefix(end + kAlgorithm.size());
  type_ = FecType::prefixAlgo;
  if (!Kiv::textToNumber(text, algorithm_)) throw Kiv::RangeError("'" + std::string(text) + "' is no algorithm");
}

std::string FwdEqvClass::stringValue() const {
  std::string text = prefix_.stringValue();
  // Tests the type, not the number, so a prefixAlgo FEC with algorithm 0 differs from the plain
  // one in text too.
  if (type_ == FecType::prefixAlgo) text.append(kAlgorithm).append(std::to_string(algorithm_));
  return text;
}

std::ostream& operator<<(std::ostream& out, const FwdEqvClass& fec) {
  return Kiv::write(out, fec ? fec.stringValue() : "none");
}

}  // namespace Mpls
