#pragma once
#include <concepts>
#include <type_traits>

#include "platform/kiv/Collection.h"
#include "platform/kiv/Entity.h"

namespace Kiv {

// How a Slot replaces a machine: builds the new one first, or drops the old one first.
enum class Replace { buildFirst, dropFirst };

// Watches that are removed together: those of a machine, or those that follow() or followEach() has made for one input.
class WatchScope final : public Lumo::Object {
 public:
  ~WatchScope() override { close(); }
  void add(const Entity& entity, const AttributePath& path, Ptr<Watch> watch);
  void close();

 private:
  struct Place {
    Ptr<Hub> hub;
    Ptr<Watch> watch;
  };
  std::vector<Place> places_;
  bool closed_ = false;
};

// A machine reacts from start() until its last reference goes. Hub::fire() holds a reference during each reaction, so a
// machine never ends inside one of its own. A machine reads the present state of its inputs and never trusts the order
// of news; it writes only downstream of what it watches.
class StateMachine : public Lumo::Object {
 public:
  // Called once, by Kiv::machine().
  void start();
  // False mutes the machine: it keeps its place in the order of the observers, but is not called. It is not told later
  // of the changes that it has missed.
  void hasNotificationActiveIs(bool active) { active_ = active; }
  bool reacts() const { return active_; }
  // True in handleDelete() when a Slot has built a successor, which has taken over the outputs: nothing is to be
  // withdrawn.
  bool replaced() const { return replaced_; }

 protected:
  StateMachine() : scope_(Lumo::make<WatchScope>()) {}
  ~StateMachine() override { scope_->close(); }  // a constructor that throws leaves no watch behind

  virtual void handleInitialized() = 0;
  // Withdraws what the machine has published. Runs when the last reference goes, before any destructor; not in a crash.
  virtual void handleDelete() {}

  // Calls f(key) for each change of an attribute of the entity, f(entryKey, key) for a change inside the entries of a
  // collection, and f(outerKey, entryKey, key) one level further down. For a KIV_VALUE, `key` is left out. An f that
  // takes one argument more gets a pointer to what was replaced or removed, null where nothing was. What is there
  // already causes no call. The entity may be null, and f is then never called.
  template <class... Path, class E, class F>
  void watch(const Ptr<E>& entity, F f) {
    if (entity)
      join<Path...>(*entity, [f = std::move(f)](const Change& change) mutable { call<0, Path...>(change, f); });
  }

  // Calls f(entryKey, memberKey) for each member that comes or goes in an entry of a collection. When an entry itself
  // comes or goes, calls f for all members of that entry.
  template <class Outer, class Inner, class E, class F>
  void watchPairs(const Ptr<E>& entity, F f) {
    if (!entity) return;
    join<Outer>(*entity, [f, e = entity.get()](const Change& change) mutable {
      const auto& key = *static_cast<const typename Outer::Key*>(change.key);
      if (change.before)
        for (const auto& member : Inner::of(*static_cast<const typename Outer::Entry*>(change.before)))
          f(key, keyOf(member));
      if (auto now = Outer::at(std::as_const(*e), key))
        for (const auto& member : Inner::of(*now)) f(key, keyOf(member));
    });
    watch<Outer, Inner>(entity, std::move(f));
  }

  // For an attribute that points to an input, which is to be watched in turn. Calls f(now, before) at once and whenever
  // the attribute changes. The watches that f makes are removed before its next call.
  template <class Attribute, class E, class F>
  void follow(const Ptr<E>& holder, F f) {
    if (!holder) return;
    using Value = std::remove_cvref_t<decltype(Attribute::get(*holder))>;
    struct Follower final : Watch {
      Follower(StateMachine* machine, const E* from, F turn) : Watch(machine), owner(machine), entity(from), f(turn) {}
      void fire(const Change&) override {
        const Value now = Attribute::get(*entity), was = std::exchange(before, now);
        left();
        scope = Lumo::make<WatchScope>();
        const Ptr<WatchScope> outer = std::exchange(owner->scope_, scope);
        f(now, was);
        owner->scope_ = outer;
      }
      void left() override {
        if (scope) scope->close();
      }
      StateMachine* const owner;
      const E* const entity;
      F f;
      Value before{};
      Ptr<WatchScope> scope;
    };
    auto follower = Lumo::make<Follower>(this, holder.get(), std::move(f));
    scope_->add(*holder, pathTo<Attribute>(), follower);
    follower->fire({});
  }

