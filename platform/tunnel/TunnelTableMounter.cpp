#include "platform/tunnel/TunnelTableMounter.h"

#include "platform/tunnel/IgpTunnelTable.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "platform/tunnel/TiLfaTunnelTable.h"

namespace Tunnel::TunnelTable {

static Kiv::Ptr<Kiv::Entity> mountSr(Kiv::EntityManager& store, const std::string& path, TunnelType type) {
  const auto table = store.mount<SrTunnelTableBase>(path, Kiv::Access::write);
  if (table) table->tableTypeIs(type);
  return table;
}

Kiv::Ptr<Kiv::Entity> TunnelTableMounter::mountWriter(TunnelTableIdentifier table) const {
  using Kiv::Access;
  switch (table) {
    case TunnelTableIdentifier::ldp:
      return store_->mount<LdpTunnelTable>("tunnel/tunnelTable/ldp", Access::write);
    case TunnelTableIdentifier::isisSr:
      return mountSr(*store_, "tunnel/tunnelTable/isisSr", TunnelType::isisSrTunnel_);
    case TunnelTableIdentifier::ospfSr:
      return mountSr(*store_, "tunnel/tunnelTable/ospfSr", TunnelType::ospfSrTunnel_);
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
