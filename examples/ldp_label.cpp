// The life of one LDP label. Runs the MPLS agent in a host, plays the agents around it, and prints after each step what
// the MPLS agent did.
#include <filesystem>
#include <iostream>
#include <set>

#include "platform/host/Host.h"
#include "platform/kiv/value/Text.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/protocols/LdpStatusColl.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/tunnel/IgpTunnelTable.h"

namespace {

using Kiv::Access;

// Shows an agent's work as differences between snapshots. After an event it lets the agent finish,
// prints the driver's commands, turns the published tables into lines of text and compares these
// with the lines of the step before. It keeps a reference to the host, which therefore has to
// outlive it.
class Story {
 public:
  explicit Story(AgentBase::Host& host) : host_(host) {}

  // Runs the event loop until all is done, and tells what has changed.
  void step(const std::string& event) {
    // The tables may be read only after the loop has come to rest. Otherwise a snapshot could
    // catch the agent halfway, and the rest of its reaction would be told under the next event.
    host_.scheduler()->runUntilIdle();
    std::cout << event << '\n';
    for (const auto& command : host_.driver()->takeCommands()) std::cout << "  > driver: " << command << '\n';
    // Lines are compared as whole texts, so an entry that changes shows up as one line withdrawn
    // and another published. The sets are sorted, which keeps the output independent of the order
    // in the tables.
    const std::set<std::string> now = present();
    for (const auto& line : shown_)
      if (!now.contains(line)) std::cout << "  - " << line << '\n';
    for (const auto& line : now)
      if (!shown_.contains(line)) std::cout << "  + " << line << '\n';
    shown_ = now;
  }

 private:
  // Streams its arguments one after the other through a fold expression, so a type needs no more
  // than an operator<< to be used in a line.
  template <class... T>
  static std::string text(const T&... parts) {
    std::ostringstream out;
    (out << ... << parts);
    return out.str();
  }

  // What the agent publishes.
  std::set<std::string> present() const {
    std::set<std::string> lines;
    for (const auto& source : apiStatus_->extraForwardingInfo()) lines.insert(text("label source ", source.source()));
    // The VRF is not part of the line: the same address asked for in two VRFs gives one line,
    // which goes when the last of them gives it up.
    for (const auto& vrf : requests_->vrf())
      for (const auto& address : vrf.nexthop()) lines.insert(text("question to the resolver: the way to ", address));
    // A line stands for one via of a tunnel, so a tunnel without vias is not shown.
    for (const auto& tunnel : tunnels_->entry())
      for (const auto& via : tunnel.via)
        lines.insert(text("tunnel ", tunnel.tunnelId, " to ", tunnel.tep, ": ", via.nextHop, " on ", via.intf, ", ",
                          via.labelOperation.action, ' ', via.labelOperation.labelStack));
    // A route holds the key of its via set, and the set holds the keys of its vias, so next hop
    // and label take two further lookups. Several vias give several lines with the same route
    // label.
    for (const auto& route : hardware_->lfibRoute()) {
      const auto viaSet = hardware_->viaSet(route.viaSetKey);
      for (const auto& key : viaSet.viaKey()) {
        const auto via = hardware_->mplsVia(key);
        lines.insert(text("hardware route for label ", route.routeKey, ": ", via.nextHop, " on ", via.intf, ", ",
                          via.labelAction, ' ', via.labelStack));
      }
    }
    return lines;
  }

  template <class T>
  static Kiv::Ptr<const T> read(const Kiv::Ptr<Kiv::EntityManager>& store, const std::string& path) {
    return store->mount<T>(path, Access::read);
  }

