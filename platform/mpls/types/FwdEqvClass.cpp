#include "platform/mpls/types/FwdEqvClass.h"

#include <ostream>

namespace Mpls {

std::ostream& operator<<(std::ostream& out, const FwdEqvClass& fec) {
  out << fec.prefix();
  if (fec.fecType() == prefixAlgoFec()) out << " algorithm " << unsigned{fec.algoId()};
  return out;
}

}  // namespace Mpls
