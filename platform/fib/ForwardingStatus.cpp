#include "platform/fib/ForwardingStatus.h"

namespace Memtab::Fib {

static const Fec* read(const AdjacencyTable* table, FecId id) {
  return table && id ? AdjacencyTable::fecAttr::read(*table, id) : nullptr;
}

const Fec* Adjacencies::find(FecId id) const {
  if (forwardingGenStatus) return read(forwardingGenStatus.get(), id);
  const Fec* ipv4 = read(forwardingStatus.get(), id);
  return ipv4 ? ipv4 : read(forwarding6Status.get(), id);
}

const Fec* Adjacencies::findForRoute(Zonet::AddressFamily af, FecId id) const {
  if (forwardingGenStatus) return read(forwardingGenStatus.get(), id);
  if (af != Zonet::AddressFamily::ipv4 && id.af() == Zonet::AddressFamily::ipv6)
    return read(forwarding6Status.get(), id);
  return read(forwardingStatus.get(), id);
}

}  // namespace Memtab::Fib
