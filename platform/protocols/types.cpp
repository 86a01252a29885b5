/*
 * Registers the outer entity types of these protocols with Kiv; the entries and tables inside them
 * have no line of their own.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/protocols/BgpPeerInfoStatus.h"
#include "platform/protocols/FlexAlgoConfig.h"
#include "platform/protocols/IpStatus.h"
#include "platform/protocols/LdpStatusColl.h"
#include "platform/protocols/SrTePolicyStatus.h"

KIV_TYPE(FlexAlgo::Config)
KIV_TYPE(Ldp::LdpStatusColl)
KIV_TYPE(Ip::Status)
KIV_TYPE(Ip6::Status)
KIV_TYPE(Routing::Bgp::BgpPeerInfoStatusEntryTable)
KIV_TYPE(SrTePolicy::Status)
