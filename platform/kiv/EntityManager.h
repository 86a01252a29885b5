#pragma once
#include <map>
#include <string>
#include <string_view>

#include "platform/kiv/Dir.h"
#include "platform/kiv/TypeRegistry.h"

namespace Kiv {

enum class Access { read, write };

// A store of state that agents share, as one agent sees it: a tree of directories along the paths.
//
// The first mount of a path creates the entity there; every later mount and look-up, by readers and writers of any
// agent, gets the same one, so the agents start in any order. An entity has one agent that writes it. What an agent has
// published stays when the agent ends; only an agent that starts under the same name may then write it.
class EntityManager final : public Lumo::Object {
 public:
  // Opens an empty store.
  EntityManager(std::string store, std::string agent);
  // The same store, opened for another agent.
  Ptr<EntityManager> forAgent(std::string agent) const;

  // Null, after an error line, when the path holds another type, no loaded library has the type, or another agent
  // writes the entity that this one wants to write. Mounting again is harmless.
  Ptr<Entity> mount(const std::string& path, std::string_view typeName, Access access);
  template <class T>
  Ptr<T> mount(const std::string& path, Access access) {
    return Lumo::cast<T>(mount(path, typeName(typeid(T)), access));
  }

  // Null when the path holds nothing. Never creates.
  Ptr<Entity> entity(const std::string& path) const;
  // Null also when the entity there is of another type.
  template <class T>
  Ptr<T> entity(const std::string& path) const {
    return Lumo::cast<T>(entity(path));
  }

 private:
  struct Store final : Lumo::Object {
    explicit Store(std::string store) : name(std::move(store)) {}
    const std::string name;
    const Ptr<Dir> root = Lumo::make<Dir>("");
    std::map<std::string, std::string> writers;  // the agent that writes an entity, by the entity's path
  };
  EntityManager(Ptr<Store> store, std::string agent) : store_(std::move(store)), agent_(std::move(agent)) {}

  const Ptr<Store> store_;
  const std::string agent_;
};

}  // namespace Kiv
