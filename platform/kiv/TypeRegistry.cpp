/*
 * Keeps one map for the process, from a type's name to the functions that create and recognise it;
 * registration fills it and the other functions search it.
 */
#include "platform/kiv/TypeRegistry.h"

#include <functional>
#include <map>

namespace Kiv {
namespace {
// Made on first use, because libraries register while they load, and never destroyed.
auto& types() {
  // std::less<> lets find() take a string_view without making a string.
  static auto& all = *new std::map<std::string, EntityType, std::less<>>;
  return all;
}
}  // namespace

bool registerType(std::string_view name, const EntityType& type) { return types().emplace(name, type).second; }

Ptr<Entity> createEntity(std::string_view typeName, const std::string& name) {
  const auto type = types().find(typeName);
  return type == types().end() ? nullptr : type->second.create(name);
}

bool isOfType(const Entity& entity, std::string_view typeName) {
  const auto type = types().find(typeName);
  return type != types().end() && type->second.matches(entity);
}

std::string typeName(const std::type_info& info) {
  // The map is ordered by name, so a type registered under two names gets the alphabetically
  // first.
  for (const auto& [name, type] : types())
    if (*type.info == info) return name;
  return info.name();
}

}  // namespace Kiv
