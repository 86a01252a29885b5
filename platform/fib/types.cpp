#include "platform/fib/ForwardingStatus.h"
#include "platform/fib/RouteStatus.h"
#include "platform/kiv/TypeRegistry.h"

KIV_TYPE(Memtab::Fib6::ForwardingStatus)
KIV_TYPE(Memtab::Fib6::RouteStatus)
KIV_TYPE(Memtab::Fib::ForwardingStatus)
KIV_TYPE(Memtab::Fib::RouteStatus)
KIV_TYPE(Memtab::FibGen::ForwardingStatus)
