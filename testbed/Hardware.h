#pragma once
#include <functional>
#include <map>

#include "platform/mpls/hwstatus/LfibHwStatus.h"
#include "platform/routing/HardwareStatus.h"
#include "testbed/Published.h"

namespace Testbed {

// Plays the agent that programs the transit LFIB. It reports when it is told to: late, in part, or never.
struct Hardware {
  explicit Hardware(const Router& router)
      : capability(router.central<Mpls::Hardware::Capability>("routing/hardware/mpls/capability")),
        features(router.central<Routing::Hardware::Status>("routing/hardware/status")),
        status(router.shared<Mpls::LfibHwStatus>("hardware/mpls/lfib")),
        transit(router.transit) {}

  void routeIs(Zonet::MplsLabel label, bool programmed = true) const {
    status->unprogrammedRouteIs({{label}, !programmed});
  }
  // Reports what the LFIB holds as programmed, and takes back the reports of what has left it; of these entries only
  // those for which now() says so.
  void report(const std::function<bool()>& now = [] { return true; }) const;

  const Ptr<Mpls::Hardware::Capability> capability;
  const Ptr<Routing::Hardware::Status> features;
  const Ptr<Mpls::LfibHwStatus> status;
  const Ptr<const Mpls::LfibStatus> transit;
};

// The driver's table of the labels that end here, as its commands have made it.
struct Driver {
  struct Mapping {
    uint32_t vlanIpv4 = 0, vlanIpv6 = 0;
    bool cw = false, fl = false, dot1qXlate = false, l2Payload = false, strip = false;
    KIV_FIELDS(Testbed::Driver::Mapping, vlanIpv4, vlanIpv6, cw, fl, dot1qXlate, l2Payload, strip)
  };

  // Takes the commands that have come since the last call.
  void replay(const Router& router);

  std::map<uint32_t, Mapping> labels;
  std::map<std::pair<uint32_t, uint16_t>, uint16_t> vlans;  // by label and tag
};

// What other agents are told of the hardware, and what the agent makes up of the decapsulation LFIB:
// "system status: label 100 programmed".
Lines hardwareStatus(const Router& router);

}  // namespace Testbed
