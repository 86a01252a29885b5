#pragma once
#include <set>
#include <string>

#include "testbed/Router.h"

// What the agent publishes, in a network engineer's words: a line for each thing. The numbers of via sets and vias,
// which the agent is free to choose, don't show.
namespace Testbed {

// "swap 200 to 10.0.1.2 on Ethernet1", "IPv4 lookup in VRF red", ...; "missing via" when the LFIB lacks it.
std::string describe(const Mpls::LfibStatus& lfib, const Mpls::LfibViaKey& via);
// Its vias in the order of their texts, then its backup vias.
std::string describe(const Mpls::LfibStatus& lfib, const Mpls::LfibViaSetKey& viaSet);
// "label 100 (ldp, 10.0.0.1/32): swap 200 to 10.0.1.2 on Ethernet1"; "no route" when the LFIB has none.
std::string describe(const Mpls::LfibStatus& lfib, Zonet::MplsLabel label);

// The routes of the four LFIBs: "transit label 100 (ldp, ...".
Lines labelRoutes(const Router& router);
// The entries of all tunnel tables.
Lines tunnels(const Router& router);
// The same without the ids, which depend on history: "ldp tunnel to 10.0.0.1/32: ...".
std::multiset<std::string> tunnelsWithoutIds(const Router& router);
// The labels of prefix segments, this router's and its peers'.
Lines srBindings(const Router& router);
// What the resolvers are asked.
Lines requests(const Router& router);
// The agent as a client of the CSPF service, and what it asks there.
Lines cspfRequests(const Router& router);
// The segments that have a repair path.
Lines protectedSegments(const Router& router);
// Which label sources make routes from label bindings.
Lines labelSources(const Router& router);
// The stages of a switchover that are complete.
Lines stages(const Router& router);

}  // namespace Testbed
