/*
 * Handles three separate views of the hardware: reports about the transit LFIB, label maps rebuilt
 * from the driver's commands, and the published status as lines of text. They share no state.
 */
#include "testbed/Hardware.h"

#include "platform/kiv/value/Text.h"

namespace Testbed {

using namespace Mpls;

// now() is asked just before each write or deletion and not for entries that need none, so a
// function that counts its calls can cut the report off at any point. New reports come before the
// removal of old ones.
void Hardware::report(const std::function<bool()>& now) const {
  std::set<MulticastLfibViaInfoKey> copies;
  for (const LfibViaSet& viaSet : transit->viaSet()) {
    // Multicast is reported for each via of a set, not for the set as a whole. The pairs are
    // collected without asking now(), so that the last loop does not mistake a report that was
    // held back for a stale one.
    if (viaSet.key().isMulticast())
      for (const LfibViaKey& via : viaSet.viaKey()) copies.insert({viaSet.key(), via});
    else if (now())
      status->viaSetIs({viaSet.key(), true});
  }
  for (const auto& copy : copies)
    if (now()) status->mcastViaIs({copy, true});
  for (const LfibRoute& route : transit->lfibRoute())
    if (now()) routeIs(route.routeKey.label);

  for (const auto& info : status->unprogrammedRoute())
    if (!transit->lfibRouteHas(info.key()) && now()) status->unprogrammedRouteDel(info.key());
  for (const auto& info : status->viaSet())
    if (!transit->viaSetHas(info.key()) && now()) status->viaSetDel(info.key());
  for (const auto& info : status->mcastVia())
    if (!copies.contains(info.key()) && now()) status->mcastViaDel(info.key());
}

void Driver::replay(const Router& router) {
  for (const std::string& command : router.host.driver()->takeCommands()) {
    std::istringstream words(command);
    std::string name;
    uint32_t label = 0;
    words >> name >> label;
    if (name == "vpn_label_vlan_id_map") {
      Mapping& mapping = labels[label];
      // Reads the words in the order of the fields: after the label, "7 8 0 1 0 0 0" sets vlanIpv4
      // to 7, vlanIpv6 to 8 and fl to true.
      mapping.withFields([&](auto&... field) { (words >> ... >> field); });
      if (!mapping) labels.erase(label);
    } else if (name == "labeltag_vlan_map") {
      uint16_t tag = 0;
      bool add = false;
      words >> tag;
      // The tag is part of the key and so has to be read before this line. The entry is made even
      // for a removal, then erased once the flag is known.
      words >> vlans[{label, tag}] >> add;
      if (!add) vlans.erase({label, tag});
    }
  }
}

Lines hardwareStatus(const Router& router) {
  Lines lines;
  for (const std::string name : {"decap", "system"}) {
    const auto status = router.shared<LfibHwStatus>("mpls/" + name + "LfibHwStatus");
    const auto add = [&](const auto& info, const auto&... what) {
      lines.insert(text(name, " status: ", what..., info.isProgrammed() ? " programmed" : " not programmed"));
    };
    for (const auto& info : status->unprogrammedRoute()) add(info, "label ", info.key());
    for (const auto& info : status->viaSet()) add(info, "via set ", info.key());
    for (const auto& info : status->mcastVia()) add(info, "via ", info.key().viaKey, " of set ", info.key().viaSetKey);
  }
  return lines;
}

}  // namespace Testbed