  // Has to stay the first member: members are initialized in the order of their declaration, and
  // the mounts below already use it.
  AgentBase::Host& host_;
  const Kiv::Ptr<const Mpls::Api::Status> apiStatus_ = read<Mpls::Api::Status>(host_.corestore(), "mpls/status");
  // The last part of the path names the client whose questions these are. tell() writes the
  // answers under the same name.
  const Kiv::Ptr<const Routing::NexthopConfig> requests_ =
      read<Routing::NexthopConfig>(host_.corestore(), "l3/nexthop-resolver/config/mplsLfibLdp");
  const Kiv::Ptr<const Tunnel::TunnelTable::LdpTunnelTable> tunnels_ =
      read<Tunnel::TunnelTable::LdpTunnelTable>(host_.sharedMemory(), "tunnel/tunnelTable/ldp");
  const Kiv::Ptr<const Mpls::LfibStatus> hardware_ = read<Mpls::LfibStatus>(host_.sharedMemory(), "mpls/transitLfib");
  // Empty at first, so the first step prints whatever is there as newly published.
  std::set<std::string> shown_;
};

// Plays the operator, LDP and the resolver by writing the tables that the agent reads. The order
// of the events matters: the label route needs the local label, the peer's label and the way to
// the prefix, and the steps supply them one by one.
void tell(AgentBase::Host& host) {
  const auto config = host.corestore()->mount<Mpls::Config>("routing/mpls/config", Access::write);
  const auto ldpStatus = host.corestore()->mount<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl", Access::write);
  const auto bindings =
      host.sharedMemory()->mount<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/ldp", Access::write);
  const auto answers =
      host.corestore()->mount<Routing::NexthopStatus>("l3/nexthop-resolver/status/mplsLfibLdp", Access::write);
  const auto ways = host.corestore()->mount<Routing::NexthopResolverForwardingStatus>(
      "l3/nexthop-resolver/forwardingStatus", Access::write);

  const Mpls::FwdEqvClass fec("10.0.0.1/32");
  const Zonet::IpGenAddr address("10.0.0.1"), nextHop("10.0.1.2");
  const Ldp::LdpIdentifier peer{.lsrId = {2, 2, 2, 2}};
  const CommonLibMemtab::LocalLbtLabelKey label{fec, {100}};
  // The label belongs to the key, so deleting the binding later takes the same FEC, router and
  // label 200 as adding it did.
  const CommonLibMemtab::PeerLbtLabelKey peerLabel{{.rtrIdValue = peer.lsrId}, fec, {200}};

  std::cout << "What happens, and what the MPLS agent does: + it publishes, - it withdraws, > it commands.\n\n";
  Story story(host);
  story.step("The agent starts.");

  config->mplsRoutingIs(true);
  story.step("The operator switches MPLS on.");

  const auto neighbours = Lumo::make<Ldp::LdpIdIntfIpMappingTable>();
  neighbours->intfIpToLdpIdIs(nextHop, peer);
  ldpStatus->grStatusIs(L3::DEFAULT_NS)->mappingTableIs(neighbours);
  story.step("LDP finds the router 2.2.2.2 behind 10.0.1.2.");

  bindings->localLbtLabelIs(label);
  story.step("LDP takes packets to 10.0.0.1 under label 100.");

  bindings->peerLbtLabelIs(peerLabel);
  story.step("Router 2.2.2.2 takes them under label 200.");

  ways->vrfIs(L3::DEFAULT_NS)->nexthopResolverIdViaIs({7}, {{.nextHop = nextHop, .intf = Zonet::IntfId("Ethernet1")}});
  answers->vrfIs(L3::DEFAULT_NS)
      ->nexthopIs(address, {.resolverId = {7}, .metricPref = {.metric = 10, .preference = 110}});
  story.step("The way to 10.0.0.1 leads over 10.0.1.2 on Ethernet1.");

  bindings->peerLbtLabelDel(peerLabel);
  story.step("Router 2.2.2.2 withdraws its label.");

  bindings->peerLbtLabelIs(peerLabel);
  story.step("It takes label 200 again.");

  // The labels and the resolver's answer are left in place, so this step shows what the loss of
  // LDP's status does by itself.
  ldpStatus->grStatusDel(L3::DEFAULT_NS);
  story.step("LDP ends.");
}

}  // namespace

int main(int, char** arguments) {
  // The agent's library is looked for beside the program. canonical() follows symbolic links and
  // throws if the path does not exist, so arguments[0] must be a path that leads to the program.
  const auto folder = std::filesystem::canonical(arguments[0]).parent_path();
  // The final 0 leaves a value that the user has set untouched. The variable is set before the
  // library is loaded, so code that reads it while loading finds it.
  setenv("RINGLOGDIR", folder.c_str(), 0);
  AgentBase::Host host;
  // start() is tried only if the library could be loaded. If either fails, the program ends with
  // code 1 and tells no story.
  if (!host.load(folder / "libMplsAgent.so") || !host.start("Mpls", "MplsAgent::Agent")) return 1;
  tell(host);
  std::cout << "\nThe agent's trace: " << (folder / "ringlog").string() << ' ' << (folder / "Mpls.rl").string() << '\n';
  return 0;
}
