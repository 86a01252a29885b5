/*
 * Ties watches to the scopes that own them, and runs the start and end of a machine. A scope notes
 * each hub it has joined, so that closing it undoes them all.
 */
#include "platform/kiv/StateMachine.h"

#include "platform/kiv/Crash.h"
#include "platform/lumo/Assert.h"

namespace Kiv {
namespace {
bool crashing = false;
}  // namespace

void WatchScope::add(const Entity& entity, const AttributePath& path, Ptr<Watch> watch) {
  if (closed_) return;  // the input of a follow() was replaced while its f still made watches
  entity.hub().add(path, watch);
  places_.push_back({Ptr<Hub>(&entity.hub()), std::move(watch)});
}

void WatchScope::close() {
  closed_ = true;
  // Emptying the list first makes a second close() harmless, such as the one in the destructor.
  for (Place& place : std::exchange(places_, {})) {
    place.hub->remove(place.watch.get());
    place.watch->left();
  }
}

void StateMachine::start() {
  LUMO_ASSERT(!started_);
  started_ = active_ = true;
  handleInitialized();
}

void StateMachine::onZeroReferences() {
  active_ = false;
  // The watches go first, so that nothing handleDelete() withdraws can call this machine.
  scope_->close();
  if (started_ && !crashing) handleDelete();
  delete this;
}

bool abandoning() { return crashing; }

void abandon(Ptr<Lumo::Object> object) {
  // Machines skip handleDelete() only if they end while this is set, so the reference given here
  // must be the last.
  crashing = true;
  object = nullptr;
  crashing = false;
}

}  // namespace Kiv
