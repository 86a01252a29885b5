#pragma once
#include "platform/kiv/Entity.h"

// Entities of other agents whose contents nobody here reads: that they exist is all there is to know. One that gets a
// reader gets its attributes, and a header of its own.

namespace Evpn {
class MplsConfig final : public Kiv::Entity {};
}  // namespace Evpn

namespace FlexAlgo {
class Config final : public Kiv::Entity {};
}  // namespace FlexAlgo

namespace Ip {
class Status final : public Kiv::Entity {};
}  // namespace Ip

namespace Ip6 {
class Status final : public Kiv::Entity {};
}  // namespace Ip6

namespace L3 {
class ProtocolAgentModelStatus final : public Kiv::Entity {};
}  // namespace L3

namespace Ldp::LdpMemtab {
class LdpLabelBindingTable final : public Kiv::Entity {};
}  // namespace Ldp::LdpMemtab

namespace Memtab::Fib {
class RouteStatus final : public Kiv::Entity {};
class ForwardingStatus final : public Kiv::Entity {};
}  // namespace Memtab::Fib

namespace Memtab::Fib6 {
class RouteStatus final : public Kiv::Entity {};
class ForwardingStatus final : public Kiv::Entity {};
}  // namespace Memtab::Fib6

namespace Routing::Bgp {
// The peers of a VRF. BGP runs in the VRF when there is one.
class BgpPeerInfoStatusEntryTable final : public Kiv::Entity {};
}  // namespace Routing::Bgp

namespace Routing::Hardware {
class RouteStatus final : public Kiv::Entity {};
}  // namespace Routing::Hardware

namespace Routing::Multicast {
class MvpnIntfStatus final : public Kiv::Entity {};
}  // namespace Routing::Multicast

namespace Tunnel::Static {
class Config final : public Kiv::Entity {};
}  // namespace Tunnel::Static

namespace Vrf::VrfIdMap {
class Status final : public Kiv::Entity {};
}  // namespace Vrf::VrfIdMap
