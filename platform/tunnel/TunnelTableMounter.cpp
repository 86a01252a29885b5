/*
 * Turns a table identifier into a path in shared memory and mounts or looks up the table there.
 * Mounting and finding take the path from the same function, so they agree on the place.
 */
#include "platform/tunnel/TunnelTableMounter.h"

#include "platform/tunnel/IgpTunnelTable.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "platform/tunnel/TiLfaTunnelTable.h"

namespace Tunnel::TunnelTable {

static std::string pathOf(TunnelTableIdentifier table) {
  // The identifier's own text ends the path, except that the table of staticMpls lies at
  // "tunnel/tunnelTable/static".
  return "tunnel/tunnelTable/" + (table == TunnelTableIdentifier::staticMpls ? "static" : stringValue(table));
}

static Kiv::Ptr<Kiv::Entity> mountSr(Kiv::EntityManager& store, const std::string& path, TunnelType type) {
  const auto table = store.mount<SrTunnelTableBase>(path, Kiv::Access::write);
  // IS-IS and OSPF share this class, so its constructor can't know the type. A refused mount gives
  // null, which goes back to the caller unchanged.
  if (table) table->tableTypeIs(type);
  return table;
}

Kiv::Ptr<Kiv::Entity> TunnelTableMounter::mountWriter(TunnelTableIdentifier table) const {
  using Kiv::Access;
  switch (table) {
    case TunnelTableIdentifier::ldp:
      return store_->mount<LdpTunnelTable>(pathOf(table), Access::write);
    case TunnelTableIdentifier::isisSr:
      return mountSr(*store_, pathOf(table), TunnelType::isisSrTunnel_);
    case TunnelTableIdentifier::ospfSr:
      return mountSr(*store_, pathOf(table), TunnelType::ospfSrTunnel_);
    case TunnelTableIdentifier::isisFlexAlgo:
      return store_->mount<FlexAlgoTunnelTable>(pathOf(table), Access::write);
    case TunnelTableIdentifier::staticMpls:
      return store_->mount<StaticTunnelTable>(pathOf(table), Access::write);
    case TunnelTableIdentifier::tiLfa:
      return store_->mount<TiLfaTunnelTable>(pathOf(table), Access::write);
    // `none` ends up here, as does a number that has no enumerator.
    default:
      return nullptr;
  }
}

Kiv::Ptr<Kiv::Entity> TunnelTableMounter::find(TunnelTableIdentifier table) const {
  return store_->entity(pathOf(table));
}

}  // namespace Tunnel::TunnelTable
