#pragma once
#include "platform/kiv/value/Enum.h"

namespace Routing::Fib {

// Which protocol has found a route, and how. Other numbers belong to other protocols.
KIV_ENUM(RouteType, uint8_t,  //
         none = 0, ospfIntraArea = 15, ospfInterArea, ospfExternal1, ospfExternal2, ospfNssaExternal1,
         ospfNssaExternal2, isisLevel1 = 26, isisLevel2)

constexpr bool isOspf(RouteType type) {
  return type >= RouteType::ospfIntraArea && type <= RouteType::ospfNssaExternal2;
}

}  // namespace Routing::Fib
