/*
 * Registers the entity types of the tunnel tables and of the static tunnel configuration.
 * IgpTunnelTable has no entry, as the mounter mounts only classes derived from it.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/tunnel/IgpTunnelTable.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "platform/tunnel/TunnelTableMounter.h"

KIV_TYPE(Tunnel::Static::Config)
KIV_TYPE(Tunnel::TunnelTable::FlexAlgoTunnelTable)
KIV_TYPE(Tunnel::TunnelTable::LdpTunnelTable)
KIV_TYPE(Tunnel::TunnelTable::SrTunnelTableBase)
KIV_TYPE(Tunnel::TunnelTable::StaticTunnelTable)
KIV_TYPE(Tunnel::TunnelTable::TiLfaTunnelTable)
