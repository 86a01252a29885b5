#include "platform/kiv/Remains.h"

#include <cstdint>
#include <deque>
#include <new>

namespace Kiv {
namespace {
uint32_t collectors = 0;
std::deque<std::function<bool()>> remains;
}  // namespace

Remains::Collector::Collector() { ++collectors; }
Remains::Collector::~Collector() {
  if (--collectors) return;
  while (any()) destroySome();
}

bool Remains::collected() { return collectors; }
void Remains::add(std::function<bool()> destroySome) {
  try {
    remains.push_back(std::move(destroySome));
  } catch (const std::bad_alloc&) {  // removals and destructors must not fail
    while (destroySome()) {
    }
  }
}
bool Remains::any() { return !remains.empty(); }

// The destroyed members may own large collections, which join the end of the queue during the call.
void Remains::destroySome() {
  if (!remains.front()()) remains.pop_front();
}

}  // namespace Kiv
