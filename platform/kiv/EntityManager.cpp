/*
 * Resolves slash-separated paths in a tree of directories that several agents share. Mounting
 * walks down from the root, makes the directories on the way, makes or finds the entity and last
 * settles who writes it; looking up follows the same names but creates nothing. The managers of
 * one store hold the same Store object, so what one of them mounts the others find.
 */
#include "platform/kiv/EntityManager.h"

#include <algorithm>

#include "platform/lumo/Report.h"

namespace Kiv {

EntityManager::EntityManager(std::string store, std::string agent)
    : EntityManager(Lumo::make<Store>(std::move(store)), std::move(agent)) {}

Ptr<EntityManager> EntityManager::forAgent(std::string agent) const {
  // The constructor that takes a Store is private, where make() has no access, so the object is
  // built here and adopted.
  return Ptr<EntityManager>::adopt(new EntityManager(store_, std::move(agent)));
}

Ptr<Entity> EntityManager::mount(const std::string& path, std::string_view typeName, Access access) {
  const auto refuse = [&](const std::string& reason) {
    Lumo::report(store_->name + ": agent " + agent_ + " can't mount " + path + " as " + std::string(typeName) + ": " +
                 reason);
    return nullptr;
  };
  Ptr<Dir> dir = store_->root;
  size_t start = 0;
  for (size_t slash; (slash = path.find('/', start)) != path.npos; start = slash + 1) {
    dir = Lumo::cast<Dir>(dir->createEntity("Kiv::Dir", path.substr(start, slash - start)));
    if (!dir) return refuse(path.substr(0, slash) + " is no directory");
  }
  const std::string name = path.substr(start);
  const Ptr<Entity> entity = dir->createEntity(typeName, name);
  if (!entity) {
    // Tells the two failures apart: something under this name means the type differs, nothing
    // means the type couldn't be made.
    const Entity* present = dir->entityPtr(name).get();
    return refuse(present ? "it holds a " + Kiv::typeName(typeid(*present)) : "no loaded library has this type");
  }
  if (access == Access::write) {
    // emplace() leaves an existing entry alone, so the first agent to get here keeps the path and
    // finds its own name when it mounts again. A mount refused above claims nothing.
    const std::string& writer = store_->writers.emplace(path, agent_).first->second;
    if (writer != agent_) return refuse("agent " + writer + " writes it");
  }
  return entity;
}

Ptr<Entity> EntityManager::entity(const std::string& path) const {
  Ptr<Entity> entity = store_->root;
  // For "a/b" the names are at 0 to 1 and 2 to 3; then start is 4, beyond the size of 3, and the
  // loop ends.
  for (size_t start = 0; start <= path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    const Ptr<Dir> dir = Lumo::cast<Dir>(entity);
    // Stops both when the last name held nothing and when it held something other than a
    // directory.
    if (!dir) return nullptr;
    entity = dir->entityPtr(path.substr(start, end - start));
    start = end + 1;
  }
  return entity;
}

}  // namespace Kiv
