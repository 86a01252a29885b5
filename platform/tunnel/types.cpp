#include "platform/kiv/TypeRegistry.h"
#include "platform/tunnel/LdpTunnelTable.h"

KIV_TYPE(Tunnel::TunnelTable::LdpTunnelTable)