  // Does what follow() does, for each entry of a collection or each entity of a map: calls f(key, now, before) at once
  // for those that are there, and whenever an entry or entity comes, goes or is replaced.
  template <class Attribute, class E, class F>
  void followEach(const Ptr<E>& holder, F f) {
    if (!holder) return;
    using Key = typename Attribute::Key;
    using Value = decltype(Attribute::at(*holder, std::declval<const Key&>()));
    struct Joined {
      Key k;
      Value value;
      Ptr<WatchScope> scope;
      const Key& key() const { return k; }
    };
    struct Follower final : Watch {
      Follower(StateMachine* machine, const E* from, F turn) : Watch(machine), owner(machine), entity(from), f(turn) {}
      void fire(const Change& change) override { turn(*static_cast<const Key*>(change.key)); }
      void turn(const Key& key) {
        const Joined* last = joined.find(key);
        const Value now = Attribute::at(*entity, key), before = last ? last->value : Value{};
        if (now == before) return;
        if (last) joined.take(key)->scope->close();
        const Ptr<WatchScope> scope = Lumo::make<WatchScope>();
        if (now) joined.insert({key, now, scope});
        const Ptr<WatchScope> outer = std::exchange(owner->scope_, scope);
        f(key, now, before);
        owner->scope_ = outer;
      }
      void left() override {
        for (typename Collection<Joined>::Walk walk(joined); walk.valid(); walk.next()) walk->scope->close();
      }
      StateMachine* const owner;
      const E* const entity;
      F f;
      Collection<Joined> joined;
    };
    auto follower = Lumo::make<Follower>(this, holder.get(), std::move(f));
    scope_->add(*holder, pathTo<Attribute>(), follower);
    for (const auto& member : Attribute::of(*holder)) follower->turn(keyOf(member));
  }

 private:
  template <class Attribute, class... Rest>
  static AttributePath pathTo() {
    if constexpr (sizeof...(Rest) == 0) {
      return {Attribute::id(), 0, 0};
    } else {
      AttributePath path = pathTo<Rest...>();
      path[sizeof...(Rest)] = Attribute::id();
      return path;
    }
  }
  template <class... Path, class F>
  void join(const Entity& entity, F f) {
    struct Reaction final : Watch {
      Reaction(StateMachine* owner, F reaction) : Watch(owner), f(std::move(reaction)) {}
      void fire(const Change& change) override { f(change); }
      F f;
    };
    scope_->add(entity, pathTo<Path...>(), Lumo::make<Reaction>(this, std::move(f)));
  }

  template <size_t level, class Attribute, class... Rest, class F, class... Keys>
  static void call(const Change& change, F& f, const Keys&... keys) {
    if constexpr (sizeof...(Rest) > 0)
      call<level + 1, Rest...>(change, f, keys...,
                               static_cast<const typename Attribute::Entry*>(change.entries[level])->kivKey());
    else if constexpr (requires { typename Attribute::Key; })
      tell<Attribute>(change, f, keys..., *static_cast<const typename Attribute::Key*>(change.key));
    else
      tell<Attribute>(change, f, keys...);
  }
  template <class Attribute, class F, class... Keys>
  static void tell(const Change& change, F& f, const Keys&... keys) {
    if constexpr (std::invocable<F&, const Keys&...>)
      f(keys...);
    else
      f(keys..., static_cast<const typename Attribute::Before*>(change.before));
  }
  template <class T>
  static const auto& keyOf(const T& member) {
    if constexpr (requires { member.kivKey(); })
      return member.kivKey();
    else if constexpr (requires { member.key(); })
      return member.key();
    else
      return member;
  }

  void onZeroReferences() final;

  template <class, Replace, class...>
  friend class Slot;
  Ptr<WatchScope> scope_;
  bool started_ = false, active_ = false, replaced_ = false;
};

// Builds a machine on its inputs and starts it.
template <class T, class... Inputs>
Ptr<T> machine(Inputs&&... inputs) {
  Ptr<T> result = Lumo::make<T>(std::forward<Inputs>(inputs)...);
  result->start();
  return result;
}

// Lets go of an object and all it holds as a crash does: the machines that end with it run no handleDelete().
void abandon(Ptr<Lumo::Object> object);

}  // namespace Kiv
