/*
 * Defines the families by which addresses and prefixes are told apart.
 */
#pragma once
#include "platform/kiv/value/Enum.h"

namespace Zonet {

KIV_ENUM(AddressFamily, uint8_t, none, ipv4, ipv6)

}  // namespace Zonet
