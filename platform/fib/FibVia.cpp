#include "platform/fib/FibVia.h"

#include <ostream>

namespace Mpls {

void FibVia::print(std::ostream& out) const {
  out << nextHop << ' ' << intf;
  if (weight != 1) out << " weight " << weight;
}

}  // namespace Mpls
