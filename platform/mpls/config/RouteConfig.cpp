/*
 * Renders the name of a static route as text.
 */
#include "platform/mpls/config/RouteConfig.h"

#include <ostream>

namespace Mpls {

// The conversion prints the metric as a number even if RouteMetric is a character type.
void RouteKeyAndMetric::print(std::ostream& out) const { out << routeKey.label << " metric " << unsigned{metric}; }

}  // namespace Mpls
