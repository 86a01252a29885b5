/*
 * Registers the MPLS settings, the hardware capability and the inputs for static routes and VRF
 * labels with Kiv's type registry.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/mpls/config/VrfLabelConfig.h"

KIV_TYPE(Mpls::Config)
KIV_TYPE(Mpls::Hardware::Capability)
KIV_TYPE(Mpls::RoutingInfo)
KIV_TYPE(Mpls::RouteConfigInput)
KIV_TYPE(Mpls::VrfLabelConfigInput)
