/*
 * Creates entities from registered type names and stores only successful ones, so a null result
 * leaves no new name behind.
 */
#include "platform/kiv/Dir.h"

#include "platform/kiv/TypeRegistry.h"

KIV_TYPE(Kiv::Dir)

namespace Kiv {

Ptr<Entity> Dir::createEntity(std::string_view typeName, const std::string& name) {
  if (const Ptr<Entity> entity = entityPtr(name)) return isOfType(*entity, typeName) ? entity : nullptr;
  const Ptr<Entity> entity = Kiv::createEntity(typeName, name);
  if (entity) entityPtrIs(name, entity);
  return entity;
}

}  // namespace Kiv
