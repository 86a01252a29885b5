#include "platform/tunnel/TunnelTableMounter.h"

#include "platform/tunnel/LdpTunnelTable.h"

namespace Tunnel::TunnelTable {

Kiv::Ptr<Kiv::Entity> TunnelTableMounter::mountWriter(TunnelTableIdentifier table) const {
  using Kiv::Access;
  switch (table) {
    case TunnelTableIdentifier::ldp:
      return store_->mount<LdpTunnelTable>("tunnel/tunnelTable/ldp", Access::write);
    case TunnelTableIdentifier::isisSr:
      return store_->mount<SrTunnelTableBase>("tunnel/tunnelTable/isisSr", Access::write);
    case TunnelTableIdentifier::ospfSr:
      return store_->mount<SrTunnelTableBase>("tunnel/tunnelTable/ospfSr", Access::write);
    case TunnelTableIdentifier::isisFlexAlgo:
      return store_->mount<FlexAlgoTunnelTable>("tunnel/tunnelTable/isisFlexAlgo", Access::write);
    case TunnelTableIdentifier::staticMpls:
      return store_->mount<StaticTunnelTable>("tunnel/tunnelTable/static", Access::write);
    case TunnelTableIdentifier::tiLfa:
      return store_->mount<TiLfaTunnelTable>("tunnel/tunnelTable/tiLfa", Access::write);
    default:
      return nullptr;
  }
}

}  // namespace Tunnel::TunnelTable
